/*
 * Lets coroutines wait for events, for time and for each other, and moves work between threads.
 * Wakeup carries withTimeout: it holds one waiting task and resumes it through the event loop,
 * never inside the call that wakes it. A spawned task has nobody above it, so its exceptions are
 * caught here.
 */
#include "Platform/Foundation/Tasks.h"
#include "Platform/Foundation/Callbacks.h"
#include <QAbstractEventDispatcher>
#include <QCoroTimer>
#include <QDeadlineTimer>
#include <QTimer>
#include <future>

using namespace std::chrono_literals;

namespace Platform {

QThreadPool& blockingPool() {
    static QThreadPool* pool = [] {
        auto* made = new QThreadPool; // lives as long as the process: work may outlast static objects
        made->setMaxThreadCount(64);
        return made;
    }();
    return *pool;
}

void usePlainEventLoopsInThreads() { qputenv("QT_NO_THREADED_GLIB", "1"); }

void onMainThread(std::function<void()> work) {
    QMetaObject::invokeMethod(QCoreApplication::instance(), std::move(work), Qt::QueuedConnection);
}

void Wakeup::wake() {
    // Emptied first, so that a second call can't resume the task twice. A call while nobody waits
    // leaves no trace.
    if (const auto task = std::exchange(m_waiting, nullptr))
        QMetaObject::invokeMethod(
            QAbstractEventDispatcher::instance(), [task] { task.resume(); }, Qt::QueuedConnection);
}

static QCoro::Task<> guarded(QCoro::Task<> task) {
    try {
        co_await task;
    } catch (const OwnerGone&) {
        // Nobody is left to care.
    } catch (const std::exception& error) {
        survive(error);
    }
}

void spawn(QCoro::Task<> task) { (void)guarded(std::move(task)); }

QCoro::Task<> withTimeout(QCoro::Task<> task, std::chrono::milliseconds limit) {
    struct Race {
        bool hasEnded = false;
        std::exception_ptr thrown;
        Wakeup decided;
    };
    const auto run = [](QCoro::Task<> task, std::shared_ptr<Race> race) -> QCoro::Task<> {
        try {
            co_await task;
        } catch (...) { // its owner's end too
            race->thrown = std::current_exception();
        }
        race->hasEnded = true;
        race->decided.wake();
    };
    // Shared, because a late task still writes to it when this frame is gone.
    const auto race = std::make_shared<Race>();
    (void)run(std::move(task), race);
    // A task that never had to wait has ended by now. Its wake() met nobody, so waiting here would
    // last until the timer.
    if (!race->hasEnded) {
        QTimer timer;
        timer.setSingleShot(true);
        timer.callOnTimeout([&] { race->decided.wake(); });
        timer.start(limit);
        co_await race->decided;
    }
    if (!race->hasEnded) throw TimedOut();
    if (race->thrown) std::rethrow_exception(race->thrown);
}

// The body never names the owner, but taking it makes the co_await throw OwnerGone once the owner
// has ended. The pauses are 5, 10, 20, 40, 80 and then 100 ms.
QCoro::Task<bool> until(const TaskOwner& owner, std::chrono::milliseconds limit, std::function<bool()> condition) {
    const QDeadlineTimer deadline(limit);
    for (auto pause = 5ms; !condition(); pause = std::min(2 * pause, 100ms)) {
        if (deadline.hasExpired()) co_return false;
        co_await QCoro::sleepFor(pause);
    }
    co_return true;
}

QCoro::Task<std::shared_ptr<void>> Turns::next() {
    QPromise<void> end;
    end.start();
    const QFuture<void> before = std::exchange(m_last, end.future());
    // The deleter runs although the pointer is null, once the last copy is gone, and so lets the
    // next task in.
    const std::shared_ptr<void> turn(
        nullptr, [end = std::make_shared<QPromise<void>>(std::move(end))](void*) { end->finish(); });
    if (!before.isFinished()) co_await QFuture(before);
    co_return turn;
}

SerialQueue::SerialQueue(const QString& name) {
    m_pool.setObjectName(name);
    m_pool.setMaxThreadCount(1);
}

SerialQueue::~SerialQueue() { m_pool.waitForDone(); }

void SerialQueue::async(std::function<void()> work) {
    m_pool.start([work = std::move(work)] { survives(work); });
}

void SerialQueue::sync(const std::function<void()>& work) {
    // Not by waiting for a QFuture: that would run the work on the waiting thread, beside what the queue is doing.
    std::packaged_task<void()> task(work);
    auto done = task.get_future();
    m_pool.start([&task] { task(); });
    // Throws what the work threw. Work on this queue must not call sync() on it: its only thread
    // would wait for itself.
    done.get();
}

} // namespace Platform
