#pragma once
#include "Platform/Foundation/Error.h"
#include <QCoroFuture>
#include <QCoroTask>
#include <QThreadPool>
#include <QtConcurrent>
#include <functional>
#include <memory>

namespace Platform {

// Threads for work that waits: disks, processes, peers. Far more of them than cores.
QThreadPool& blockingPool();

// Runs `work` off the main thread; whoever awaits it gets the result, or the exception, where it awaited.
template<class F> auto inBackground(F work) { return QtConcurrent::run(&blockingPool(), std::move(work)); }

// Runs `work` on the main thread, in a later turn of its event loop.
void onMainThread(std::function<void()> work);

// Lets a task run on by itself. What it throws is logged as a programming error: a task handles its own failures.
void spawn(QCoro::Task<> task);

// Work in order, one piece at a time, off the main thread.
class SerialQueue {
public:
    explicit SerialQueue(const QString& name);
    ~SerialQueue(); // after what was queued has run
    void async(std::function<void()> work);
    void sync(const std::function<void()>& work);

private:
    QThreadPool m_pool;
};

// Tells a task that goes on after a wait whether the object it belongs to still exists:
//
//   auto alive = m_lifetime.token();
//   co_await something();
//   if (!alive) co_return;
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

private:
    std::shared_ptr<int> m_life = std::make_shared<int>();
};

} // namespace Platform
