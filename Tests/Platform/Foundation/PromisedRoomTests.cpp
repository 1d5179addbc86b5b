/*
 * Checks how room on a drive is set aside before it is used: what is left is the free space less
 * what promises still hold. A promise shrinks as its owner reports what was written, and its rest
 * is given back when it is destroyed. The tests mount small drives of their own to have known
 * sizes, and are skipped where that can't be done.
 */
#include "Platform/Foundation/PromisedRoom.h"
#include "Tests/Support/SmallDrive.h"
#include <gtest/gtest.h>

using Platform::PromisedRoom, Platform::NoRoom;

TEST(PromisedRoom, IsPromisedOnceAndGivenBackAsItIsUsed) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    constexpr qint64 mega = 1 << 20;
    const QString folder = drive.path();

    // In an optional, so that it can be given back in the middle of the test.
    std::optional<PromisedRoom> first(std::in_place, folder, 6 * mega);
    EXPECT_THROW(PromisedRoom(folder, 5 * mega), NoRoom); // 10 are free, 6 of them somebody else's
    // Of the 4 MiB left, 3 would fit, as the next promise shows. The last argument asks for 2 more
    // to stay free, and 5 don't fit.
    EXPECT_THROW(PromisedRoom(folder, 3 * mega, 2 * mega), NoRoom);
    const PromisedRoom second(folder, 3 * mega);

    QFile file(folder + "/file");
    // Unbuffered, so that the bytes are on the drive before they are reported as written.
    ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Unbuffered));
    ASSERT_EQ(file.write(QByteArray(6 * mega, 'x')), 6 * mega);
    // Without this the 6 MiB would count twice, as used and as promised. Now it is 10 - 6 written
    // - 3 still promised to the second = 1 MiB.
    first->wrote(6 * mega);
    EXPECT_EQ(PromisedRoom::left(folder), mega);
    first.reset(); // nothing was left of it to give back
    EXPECT_EQ(PromisedRoom::left(folder), mega);
}

// As an archive, of which nobody knows how small it gets.
TEST(PromisedRoom, OfAnUnknownSizeLeavesSomeForOthers) {
    const SmallDrive drive(200);
    if (!drive) GTEST_SKIP() << "Only root can mount a drive.";
    QFile file(drive.path() + QStringLiteral("/file"));
    ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Unbuffered));
    const QByteArray piece(1 << 20, 'a');
    PromisedRoom promise;
    EXPECT_THROW(
        for (;;) {
            // Room is asked for before every piece, so the loop ends with NoRoom and not with a
            // write that fails on a full drive.
            promise.extend(file.handle(), piece.size());
            ASSERT_EQ(file.write(piece), piece.size());
            promise.wrote(piece.size());
        },
        NoRoom);
    // Both bounds matter: of the 200 MiB, the file must get more than 64, and at least 64 must
    // stay for others.
    EXPECT_GT(file.size(), 64 << 20);
    EXPECT_GE(PromisedRoom::left(drive.path()), 64 << 20);
}

TEST(PromisedRoom, IsGivenBackByWhoeverFails) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    {
        PromisedRoom promise(drive.path(), 8 << 20);
        // The promise has changed hands but counts once: 10 - 8 = 2 MiB. The end of the block
        // gives it back, and the object that was moved from must not do so a second time.
        const PromisedRoom owner = std::move(promise); // moves on with the work
        EXPECT_EQ(PromisedRoom::left(drive.path()), 2 << 20);
    }
    EXPECT_EQ(PromisedRoom::left(drive.path()), 10 << 20);
}

TEST(PromisedRoom, CountsWhatAnotherProgramWrites) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    QFile file(drive.path() + "/file");
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    PromisedRoom room(drive.path(), 8 << 20);
    // Ties the promise to the file, as nobody here calls wrote() for what dd writes. Of the 8 MiB
    // 5 are written and 3 still promised, so 10 - 5 - 3 = 2 are left.
    room.isFilledThrough(file.handle());
    ASSERT_EQ(QProcess::execute("dd", {"if=/dev/zero", "of=" + file.fileName(), "bs=1M", "count=5", "status=none"}), 0);
    EXPECT_EQ(PromisedRoom::left(drive.path()), 2 << 20);
}

TEST(PromisedRoom, IsOneForAllSubvolumesOfADrive) {
    const QTemporaryDir folder;
    const QString image = folder.filePath("image"), drive = folder.filePath("drive");
    const auto run = [](const QStringList& command) { return QProcess::execute(command[0], command.mid(1)) == 0; };
    ASSERT_TRUE(QFile(image).open(QFile::WriteOnly) && QFile::resize(image, 256 << 20) && QDir().mkdir(drive));
    ASSERT_TRUE(run({"mkfs.btrfs", "--quiet", image}));
    if (!run({"mount", "-o", "loop", image, drive})) GTEST_SKIP() << "only root can mount one";
    // A btrfs subvolume shows a device number of its own though it shares the space of its drive,
    // so that number can't tell drives apart.
    ASSERT_TRUE(run({"btrfs", "subvolume", "create", drive + "/home"}));
    {
        const qint64 left = *PromisedRoom::left(drive);
        const PromisedRoom promise(drive + "/home", 20 << 20);
        // Promised in the subvolume, and missing at the top of the drive as well.
        EXPECT_EQ(PromisedRoom::left(drive), left - (20 << 20));
    }
    EXPECT_TRUE(run({"umount", drive}));
}
