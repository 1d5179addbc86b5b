/*
 * Checks what processes of one user share, preferences in a file and distributed notifications,
 * along with the Notification and SerialQueue that work within one process. For the second process
 * the test program starts itself again with an environment variable. That copy stores one
 * preference, posts a hundred notifications and exits, while the tests wait for its end and then
 * look at the file or at what they heard.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/Preferences.h"
#include "Tests/Support/FailingLook.h"
#include "Tests/Support/Eventually.h"
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// Started with this variable the program plays another process of the same user, and ends.
const char* const otherProcess = "VEXO_TEST_OTHER_PROCESS";
// Its initializer runs before main, so a process started with the variable exits here and never
// runs a test. In the usual run it merely yields false.
[[maybe_unused]] const bool preferencesPlayed = [] {
    if (!qEnvironmentVariableIsSet(otherProcess)) return false;
    // No flush follows, so the value has to reach the file by the time the process has exited.
    Preferences::set(QStringLiteral("theirs"), QStringLiteral("ü/1"));
    for (int i = 0; i < 100; ++i) DistributedNotifications::post(QStringLiteral("test.counted"), QString::number(i));
    std::exit(0);
}();

// Returns after the other process has ended, so whatever it does comes before what the caller does
// next.
void playOtherProcess() {
    const ChildProcess child({.program = QCoreApplication::applicationFilePath(),
                              .environment = {{QString::fromLatin1(otherProcess), QStringLiteral("1")}}});
    ASSERT_TRUE(child.exit().result().ok());
}

TEST(Preferences, SurviveRestartsAndOtherProcesses) {
    QStringList changed;
    const auto subscription = Preferences::didChange.subscribe([&](const QString& key) { changed.append(key); });
    const QString key = QStringLiteral("mine"), theirs = QStringLiteral("theirs");
    Preferences::set(key, QMap<QString, int>{{QStringLiteral("a"), 1}});
    Preferences::set(key, QMap<QString, int>{{QStringLiteral("a"), 1}});
    // Setting an equal value again isn't announced: two calls, one entry.
    EXPECT_EQ(changed, QStringList{key});
    EXPECT_EQ((Preferences::get<QMap<QString, int>>(key)->value(QStringLiteral("a"))), 1);
    EXPECT_FALSE(Preferences::get<QString>(key)); // another type
    // The other process hasn't run yet. This also shows that the folder holds nothing from an
    // earlier run.
    EXPECT_FALSE(Preferences::get<QString>(theirs));

    playOtherProcess();
    // The file has changed since this process first used it. Writing must add to what is there, or
    // the other process's preference would be lost.
    Preferences::set(key, 5);
    Preferences::flush();
    QFile file(qEnvironmentVariable("XDG_CONFIG_HOME") + QStringLiteral("/VexoVM/preferences.json"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const auto stored = Json::read<QJsonObject>(file.readAll());
    EXPECT_EQ(stored, (QJsonObject{{key, 5}, {theirs, QStringLiteral("ü/1")}}));

    // A file that is damaged meanwhile costs nothing that is known here.
    ASSERT_TRUE(QFile::resize(file.fileName(), 3));
    Preferences::set(QStringLiteral("new"), true);
    Preferences::flush();
    QFile again(file.fileName());
    ASSERT_TRUE(again.open(QIODevice::ReadOnly));
    // The value of the other process stood in the file alone and is gone with it. The two that
    // this process has set are there.
    EXPECT_EQ(Json::read<QJsonObject>(again.readAll()), (QJsonObject{{key, 5}, {QStringLiteral("new"), true}}));

    // Nor does one that its drive in the network can't tell of for a moment.
    {
        const FailingLook look(file.fileName());
        Preferences::set(QStringLiteral("newer"), true);
        Preferences::flush();
    }
    QFile kept(file.fileName());
    ASSERT_TRUE(kept.open(QIODevice::ReadOnly));
    EXPECT_EQ(Json::read<QJsonObject>(kept.readAll())[key], 5);

    // What found no place at first, as on a full disk, is written at the end.
    const QString folder = QFileInfo(file.fileName()).path(), aside = folder + QStringLiteral(".aside");
    // A plain file takes the folder's name, so nothing can be created below it and the first flush
    // fails.
    ASSERT_TRUE(QFile::rename(folder, aside) && QFile(folder).open(QIODevice::WriteOnly));
    Preferences::set(key, 6);
    Preferences::flush();
    ASSERT_TRUE(QFile::remove(folder) && QFile::rename(aside, folder));
    // Nothing is set again in between, so the 6 must still have been waiting to be written.
    Preferences::flush();
    QFile last(file.fileName());
    ASSERT_TRUE(last.open(QIODevice::ReadOnly));
    EXPECT_EQ(Json::read<QJsonObject>(last.readAll())[key], 6);
}

// As for a program that cron or a system service has started.
TEST(DistributedNotifications, AreDoneWithoutWhereTheUserHasNoFolderForThem) {
    // Kept to be put back at the end, as the tests after this one need the real folder.
    const QByteArray folder = qgetenv("XDG_RUNTIME_DIR");
    for (const char* unusable : {"/nowhere", "/proc"}) {
        qputenv("XDG_RUNTIME_DIR", unusable);
        // The first folder doesn't exist, and in /proc nobody can create files. Neither may make
        // subscribing throw.
        EXPECT_NO_THROW((void)DistributedNotifications::subscribe(QStringLiteral("x"), [](const QString&) {}));
    }
    qputenv("XDG_RUNTIME_DIR", folder);
}

TEST(DistributedNotifications, ReachEveryProcessInOrder) {
    QStringList heard, expected;
    const auto subscription = DistributedNotifications::subscribe(QStringLiteral("test.counted"),
                                                                  [&](const QString& object) { heard.append(object); });
    const auto deaf =
        DistributedNotifications::subscribe(QStringLiteral("test.other"), [&](const QString&) { FAIL(); });
    playOtherProcess();
    // Posted after the other process has ended, so it has to come last, as the 101st.
    DistributedNotifications::post(QStringLiteral("test.counted"), QStringLiteral("own"));
    for (int i = 0; i < 100; ++i) expected.append(QString::number(i));
    expected.append(QStringLiteral("own"));
    // Waits for at least as many as expected, so that one too many also ends the wait and shows in
    // the comparison.
    eventually([&] { return heard.size() >= expected.size(); });
    EXPECT_EQ(heard, expected);
}

TEST(Notification, EndsWithItsSubscription) {
    Notification<int> notification;
    int direct = 0, queued = 0;
    // Declared before it is assigned, because the handler refers to it in order to end it.
    Subscription first;
    first = notification.subscribe([&](int value) {
        direct += value;
        first.end(); // also from within
    });
    {
        const auto second = notification.subscribeOnMainThread([&](int value) { queued += value; });
        notification.post(1);
        EXPECT_EQ(queued, 0);
        QCoreApplication::processEvents();
        // Reaches nobody: the first subscription ended itself at the 1, and the second ends with
        // this block while the 10 is still queued. Both sums therefore stay at 1.
        notification.post(10);
    }
    QCoreApplication::processEvents();
    EXPECT_EQ(direct, 1);
    EXPECT_EQ(queued, 1);
}

TEST(SerialQueue, KeepsItsOrderForThoseWhoWait) {
    SerialQueue queue(QStringLiteral("test"));
    QStringList done;
    queue.async([&] {
        // Gives the waiting call below time to overtake this one, if the queue let it.
        QThread::msleep(50);
        done.append(QStringLiteral("first"));
    });
    // Returns once its work is done, so the list can then be read here without a lock.
    queue.sync([&] { done.append(QStringLiteral("second")); });
    EXPECT_EQ(done, (QStringList{QStringLiteral("first"), QStringLiteral("second")}));
}

} // namespace
