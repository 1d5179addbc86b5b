#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QList>
#include <mutex>

namespace Platform {

// What somebody listens with: it ends with its owner. Once it has ended, the handler neither runs nor starts to.
class [[nodiscard]] Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::function<void()> end) : m_end(std::move(end)) {}
    Subscription(Subscription&& other) noexcept : m_end(std::exchange(other.m_end, nullptr)) {}
    Subscription& operator=(Subscription&& other) noexcept {
        std::swap(m_end, other.m_end);
        other.end();
        return *this;
    }
    ~Subscription() { end(); }
    void end() {
        if (const auto end = std::exchange(m_end, nullptr)) end();
    }

private:
    std::function<void()> m_end;
};

// Something that happens in this process, for whoever wants to know. Posted and heard on any thread:
//
//   inline Platform::Notification<QString> nameDidChange;
//   m_subscription = nameDidChange.subscribeOnMainThread([this](const QString& name) { … });
template<class... Args> class Notification {
public:
    using Handler = std::function<void(const Args&...)>;

    // The handler runs at once, on the thread that posts.
    Subscription subscribe(Handler handler) { return add(std::make_shared<Observer>(std::move(handler))); }

    // The handler runs in a later turn of the main thread's event loop.
    Subscription subscribeOnMainThread(Handler handler) {
        const auto inner = std::make_shared<Observer>(std::move(handler));
        auto outer = add(std::make_shared<Observer>(
            [inner](const Args&... args) { onMainThread([inner, args...] { inner->deliver(args...); }); }));
        return Subscription([inner, outer = std::make_shared<Subscription>(std::move(outer))] {
            outer->end();
            inner->end();
        });
    }

    void post(const Args&... args) const {
        QList<std::shared_ptr<Observer>> observers;
        {
            const std::lock_guard lock(m_list->mutex);
            observers = m_list->observers;
        }
        for (const auto& observer : observers) observer->deliver(args...);
    }

private:
    struct Observer {
        explicit Observer(Handler handler) : handler(std::move(handler)) {}
        void deliver(const Args&... args) {
            const std::lock_guard lock(delivering);
            if (!ended) handler(args...);
        }
        void end() {
            const std::lock_guard lock(delivering);
            ended = true;
        }
        std::recursive_mutex delivering; // a handler may post again, and end its own subscription
        const Handler handler;
        bool ended = false;
    };
    struct List {
        std::mutex mutex;
        QList<std::shared_ptr<Observer>> observers;
    };

    Subscription add(std::shared_ptr<Observer> observer) {
        {
            const std::lock_guard lock(m_list->mutex);
            m_list->observers.append(observer);
        }
        return Subscription([list = m_list, observer] {
            {
                const std::lock_guard lock(list->mutex);
                list->observers.removeOne(observer);
            }
            observer->end();
        });
    }
    const std::shared_ptr<List> m_list = std::make_shared<List>();
};

} // namespace Platform
