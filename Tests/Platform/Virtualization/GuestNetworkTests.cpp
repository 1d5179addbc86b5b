#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "Tests/Support/Eventually.h"
#include <QDir>
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// Whatever notices the address can't do anything about a full drive.
TEST(GuestNetwork, AGuestGetsItsAddressWhileThereIsNoRoomForTemporaryFiles) {
    eventually([] { return false; }, 2); // earlier guests' addresses are still being written
    ASSERT_TRUE(QDir(Files::temporary()).removeRecursively());
    qputenv("TMPDIR", "/proc"); // where nobody can make a folder
    GuestNetwork::Member member(GuestArchitecture::aarch64, {}, {},
                                [](quint16) -> QCoro::Task<quint16> { co_return quint16(0); });
    EXPECT_NONFATAL_FAILURE(member.setAddress(QStringLiteral("192.168.64.20")), "/proc"); // it is told
    EXPECT_EQ(member.address(), QStringLiteral("192.168.64.20"));
    EXPECT_EQ(GuestNetwork::leasesFile(), QString());
    qunsetenv("TMPDIR");
    EXPECT_TRUE(eventually([] {
        QFile leases(GuestNetwork::leasesFile());
        return leases.open(QFile::ReadOnly) && leases.readAll().contains("192.168.64.20");
    }));
}

} // namespace
