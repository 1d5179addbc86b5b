/*
 * Ties actions to an element's life through wrappers around a view: when it comes, when it goes,
 * when a value changes, and a coroutine that runs meanwhile. The first update, recognised by a
 * null `before`, or a later one queues work with afterLayout, and left() calls off what is still
 * queued. Queued calls therefore check a lifetime token or a stop token before they do anything.
 */
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/Wrap.h"

namespace UI {

// ---------------------------------------------------------------------------------------------- appear, disappear
struct LifeNode : Wraps<class LifeElement> {
    Action appeared, disappeared;
};
class LifeElement : public UnseenWrapperOf<LifeNode> {
    void update(const LifeNode* before) override {
        WrapperOf::update(before);
        if (before || !node().appeared) return;
        environment().root->afterLayout([this, alive = m_lifetime.token()] {
            if (!alive) return;
            // A copy, because the action may cause an update that replaces the node holding it.
            const auto action = node().appeared;
            action();
        });
    }
    void left() override {
        // Ends the token, so a queued appearance no longer touches this element.
        m_lifetime = {};
        if (node().disappeared) node().disappeared();
    }
    Platform::Lifetime m_lifetime;
};
View View::onAppear(Action action) const {
    return wrap<LifeNode>(*this, [&](LifeNode& n) { n.appeared = std::move(action); });
}
View View::onDisappear(Action action) const {
    return wrap<LifeNode>(*this, [&](LifeNode& n) { n.disappeared = std::move(action); });
}

// ---------------------------------------------------------------------------------------------- change
struct ChangeNode : Wraps<class ChangeElement> {
    std::any value;
    std::function<bool(const std::any&, const std::any&)> same;
    std::function<void(const std::any&)> action;
};
class ChangeElement : public UnseenWrapperOf<ChangeNode> {
    void update(const ChangeNode* before) override {
        WrapperOf::update(before);
        // The first value is no change. `same` compares the former node's value with the new one.
        if (!before || node().same(before->value, node().value)) return;
        environment().root->afterLayout([this, alive = m_lifetime.token()] {
            if (!alive) return;
            const auto action = node().action;
            // Reads the value when run, not when queued: if 1 becomes 2 and then 3 before that,
            // both calls receive 3.
            action(std::any(node().value));
        });
    }
    void left() override { m_lifetime = {}; }
    Platform::Lifetime m_lifetime;
};
View onChangeOf(const View& view, std::any value, std::function<bool(const std::any&, const std::any&)> same,
                std::function<void(const std::any&)> action) {
    return wrap<ChangeNode>(view, [&](ChangeNode& n) {
        n.value = std::move(value);
        n.same = std::move(same);
        n.action = std::move(action);
    });
}

// ---------------------------------------------------------------------------------------------- tasks
struct TaskNode : Wraps<class TaskElement> {
    std::function<QCoro::Task<>(std::stop_token)> work;
};
class TaskElement : public UnseenWrapperOf<TaskNode> {
    using States = std::vector<std::shared_ptr<void>>;

    void update(const TaskNode* before) override {
        WrapperOf::update(before);
        // Started once per element; a later update with other work doesn't restart it.
        if (before) return;
        States states;
        // The work may refer to the state of components around it, so those states are kept alive
        // even if the elements go first.
        for (auto* e = parent(); e; e = e->parent())
            if (auto* component = dynamic_cast<ComponentElement*>(e)) states.push_back(component->state());
        environment().root->afterLayout([work = node().work, stop = m_stop.get_token(), states = std::move(states)] {
            // Captures no `this`, so the stop token alone tells whether the element left before
            // the start.
            if (!stop.stop_requested()) Platform::spawn(run(work, stop, states));
        });
    }
    // Holds the function and what its references lead to until it has ended.
    static QCoro::Task<> run(std::function<QCoro::Task<>(std::stop_token)> work, std::stop_token stop, States states) {
        // The parameters are taken by value and thus live in the coroutine's frame; `work` must
        // outlive its own coroutine, which may use its captures.
        co_await work(stop);
    }
    // A request: the work ends early if it heeds the token.
    void left() override { m_stop.request_stop(); }
    std::stop_source m_stop;
};
View View::task(std::function<QCoro::Task<>(std::stop_token)> work) const {
    return wrap<TaskNode>(*this, [&](TaskNode& n) { n.work = std::move(work); });
}

} // namespace UI
