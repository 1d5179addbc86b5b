/*
 * Checks that coroutines tied to a TaskOwner go on while it lives and, once it is destroyed, end
 * where they wait, without resuming and without an exception. The tests see this by a shared
 * pointer that the coroutines hold as an argument: its count falls back to 1 when their frames are
 * gone. Coroutines that merely await such a task end with it. withTimeout() and until() are
 * checked along the way.
 */
#include "Platform/Foundation/Changes.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include <QCoroTimer>
#include <gtest/gtest.h>

using namespace Platform;
using namespace std::chrono_literals;

namespace {
struct Counter : TaskOwner {
    int count = 0;
    QCoro::Task<int> add(Wakeup& go, std::shared_ptr<int> held) {
        // Runs after co_return has taken its value, so the task yields 1 while count ends up at
        // 11.
        const auto undone = atExit([this] { count += 10; });
        try {
            co_await go;
        } catch (const std::exception&) {
            ADD_FAILURE() << "the end of the owner is nothing to handle";
        }
        count += co_await inBackground([] { return 1; });
        co_await QCoro::sleepFor(1ms);
        co_return count;
    }
};
struct Watcher : TaskOwner {
    PublishedMap<int, int> values;
    QCoro::Task<> watch(std::shared_ptr<int>) {
        // Reading entry 1 is what subscribes to it. The loop has no end of its own and stops with
        // the owner.
        for (Changes news(*this, [&] { (void)values.value(1); });;) co_await news;
    }
};
} // namespace

TEST(TaskOwner, ATaskGoesOnWhileItsOwnerLives) {
    Counter counter;
    Wakeup go;
    auto task = counter.add(go, nullptr);
    // A QCoro task starts at once when it is called, so it is already waiting here.
    go.wake();
    EXPECT_EQ(await(std::move(task)), 1);
    EXPECT_EQ(counter.count, 11);
}

TEST(TaskOwner, TasksEndWhereTheyWaitOnceTheOwnerIsGoneAndLetGoOfWhatTheyHeld) {
    auto counter = std::make_unique<Counter>();
    Wakeup first, second;
    const auto held = std::make_shared<int>();
    // Has no owner itself. It waits through withTimeout() for a task that has one, and must not
    // get past that line.
    const auto unowned = [](QCoro::Task<int> task) -> QCoro::Task<> {
        co_await Failure::of(withTimeout(std::move(task), 1min));
        ADD_FAILURE() << "who waits for it ends too";
    };
    // No member of Counter, but it takes one by reference as an argument, which has to tie it to
    // that owner too. Otherwise it would count in an object that is gone.
    const auto byArgument = [](Wakeup& go, Counter& counter, std::shared_ptr<int>) -> QCoro::Task<> {
        co_await go;
        ++counter.count;
    };
    spawn(unowned(counter->add(first, held)));
    spawn(byArgument(second, *counter, held));
    counter.reset();
    // Both are woken after the owner has gone, when a task that still resumed would reach one of
    // the failures above.
    first.wake();
    second.wake();
    EXPECT_TRUE(eventually([&] { return held.use_count() == 1; }));
}

TEST(WithTimeout, GivesTheOutcomeOfATaskInTimeAndGivesUpOnALateOne) {
    // Without a Wakeup to wait for, it answers after a millisecond.
    const auto answer = [](Wakeup* go, bool fails) -> QCoro::Task<QString> {
        co_await QCoro::sleepFor(1ms);
        if (go) co_await *go;
        if (fails) throw Error(QStringLiteral("no"));
        co_return QStringLiteral("yes");
    };
    EXPECT_EQ(await(withTimeout(answer(nullptr, false), 1min)), u"yes");
    EXPECT_EQ(await(Failure::of(withTimeout(answer(nullptr, true), 1min))).text(), u"no");
    Wakeup late;
    // This one would fail with "no" if it were ever woken in time, so TimedOut shows that the
    // limit came first.
    EXPECT_THROW(await(withTimeout(answer(&late, true), 20ms)), TimedOut);
    // The late task now throws after all, and that must not disturb anybody.
    late.wake();
    QCoreApplication::processEvents();
}

TEST(TaskOwner, WhatChangedLastIsNotLookedAtOnceTheOwnerIsGone) {
    auto watcher = std::make_unique<Watcher>();
    const auto held = std::make_shared<int>();
    spawn(watcher->watch(held));
    // The news of this change is still on its way when the watcher goes. Looking at it would read
    // a map that no longer exists.
    watcher->values.set(1, 2);
    watcher.reset();
    EXPECT_TRUE(eventually([&] { return held.use_count() == 1; })) << "and the task ends";
}

TEST(TaskOwner, UntilAsksNothingMoreOnceTheOwnerIsGone) {
    auto counter = std::make_unique<Counter>();
    // Asks again until the answer is true, here the third time. When the time is up, the result is
    // false.
    EXPECT_TRUE(await(until(*counter, 1min, [&] { return ++counter->count == 3; })));
    EXPECT_FALSE(await(until(*counter, 20ms, [] { return false; })));

    int asked = 0;
    const auto held = std::make_shared<int>();
    spawn([](Counter& counter, int& asked, std::shared_ptr<int>) -> QCoro::Task<> {
        co_await until(counter, withoutLimit, [&] { return ++asked > 1000; });
        ADD_FAILURE() << "who waits for it ends too";
    }(*counter, asked, held));
    counter.reset();
    // Taken after the owner has gone. One more question would make the two figures differ.
    const int before = asked;
    EXPECT_TRUE(eventually([&] { return held.use_count() == 1; }));
    EXPECT_EQ(asked, before);
}
