/*
 * Checks that an Observation runs its function at once, notes which published values it reads, and
 * runs it again from the event loop after one of them has changed. What was read is noted anew on
 * each run, so a value that is no longer read no longer counts.
 */
#include "Platform/Foundation/Published.h"
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// Reruns wait for the event loop, so the events are processed before counting.
int runsAfter(int& runs, const std::function<void()>& change) {
    const int before = runs;
    change();
    QCoreApplication::processEvents();
    return runs - before;
}

TEST(Published, ReadersRunAgainOnceATurnAndOnlyForWhatTheyRead) {
    Published<int> a{1}, b{1}, unread{1};
    int runs = 0, sum = 0;
    Observation observation([&] {
        ++runs;
        // With a at 0, b isn't read at all, which the last check below relies on.
        sum = a.get() == 0 ? 0 : a.get() + b.get();
    });
    EXPECT_EQ(sum, 2);
    EXPECT_EQ(runsAfter(runs,
                        [&] {
                            // Three changes in one turn cause one run, which sees the final
                            // values: 4 + 3 = 7.
                            a = 2;
                            b = 3;
                            a = 4;
                        }),
              1);
    EXPECT_EQ(sum, 7);
    EXPECT_EQ(runsAfter(runs,
                        [&] {
                            unread = 5;
                            // The value is 4 already, and setting an equal one is no change.
                            a = 4;
                        }),
              0);
    EXPECT_EQ(runsAfter(runs, [&] { a = 0; }), 1);
    EXPECT_EQ(runsAfter(runs, [&] { b = 9; }), 0) << "no longer read";
}

TEST(Published, MapsConcernOnlyWhoReadsTheEntry) {
    PublishedMap<QString, int> map;
    int one = 0, whole = 0;
    Observation first([&] {
        ++one;
        // The entry doesn't exist yet. Reading it must still count, so that adding it later causes
        // a run.
        map.value(QStringLiteral("one"));
    });
    Observation all([&] {
        ++whole;
        map.all();
    });
    EXPECT_EQ(runsAfter(one, [&] { map.set(QStringLiteral("two"), 2); }), 0);
    EXPECT_EQ(runsAfter(one, [&] { map.set(QStringLiteral("one"), 1); }), 1);
    // The map already has these two entries, so nothing changes.
    EXPECT_EQ(runsAfter(whole, [&] { map.setAll({{QStringLiteral("one"), 1}, {QStringLiteral("two"), 2}}); }), 0);
    EXPECT_EQ(runsAfter(whole, [&] { map.remove(QStringLiteral("two")); }), 1);
}

TEST(Published, EitherSideMayEndFirst) {
    auto value = std::make_unique<Published<int>>(1);
    auto observation = std::make_unique<Observation>([&] { value->get(); });
    // Leaves a run pending for an observation that is gone before the events are processed.
    value->set(2);
    observation.reset();
    QCoreApplication::processEvents();
    observation = std::make_unique<Observation>([&] {
        if (value) value->get();
    });
    // Now the value goes first, and the observation has to cope with that when it ends.
    value.reset();
    observation.reset();
}

} // namespace
