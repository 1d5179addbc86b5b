#include "Platform/Foundation/UserUnits.h"
#include "Tests/Support/FakeHost.h"
#include <gtest/gtest.h>

using Platform::UserUnits::isLimited;

// Or guests would take more than somebody has allowed the studio with them.
TEST(UserUnits, AreLimitedWhereSomebodySaysSo) {
    const FakeHost host;
    const QString manager = "/user.slice/user-1000.slice/user@1000.service";
    const auto limit = [&](const QString& group, const QByteArray& value) {
        host.write("/sys/fs/cgroup" + manager + group, value);
    };
    EXPECT_FALSE(isLimited(host.root()));
    host.write("/proc/self/cgroup", "0::" + manager.toUtf8() + "/app.slice/mine.service\n");
    limit("/app.slice/mine.service/memory.max", "max\n");
    limit("/app.slice/mine.service/cpu.max", "max 100000\n");
    limit("/app.slice/mine.service/io.max", "");
    for (const char* all : {"/memory.max", "/app.slice/memory.max"}) limit(all, "8589934592\n"); // also what we make
    EXPECT_FALSE(isLimited(host.root()));
    limit("/app.slice/mine.service/cpu.max", "150000 100000\n");
    EXPECT_TRUE(isLimited(host.root()));

    host.write("/proc/self/cgroup", "0::" + manager.toUtf8() + "/machines.slice/mine.scope\n");
    EXPECT_FALSE(isLimited(host.root()));
    limit("/machines.slice/memory.high", "8589934592\n");
    EXPECT_TRUE(isLimited(host.root()));
}
