#include "Platform/Desktop/EndingSignals.h"
#include "Tests/Support/Eventually.h"
#include <csignal>
#include <gtest/gtest.h>

TEST(EndingSignals, ArriveAsEvents) {
    int asked = 0;
    const Platform::EndingSignals signals([&] { ++asked; });
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        std::raise(signal);
        EXPECT_TRUE(eventually([&] { return asked == 1; }));
        asked = 0;
    }
}
