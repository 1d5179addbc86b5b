#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/TaskOwner.h"
#include <QCoroFuture>
#include <QCoroTask>
#include <QFutureWatcher>
#include <QPromise>
#include <QThreadPool>
#include <QtConcurrent>
#include <chrono>
#include <coroutine>
#include <functional>
#include <memory>

namespace Platform {

// Threads for work that waits: disks, processes, peers. Far more of them than cores.
QThreadPool& blockingPool();

// What runs in the background. Whoever awaits it gets the only copy of the result, so that what it holds (a claim, a
// file) ends where its new owner says.
template<class T> class BackgroundWork : public QFuture<T> {
public:
    explicit BackgroundWork(QFuture<T> future) : QFuture<T>(std::move(future)) {}

    auto operator co_await() const {
        struct Awaiter {
            QFuture<T> future;
            bool await_ready() const { return future.isFinished(); }
            void await_suspend(std::coroutine_handle<> task) {
                auto* watcher = new QFutureWatcher<T>;
                const auto goOn = [watcher, task] {
                    watcher->deleteLater();
                    task.resume();
                };
                // Taking the result resets the future, and a promise that is destroyed after that finishes it again.
                QObject::connect(watcher, &QFutureWatcherBase::finished, watcher, goOn, Qt::SingleShotConnection);
                watcher->setFuture(future);
            }
            T await_resume() {
                if constexpr (std::is_void_v<T>)
                    future.waitForFinished(); // throws what the work threw
                else
                    return future.takeResult();
            }
        };
        return Awaiter{*this};
    }
};

namespace Detail {
template<class F, class... Args> auto start(QThreadPool& pool, F work, Args... args) {
    using Result = std::invoke_result_t<F&, Args...>;
    // QtConcurrent::run would hand on any exception but its own as a QUnhandledException.
    QPromise<Result> promise;
    promise.start();
    QFuture<Result> future = promise.future();
    auto run = [promise = std::move(promise), work = std::move(work), ... args = std::move(args)]() mutable {
        try {
            auto own = std::move(work); // what it holds is free again by the time the result is there
            if constexpr (std::is_void_v<Result>)
                std::invoke(own, std::move(args)...);
            else
                promise.addResult(std::invoke(own, std::move(args)...));
        } catch (...) {
            promise.setException(std::current_exception());
        }
        promise.finish();
    };
    // The pool takes only what can be copied.
    pool.start([run = std::make_shared<decltype(run)>(std::move(run))] { (*run)(); });
    return BackgroundWork<Result>(future);
}
} // namespace Detail

// Runs `work` off the main thread; whoever awaits it gets the result, or the exception, where it awaited.
//
//   const auto bytes = co_await inBackground(Files::read, path);
template<class F, class... Args> auto inBackground(F work, Args... args) {
    return Detail::start(blockingPool(), std::move(work), std::move(args)...);
}

// Threads but the main one get Qt's own event loop. GLib's makes a system call for every event that is posted, and Qt
// posts a dozen for each 16 KiB that come by https. Call it in main(), before there are threads.
void usePlainEventLoopsInThreads();

// Runs `work` on the main thread, in a later turn of its event loop.
void onMainThread(std::function<void()> work);

// Lets a task run on by itself. What it throws is told as that of a callback is: see survive().
void spawn(QCoro::Task<> task);
template<class T> void spawn(QCoro::Task<T> task) {
    spawn([](QCoro::Task<T> task) -> QCoro::Task<> { co_await task; }(std::move(task)));
}

// Where a task waits until something happens, however often that is:
//
//   connect(socket, &QIODevice::readyRead, this, [this] { m_news.wake(); });
//   while (!enough()) co_await m_news;
//
// It goes on in a later turn of the event loop of its thread, on which it must be woken too. (Awaiting a signal
// directly is a trap: QCoro 0.8 touches freed memory when the signal comes twice in one turn.)
class Wakeup {
public:
    Wakeup() = default;
    Wakeup(const Wakeup&) = delete;
    void wake();
    auto operator co_await() {
        struct Awaiter {
            std::coroutine_handle<>& waiting;
            bool await_ready() const { return false; }
            void await_suspend(std::coroutine_handle<> task) const { waiting = task; }
            void await_resume() const {}
        };
        return Awaiter{m_waiting};
    }

private:
    std::coroutine_handle<> m_waiting;
};

// Waits for what nobody announces, and says whether it came true within the limit. The condition is asked at once, then
// ever more rarely, on this thread and never after the owner's end.
//
//   if (!co_await until(*this, 90s, [&] { return gateway->isBootstrapped || token.stop_requested(); })) throw ...;
constexpr auto withoutLimit = std::chrono::milliseconds::max();
QCoro::Task<bool> until(const TaskOwner& owner, std::chrono::milliseconds limit, std::function<bool()> condition);

// Lets one task at a time through, in the order in which they came:
//
//   const auto turn = co_await m_turns.next(); // until it goes out of scope
class Turns {
public:
    QCoro::Task<std::shared_ptr<void>> next();

private:
    QFuture<void> m_last;
};

// Work in order, one piece at a time, off the main thread.
class SerialQueue {
public:
    explicit SerialQueue(const QString& name);
    ~SerialQueue(); // after what was queued has run
    void async(std::function<void()> work);
    void sync(const std::function<void()>& work);
    // For whoever awaits the result, or the exception.
    template<class F> auto run(F work) { return Detail::start(m_pool, std::move(work)); }

private:
    QThreadPool m_pool;
};

// What a step failed with, or nothing: where a failure is caught, nothing can be awaited.
//
//   if (const Failure failure = co_await Failure::of(step())) co_await undo();
class Failure {
public:
    template<class T> static QCoro::Task<Failure> of(QCoro::Task<T> step, T* result = nullptr) {
        Failure failure;
        try {
            if constexpr (std::is_void_v<T>)
                co_await step;
            else if (T value = co_await step; result)
                *result = std::move(value);
        } catch (const std::exception& error) {
            failure.m_exception = std::current_exception();
            failure.m_text = errorText(error);
            failure.m_detail = errorDetail(error);
        }
        co_return failure;
    }

    explicit operator bool() const { return m_exception != nullptr; }
    const std::exception_ptr& exception() const { return m_exception; }
    const QString& text() const { return m_text; }
    const QString& detail() const { return m_detail; } // for the log
    [[noreturn]] void rethrow() const { std::rethrow_exception(m_exception); }

private:
    std::exception_ptr m_exception;
    QString m_text, m_detail;
};

struct TimedOut : Error {
    TimedOut() : Error(translated("The operation timed out.")) {}
};

// What the task returns or throws, or TimedOut. A task that is late goes on by itself, and its outcome is dropped.
//
//   const auto reply = co_await withTimeout(ask(peer), 5s);
QCoro::Task<> withTimeout(QCoro::Task<> task, std::chrono::milliseconds limit);
template<class T> QCoro::Task<T> withTimeout(QCoro::Task<T> task, std::chrono::milliseconds limit) {
    const auto keep = [](QCoro::Task<T> task, std::shared_ptr<std::optional<T>> result) -> QCoro::Task<> {
        result->emplace(co_await task);
    };
    const auto result = std::make_shared<std::optional<T>>();
    co_await withTimeout(keep(std::move(task), result), limit);
    co_return std::move(**result);
}

} // namespace Platform
