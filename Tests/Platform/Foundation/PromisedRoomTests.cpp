#include "Platform/Foundation/PromisedRoom.h"
#include "Tests/Support/SmallDrive.h"
#include <gtest/gtest.h>

using Platform::PromisedRoom, Platform::NoRoom;

TEST(PromisedRoom, IsPromisedOnceAndGivenBackAsItIsUsed) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    constexpr qint64 mega = 1 << 20;
    const QString folder = drive.path();

    std::optional<PromisedRoom> first(std::in_place, folder, 6 * mega);
    EXPECT_THROW(PromisedRoom(folder, 5 * mega), NoRoom); // 10 are free, 6 of them somebody else's
    EXPECT_THROW(PromisedRoom(folder, 3 * mega, 2 * mega), NoRoom);
    const PromisedRoom second(folder, 3 * mega);

    QFile file(folder + "/file");
    ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Unbuffered));
    ASSERT_EQ(file.write(QByteArray(6 * mega, 'x')), 6 * mega);
    first->wrote(6 * mega);
    EXPECT_EQ(PromisedRoom::left(folder), mega);
    first.reset(); // nothing was left of it to give back
    EXPECT_EQ(PromisedRoom::left(folder), mega);
}

TEST(PromisedRoom, IsGivenBackByWhoeverFails) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    {
        PromisedRoom promise(drive.path(), 8 << 20);
        const PromisedRoom owner = std::move(promise); // moves on with the work
        EXPECT_EQ(PromisedRoom::left(drive.path()), 2 << 20);
    }
    EXPECT_EQ(PromisedRoom::left(drive.path()), 10 << 20);
}
