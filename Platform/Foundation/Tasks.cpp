#include "Platform/Foundation/Tasks.h"
#include <future>

namespace Platform {

QThreadPool& blockingPool() {
    static QThreadPool* pool = [] {
        auto* made = new QThreadPool; // lives as long as the process: work may outlast static objects
        made->setMaxThreadCount(64);
        return made;
    }();
    return *pool;
}

void onMainThread(std::function<void()> work) {
    QMetaObject::invokeMethod(QCoreApplication::instance(), std::move(work), Qt::QueuedConnection);
}

static QCoro::Task<> guarded(QCoro::Task<> task) {
    try {
        co_await task;
    } catch (const std::exception& error) {
        qCritical("A task ended with an error that it should have handled: %s", error.what());
    }
}

void spawn(QCoro::Task<> task) { guarded(std::move(task)); }

SerialQueue::SerialQueue(const QString& name) {
    m_pool.setObjectName(name);
    m_pool.setMaxThreadCount(1);
}

SerialQueue::~SerialQueue() { m_pool.waitForDone(); }

void SerialQueue::async(std::function<void()> work) { m_pool.start(std::move(work)); }

void SerialQueue::sync(const std::function<void()>& work) {
    // Not by waiting for a QFuture: that would run the work on the waiting thread, beside what the queue is doing.
    std::packaged_task<void()> task(work);
    auto done = task.get_future();
    m_pool.start([&task] { task(); });
    done.get();
}

} // namespace Platform
