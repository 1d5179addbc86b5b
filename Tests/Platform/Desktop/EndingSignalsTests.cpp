/*
 * Raises real signals in the test process and checks that a live EndingSignals turns each of them
 * into a call, while one that was ignored beforehand stays ignored.
 */
#include "Platform/Desktop/EndingSignals.h"
#include "Tests/Support/Eventually.h"
#include <csignal>
#include <gtest/gtest.h>

TEST(EndingSignals, ArriveAsEvents) {
    std::signal(SIGINT, SIG_DFL); // what a script runs in the background ignores it
    int asked = 0;
    const Platform::EndingSignals signals([&] { ++asked; });
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        std::raise(signal);
        EXPECT_TRUE(eventually([&] { return asked == 1; }));
        asked = 0;
    }
}

TEST(EndingSignals, WhatIsIgnoredStaysIgnored) {
    std::signal(SIGHUP, SIG_IGN); // as nohup does
    int asked = 0;
    {
        const Platform::EndingSignals signals([&] { ++asked; });
        std::raise(SIGHUP);
        std::raise(SIGTERM);
        EXPECT_TRUE(eventually([&] { return asked > 0; }));
    }
    EXPECT_EQ(asked, 1);
    // std::signal returns the former disposition, so this shows that SIG_IGN is still in place
    // after the object has gone.
    EXPECT_EQ(std::signal(SIGHUP, SIG_DFL), SIG_IGN);
}
