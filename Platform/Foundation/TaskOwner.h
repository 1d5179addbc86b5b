#pragma once
#include <QCoroTask>
#include <QScopeGuard>
#include <coroutine>
#include <memory>

namespace Platform {

// Tells a callback that runs later, or comes from another thread, whether the object it belongs to still exists.
// Tasks need none: see TaskOwner.
class Lifetime {
public:
    class Token {
    public:
        explicit operator bool() const { return !m_life.expired(); }

    private:
        friend Lifetime;
        std::weak_ptr<int> m_life;
    };
    Token token() const {
        Token token;
        token.m_life = m_life;
        return token;
    }
    void end() { m_life.reset(); }

private:
    std::shared_ptr<int> m_life = std::make_shared<int>();
};

// Unwinds a task whose owner is gone, and those that wait for it. It is no std::exception: nobody catches it by chance.
struct OwnerGone {};

// Owns the coroutines that are its members, and those that take it as an argument by reference. Once it is gone, each
// ends where it waits: what stands after a co_await may rely on the owner being there.
//
//   class Gallery : public TaskOwner {
//       QCoro::Task<> load() { m_pictures = co_await inBackground(readPictures); }
class TaskOwner {
public:
    TaskOwner(const TaskOwner&) = delete;
    TaskOwner& operator=(const TaskOwner&) = delete;

    Lifetime::Token lifetime() const { return m_lifetime.token(); }
    // Runs `undo` when the guard ends, unless the owner has ended before.
    template<class F> [[nodiscard]] auto atExit(F undo) const {
        return qScopeGuard([alive = lifetime(), undo = std::move(undo)]() mutable {
            if (alive) undo();
        });
    }

protected:
    TaskOwner() = default;
    ~TaskOwner() = default;
    void endTasks() { m_lifetime.end(); } // first thing in a destructor whose work could resume one

private:
    Lifetime m_lifetime;
};

namespace Detail {

// Or what works for one in the frame of a task, and has its lifetime.
template<class T>
concept Owner = requires(const T& owner) {
    { owner.lifetime() } -> std::same_as<Lifetime::Token>;
};

template<class First, class... Rest> Lifetime::Token firstLifetime(const First& first, const Rest&... rest) {
    if constexpr (Owner<First>)
        return first.lifetime();
    else
        return firstLifetime(rest...);
}

template<class A> decltype(auto) awaiterOf(A& awaitable) {
    if constexpr (requires { awaitable.operator co_await(); })
        return awaitable.operator co_await();
    else
        return (awaitable);
}

template<class Awaitable> struct OwnedWait {
    Lifetime::Token alive;
    Awaitable awaitable;
    decltype(awaiterOf(std::declval<Awaitable&>())) awaiter = awaiterOf(awaitable);

    bool await_ready() { return awaiter.await_ready(); }
    auto await_suspend(std::coroutine_handle<> task) { return awaiter.await_suspend(task); }
    decltype(auto) await_resume() {
        if (!alive) throw OwnerGone();
        return awaiter.await_resume();
    }
};

// QCoro's promise is final. Ours begins with it, so that a task's handle finds it where it expects it.
template<class T> class OwnedPromiseBase {
public:
    template<class... Args> explicit OwnedPromiseBase(const Args&... args) : m_alive(firstLifetime(args...)) {
        static_assert(alignof(OwnedPromiseBase) == alignof(decltype(m_promise)));
    }
    auto get_return_object() noexcept { return m_promise.get_return_object(); }
    auto initial_suspend() const noexcept { return m_promise.initial_suspend(); }
    void unhandled_exception() { m_promise.unhandled_exception(); }
    auto final_suspend() const noexcept {
        struct End {
            decltype(m_promise.final_suspend()) end;
            bool await_ready() const noexcept { return false; }
            void await_suspend(std::coroutine_handle<> task) noexcept {
                end.await_suspend(std::coroutine_handle<Promise>::from_address(task.address()));
            }
            void await_resume() const noexcept {}
        };
        return End{m_promise.final_suspend()};
    }
    template<class A> auto await_transform(A&& awaitable) {
        using Transformed = decltype(m_promise.await_transform(std::forward<A>(awaitable)));
        return OwnedWait<Transformed>{m_alive, m_promise.await_transform(std::forward<A>(awaitable))};
    }

protected:
    using Promise = typename QCoro::Task<T>::promise_type;
    Promise m_promise;
    Lifetime::Token m_alive;
};

template<class T> struct OwnedPromise : OwnedPromiseBase<T> {
    using OwnedPromiseBase<T>::OwnedPromiseBase;
    // Not by value: clang 16 would destroy that argument at the end of a switch, on every path.
    void return_value(T&& value) { this->m_promise.return_value(std::move(value)); }
    void return_value(const T& value) { this->m_promise.return_value(value); }
};
template<> struct OwnedPromise<void> : OwnedPromiseBase<void> {
    using OwnedPromiseBase::OwnedPromiseBase;
    void return_void() {}
};

} // namespace Detail
} // namespace Platform

template<class T, class... Args>
requires(Platform::Detail::Owner<Args> || ...) struct std::coroutine_traits<QCoro::Task<T>, Args...> {
    using promise_type = Platform::Detail::OwnedPromise<T>;
};
