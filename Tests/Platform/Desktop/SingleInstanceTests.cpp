/*
 * Checks how starts that share one data folder find each other. The first to claim the folder gets
 * no answer; later ones have their message handled by its onOtherStart and receive the reply, or
 * wait if it is ending. The folder's lock file is held with flock and names its holder as JSON.
 * The tests play later starts in threads, and write or lock that file themselves to play another
 * computer, another build or a restored backup.
 */
#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/SmallDrive.h"
#include <QLocalSocket>
#include <QTemporaryDir>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>

using Platform::SingleInstance;

namespace {

struct OneFolder : testing::Test {
    QTemporaryDir parent;
    // Initialised from parent, which therefore has to be declared first. The folder itself does
    // not exist yet.
    const QString folder = parent.filePath(QStringLiteral("data"));

    // What a later start is told. It waits, so it has a thread of its own.
    std::optional<SingleInstance::Answer> start(const QStringList& message) const {
        std::optional<SingleInstance::Answer> answer;
        std::atomic<bool> isOver = false;
        std::thread other([&] {
            // The temporary lets go of the folder again at the end of the statement. Had it become
            // the first itself, the answer would be empty, which is why callers check it.
            answer = SingleInstance(folder).claim(message);
            isOver = true;
        });
        // Joining at once would block this thread, on which the first was made and may have to
        // answer.
        EXPECT_TRUE(eventually([&] { return isOver.load(); }));
        other.join();
        return answer;
    }
};

TEST_F(OneFolder, LaterStartsAreToldWhatBecameOfTheirMessage) {
    SingleInstance first(folder);
    QStringList received;
    // The word is taken by value, so it lives in the coroutine and does not depend on the caller's
    // list. An exception is kept in the task, and reaches the later start as a failure with the
    // error's text.
    const auto answerTo = [](QString word) -> QCoro::Task<QString> {
        if (word == QStringLiteral("fail")) throw Platform::Error(QStringLiteral("no such machine"));
        co_return QStringLiteral("dönüş: ") + word;
    };
    first.onOtherStart = [&](QStringList message, std::stop_token) {
        received = message;
        return answerTo(message[0]);
    };
    // An empty result means that nobody else had the folder and it is now ours.
    ASSERT_FALSE(first.claim({}));
    const QStringList message{QStringLiteral("/a b/disk.iso"), QStringLiteral("vexovm://start/ü?headless=1")};
    auto answer = start(message);
    ASSERT_TRUE(answer);
    EXPECT_EQ(received, message);
    EXPECT_EQ(answer->text, QStringLiteral("dönüş: /a b/disk.iso"));
    EXPECT_FALSE(answer->isFailure);
    answer = start({QStringLiteral("fail")});
    EXPECT_TRUE(answer && answer->isFailure && answer->text == QStringLiteral("no such machine"));
}

TEST_F(OneFolder, WhoeverEndsIsWaitedFor) {
    auto first = std::make_unique<SingleInstance>(folder);
    ASSERT_FALSE(first->claim({}));
    // From here on the first still has the folder but takes no more messages, so the later start
    // can only wait until it has gone.
    first->refuseOthers();
    std::atomic<bool> isNext = false;
    std::thread later([&] { isNext = !SingleInstance(folder).claim({}); });
    EXPECT_FALSE(eventually([&] { return isNext.load(); }, 1)) << "the first is still ending";
    first.reset();
    later.join();
    EXPECT_TRUE(isNext);
}

// Its system turns a failing drive read-only, and people want to save their machines from it.
TEST_F(OneFolder, IsHadAlsoWhereItsDriveHasTurnedReadOnly) {
    const SmallDrive drive(1);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const QString place = drive.path() + QStringLiteral("/data");
    // Made while the drive can still be written, this claim leaves the folder and its lock file
    // behind. The one after the remount has to do with what is there.
    EXPECT_FALSE(SingleInstance(place).claim({}));
    ASSERT_EQ(::mount("small", QFile::encodeName(drive.path()).constData(), "tmpfs", MS_REMOUNT | MS_RDONLY, nullptr),
              0);
    EXPECT_FALSE(SingleInstance(place).claim({}));
}

// Where only the lock is shared, as between two computers with one home.
TEST_F(OneFolder, WhoCantBeReachedIsNamed) {
    Platform::Files::makeFolder(folder);
    const QString path = folder + QStringLiteral("/lock");
    Platform::Files::replace(path, R"({"computer": "attic", "process": 7, "socket": "elsewhere"})");
    // A flock belongs to the open file and not to the process, so this one stands in the way of
    // the claim below although both are in the same process.
    const Platform::Descriptor elsewhere(::open(QFile::encodeName(path).constData(), O_RDWR | O_CLOEXEC));
    ASSERT_EQ(::flock(elsewhere.get(), LOCK_EX), 0);
    try {
        SingleInstance(folder).claim({});
        FAIL();
    } catch (const SingleInstance::OutOfReach& error) {
        EXPECT_EQ(error.holder.computer, QStringLiteral("attic"));
        EXPECT_EQ(error.holder.process, 7);
    }
}

TEST_F(OneFolder, WhoIsAnsweredByAnotherBuildLearnsOfIt) {
    SingleInstance first(folder);
    first.onOtherStart = [](QStringList, std::stop_token) -> QCoro::Task<QString> { co_return QString(); };
    ASSERT_FALSE(first.claim({}));
    EXPECT_FALSE(start({})->isFromOtherBuild);
    // Its process runs another program than this test does. With its number in the lock, the
    // holder looks like another build, while the socket in there still leads to the first.
    const Platform::ChildProcess updated(
        {.program = QStringLiteral("/bin/sleep"), .arguments = {QStringLiteral("60")}});
    QFile lock(folder + QStringLiteral("/lock"));
    ASSERT_TRUE(lock.open(QFile::ReadWrite));
    auto holder = Json::read<SingleInstance::Holder>(lock.readAll());
    holder.process = updated.pid();
    // The file is rewritten in place, because a new one would not carry the first's lock. After
    // readAll the position is at the end, and writing without the seek would leave a gap of zeros.
    lock.resize(0);
    lock.seek(0);
    lock.write(Json::write(holder));
    lock.close();
    EXPECT_TRUE(start({})->isFromOtherBuild);
}

// A backup is restored beside the first, whose window was only closed. It brings the lock of another computer.
TEST_F(OneFolder, ARestoredLockHidesTheFirstFromNobody) {
    SingleInstance first(folder);
    first.onOtherStart = [](QStringList, std::stop_token) -> QCoro::Task<QString> { co_return QString(); };
    ASSERT_FALSE(first.claim({}));
    const QString path = folder + QStringLiteral("/lock");
    for (const bool isReplaced : {false, true}) // "cp -r" writes into the file, tar and rsync make a new one
        for (const QByteArray socket : {"single-instance-0123", ""}) {
            const QByteArray theirs = R"({"computer":"old-laptop","process":4711,"socket":")" + socket + "\"}";
            // Removing takes away only the name. The first keeps its lock on a file nobody finds
            // any more, and a later start could lock the new one, yet it must still reach the
            // first.
            if (isReplaced) ASSERT_TRUE(QFile::remove(path));
            QFile file(path);
            ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate) && file.write(theirs) == theirs.size());
            file.close();
            const auto answer = start({});
            EXPECT_TRUE(answer && !answer->isFromOtherBuild) << isReplaced << socket.constData();
        }
    first.refuseOthers();
    const Platform::Descriptor later(::open(QFile::encodeName(path).constData(), O_RDWR | O_CLOEXEC));
    // The last rounds replaced the file, so the first must by now hold the lock on the one that
    // lies there. LOCK_NB makes the attempt fail instead of waiting.
    EXPECT_NE(::flock(later.get(), LOCK_EX | LOCK_NB), 0) << "it is still ending";
}

} // namespace
