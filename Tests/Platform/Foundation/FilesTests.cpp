/*
 * Checks on real folders that files are replaced whole or not at all, that permissions and links
 * survive it, that names can't lead out of their folder, and that temporary folders of killed runs
 * are cleared away while those of living ones stay. For the last, the test program starts itself
 * again with an environment variable that makes it play another run of the application.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

using namespace Platform;

namespace {

// Started with this variable the program plays another run of the application, and waits to be killed.
const char* const otherRun = "VEXO_TEST_OTHER_RUN";
// Runs before main, so no test starts in this role. The byte is written only after the temporary
// folder and a file in it exist, which tells the parent that it may go on.
[[maybe_unused]] const bool played = [] {
    if (!qEnvironmentVariableIsSet(otherRun)) return false;
    Files::replace(Files::temporary() + QStringLiteral("/image"), "big");
    [[maybe_unused]] const auto written = ::write(1, ".", 1);
    for (;;) ::pause();
}();

// The constructor returns once the other run has its temporary folder, or has ended too early.
// ready is declared before process because the process's handler sets it.
struct OtherRun {
    std::atomic<bool> ready = false;
    ChildProcess process{{.program = QCoreApplication::applicationFilePath(),
                          .environment = {{QString::fromLatin1(otherRun), QStringLiteral("1")}},
                          .output = {.handler = [this](const QByteArray&) { ready = true; }}}};
    OtherRun() {
        while (!ready && process.isRunning()) QThread::msleep(1);
    }
    // SIGKILL keeps the run from removing its folder. Waiting makes sure that it is dead before
    // the next one looks around.
    ~OtherRun() {
        process.signal(SIGKILL);
        process.exit().waitForFinished();
    }
};

TEST(Files, TemporaryFoldersOfTheDeadAreRemoved) {
    const QTemporaryDir place;
    const QByteArray usual = qgetenv("TMPDIR");
    qputenv("TMPDIR", place.path().toLocal8Bit());
    const auto folders = [&] { return QDir(place.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot); };
    const QString users = place.filePath(QStringLiteral("vexovm-backup")); // only its name is like ours
    Files::makeFolder(users);
    // Both times become the epoch, so the folder would fall to any cleaning that goes by age and a
    // similar name.
    const timespec longAgo[2]{};
    ::utimensat(AT_FDCWD, QFile::encodeName(users).constData(), longAgo, 0);

    { const OtherRun killed; }
    const QStringList abandoned = folders();
    // The user's folder and that of the killed run. The next run removes the latter and adds its
    // own, which makes two again; the third finds a living one beside it, which makes three.
    EXPECT_EQ(abandoned.size(), 2);
    const OtherRun living;
    EXPECT_EQ(folders().size(), 2);
    EXPECT_NE(folders(), abandoned);
    const OtherRun another;
    EXPECT_EQ(folders().size(), 3);
    EXPECT_TRUE(QFileInfo::exists(users));
    qputenv("TMPDIR", usual);
}

// Who is short of room empties /tmp.
TEST(Files, ThereIsATemporaryFolderAgainAfterItsPlaceWasEmptied) {
    const QString before = Files::temporary();
    ASSERT_TRUE(QDir(before).removeRecursively());
    const QTemporaryDir others;
    // The old name exists again, but as a link to a foreign folder, so finding something there
    // must not be enough to use it.
    ASSERT_TRUE(QFile::link(others.path(), before)) << "by now its name may be somebody else's";
    EXPECT_NE(Files::temporary(), before);
    EXPECT_NO_THROW(Files::replace(Files::temporary() + QStringLiteral("/file"), "text"));
    EXPECT_TRUE(QFileInfo::exists(others.path()));
    QFile::remove(before);
}

TEST(Files, ReplacementsKeepTheirPermissionsAndNamesStayInTheirFolder) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("secret")), other = folder.filePath(QStringLiteral("new"));
    Files::replace(path, "old", Files::privateFile);
    // The first call made the file, this one replaces it. Both have to end with 0600.
    Files::replace(path, "one", Files::privateFile);
    struct stat status {};
    ASSERT_EQ(::stat(QFile::encodeName(path).constData(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    Files::replace(other, "two");
    Files::moveOver(other, path);
    EXPECT_EQ(Files::read(path), "two");
    // The first move took the file away, so there is nothing left to move.
    EXPECT_THROW(Files::moveOver(other, path), Files::Error);
    EXPECT_THROW(Files::replace(folder.filePath(QStringLiteral("no/folder")), "x"), Files::Error);
    for (const char* name : {"", ".", "..", "a/b", "/etc/passwd"})
        EXPECT_THROW(Files::child(folder.path(), QString::fromLatin1(name)), Files::Error) << name;
    // This only begins like the parent folder and is an ordinary name.
    EXPECT_EQ(Files::child(QStringLiteral("/a"), QStringLiteral("..b")), QStringLiteral("/a/..b"));
}

// Whoever keeps their settings in a repository has such chains.
TEST(Files, AFileBehindSeveralLinksIsReplacedWhereItLies) {
    const QTemporaryDir folder;
    const auto path = [&](const char* name) { return folder.filePath(QString::fromLatin1(name)); };
    Files::makeFolder(path("repository/ssh"));
    Files::replace(path("repository/ssh/config"), "old");
    ASSERT_TRUE(QFile::link(path("repository"), path("dotfiles")));
    ASSERT_TRUE(QFile::link(QStringLiteral("ssh/config"), path("repository/link")));
    // config leads to dotfiles/link, which is repository/link, and from there to ssh/config. Each
    // relative target counts from the folder of its own link, so the last one means
    // repository/ssh/config.
    ASSERT_TRUE(QFile::link(QStringLiteral("dotfiles/link"), path("config")));
    Files::replace(path("config"), "new");
    EXPECT_EQ(Files::read(path("repository/ssh/config")), "new");
    EXPECT_TRUE(QFileInfo(path("config")).isSymLink() && QFileInfo(path("repository/link")).isSymLink());

    // A link to itself has to end in an error instead of being followed forever.
    ASSERT_TRUE(QFile::link(QStringLiteral("loop"), path("loop")));
    EXPECT_THROW(Files::replace(path("loop"), "new"), Files::Error);
}

TEST(Files, ANameMayBeAsLongAsADriveTakesIt) {
    const QTemporaryDir folder;
    // The character takes three bytes in UTF-8, so 85 of them make 255, the longest name that
    // usual Linux file systems take. There is no room to add a suffix for an intermediate file.
    const QString longest = folder.filePath(QString(85, QChar(0x6f22)));
    Files::replace(longest, "text");
    EXPECT_EQ(Files::read(longest), "text");
    EXPECT_THROW(Platform::NewFile(longest + u'x'), Files::Error) << "before anything is written";
    try {
        Platform::Descriptor opened(::open(qPrintable(folder.path()), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        Platform::NewFile(std::move(opened), QFileInfo(longest).fileName() + u'x');
        ADD_FAILURE() << "no drive takes that name";
    } catch (const Files::Error& error) {
        EXPECT_TRUE(error.text().startsWith(longest)) << "people know no descriptors: " << error.what();
    }
}

TEST(Files, WhatFindsNoRoomLeavesTheOldFileAndSaysSo) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("file"));
    Files::replace(path, "old");
    // A limit on the size of files plays the full disk. SIGXFSZ has to be ignored, or it would end
    // the process where the write should fail.
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    ::signal(SIGXFSZ, SIG_IGN);
    // A few bytes would wait in a buffer, and meet the full disk only when the file is closed.
    for (const auto& [size, room] : {std::pair{60'000, 30'000}, {600, 300}, {600, 0}}) {
        // Only the soft limit is lowered, because a lowered hard one could not be raised again
        // without privileges.
        const rlimit little{.rlim_cur = rlim_t(room), .rlim_max = before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &little);
        QString problem;
        try {
            Files::replace(path, QByteArray(size, 'x'));
        } catch (const Files::Error& error) {
            problem = error.text();
        }
        ::setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(problem, path + QStringLiteral(": File too large")) << size;
        EXPECT_EQ(Files::read(path), "old");
        // Nothing half-written may stay beside the old file, not even hidden.
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden).size(), 1);
    }
}

} // namespace
