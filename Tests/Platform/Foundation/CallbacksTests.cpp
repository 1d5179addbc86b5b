/*
 * Checks that an exception from a Qt slot or a queued function is told as a failure and ends
 * nothing.
 */
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Descriptor.h"
#include "Tests/Support/Eventually.h"
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// Each guest would end with the program.
TEST(Callbacks, OneThatFailsIsToldAndCalledAgain) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const Descriptor read(ends[0]), write(ends[1]);
    ASSERT_EQ(::write(write.get(), ".", 1), 1);
    QSocketNotifier socket(read.get(), QSocketNotifier::Read);
    int calls = 0;
    // While it throws, the byte stays unread and the notifier fires again. The third call reads
    // it.
    QObject::connect(&socket, &QSocketNotifier::activated, &socket, [&] {
        if (++calls < 3) throw Error(QStringLiteral("/tmp is full"));
        char byte;
        EXPECT_EQ(::read(read.get(), &byte, 1), 1);
    });
    // Exactly one failure is expected here although two calls throw, so the same text must not be
    // told twice in a row.
    EXPECT_NONFATAL_FAILURE(eventually([&] { return calls == 3; }), "/tmp is full");
    EXPECT_EQ(calls, 3) << "a second after each failure";

    SerialQueue queue(QStringLiteral("test"));
    queue.async([] { throw Error(QStringLiteral("/tmp is full")); }); // told a moment ago
    bool isAlive = false;
    queue.sync([&] { isAlive = true; });
    EXPECT_TRUE(isAlive);
}

} // namespace
