/*
 * Runs functions through inBackground() and awaits them from coroutines, to check that results and
 * exceptions arrive unchanged and that no second owner of a result remains. The last test drives
 * BackgroundWork by hand with a promise of its own.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Tests/Support/Await.h"
#include <gtest/gtest.h>

static QCoro::Task<QByteArray> readInBackground(QString path) {
    co_return co_await Platform::inBackground(Platform::Files::read, path);
}

TEST(InBackground, WhoAwaitsGetsTheVeryException) {
    EXPECT_THROW(await(readInBackground("/nowhere")), Platform::Files::Error);
    EXPECT_FALSE(await(readInBackground("/proc/self/status")).isEmpty());
}

static QCoro::Task<bool> holdsTheOnlyCopy() {
    const auto make = [] { return std::make_shared<int>(1); };
    // Whether another thread still holds its copy is a matter of timing, so one round would prove
    // little.
    for (int i = 0; i < 500; ++i) {
        const std::shared_ptr<int> made = co_await Platform::inBackground(make);
        if (made.use_count() != 1) co_return false;
    }
    co_return true;
}

TEST(InBackground, NobodyElseKeepsTheResult) { EXPECT_TRUE(await(holdsTheOnlyCopy())); }

TEST(BackgroundWork, ResumesItsTaskOnceThoughThePromiseOutlivesTheResult) {
    auto promise = std::make_unique<QPromise<int>>();
    promise->start();
    const auto task = [](QFuture<int> future) -> QCoro::Task<int> {
        co_return co_await Platform::BackgroundWork<int>(future);
    }(promise->future());
    promise->addResult(1);
    promise->finish();
    // No event loop runs here, so the event by which the future reports its end is delivered by
    // hand.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::FutureCallOut);
    EXPECT_TRUE(task.isReady());
    promise.reset();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::FutureCallOut); // would resume what has ended
}
