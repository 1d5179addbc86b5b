#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include <QTemporaryDir>
#include <gtest/gtest.h>

// One in the network comes a minute after the login, when machines may long be running.
TEST(Drives, ThatTheSystemMountsLaterAreAwaited) {
    const QTemporaryDir folder;
    const QString place = folder.path() + "/my nas", table = folder.path() + "/fstab", link = folder.path() + "/link";
    Platform::Files::makeFolder(place);
    QFile::link(place, link);
    Platform::Files::replace(table, "# network\nnas:/data " + folder.path().toUtf8() + "/my\\040nas nfs nofail 0 0\n");
    EXPECT_TRUE(Platform::awaitsDrive(place, table));
    EXPECT_TRUE(Platform::awaitsDrive(link, table));
    EXPECT_FALSE(Platform::awaitsDrive(folder.path(), table));
    EXPECT_FALSE(Platform::awaitsDrive(place, folder.path() + "/none"));
}
