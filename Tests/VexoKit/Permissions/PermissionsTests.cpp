/*
 * Checks the permission helpers by their effects on disk, on units and across threads. Bookmarks
 * are followed through saving, renaming, removal and replacement of a file. The autostart entry is
 * written and then judged by programs that read such entries: dex, desktop-file-validate,
 * systemd's generator and gio. Unit handling is observed through UserSystemd, where a test sets
 * the program's current unit and collects the units made. Stored state must outlive its object, so
 * some tests build a second store or ledger with the same key.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/UserSystemd.h"
#include "VexoKit/Permissions/VexoLaunchAtLogin.h"
#include "VexoKit/Permissions/VexoPermissionCenter.h"
#include "VexoKit/Permissions/VexoPermissionPromptLedger.h"
#include "VexoKit/Permissions/VexoSecurityBookmarkStore.h"
#include <filesystem>
#include <gtest/gtest.h>

using namespace Platform;
using namespace VexoPermissionCenter;

TEST(Bookmarks, FindWhatWasRenamedMovedOrSavedAnew) {
    const QString home = Files::home();
    Files::makeFolder(home + "/notes/old");
    Files::makeFolder(home + "/archive/2026");
    Files::replace(home + "/notes/a.txt", "a");
    // Saving has to work over a stored value that can't be read as bookmarks, rather than fail on
    // it.
    Preferences::set("bookmarks", 7); // of another shape
    VexoSecurityBookmarkStore store("bookmarks");
    EXPECT_THROW(store.saveBookmark(home + "/none"), Files::Error);
    // This spelling and the one with ~ must both come down to home + "/notes/a.txt", or one file
    // would have two bookmarks.
    store.saveBookmark(home + "/notes/old/../a.txt");
    EXPECT_TRUE(store.hasBookmark("~/notes/a.txt"));

    // The rename below moves the file as it is after this save, so the bookmark has to follow the
    // new file and not just the one it was made from.
    Files::replace(home + "/notes/a.txt", "saved anew");
    EXPECT_EQ(store.resolveBookmark("~/notes/a.txt"), home + "/notes/a.txt");
    ASSERT_TRUE(QFile::rename(home + "/notes/a.txt", home + "/archive/2026/b.txt"));
    // A new store object has nothing but the stored data to find the moved file by. The new path
    // is then saved beside the old one, and since both lead to the same file, starting all of them
    // lists it once.
    EXPECT_EQ(VexoSecurityBookmarkStore("bookmarks").startAccessing("~/notes/a.txt"), home + "/archive/2026/b.txt");
    EXPECT_EQ(store.savedPaths(), QStringList({home + "/archive/2026/b.txt", home + "/notes/a.txt"}));
    EXPECT_EQ(store.startAccessingAllSavedBookmarks(), QStringList{home + "/archive/2026/b.txt"});

    store.removeBookmark("~/notes/a.txt");
    QFile::remove(home + "/archive/2026/b.txt");
    // The bookmark of b.txt is the one left. A new file that happens to reuse the inode of the
    // deleted one must not pass for it. The failed start keeps the bookmark, so one saved path
    // remains.
    Files::replace(home + "/archive/2026/c.txt", "may get the same inode");
    store.stopAccessingAll();
    EXPECT_FALSE(store.startAccessing("~/archive/2026/b.txt"));
    EXPECT_EQ(store.savedPaths().size(), 1);
}

TEST(LaunchAtLogin, TheDesktopStartsTheEntryOnlyWhileItIsOn) {
    // A dry run prints the commands that dex would execute, so this program isn't started again by
    // its own test.
    const auto wouldStart = [] {
        return runCommand("dex", {"--autostart", "--dry-run", "--verbose"})
            .output.contains("Executing command: " + QCoreApplication::applicationFilePath());
    };
    EXPECT_FALSE(VexoLaunchAtLogin::isEnabled());
    // On comes first, then off. The entry is validated in both rounds, so switching off must leave
    // a well-formed file behind, not remove it.
    for (const bool enabled : {true, false}) {
        ASSERT_TRUE(VexoLaunchAtLogin::setEnabled(enabled));
        EXPECT_EQ(VexoLaunchAtLogin::isEnabled(), enabled);
        EXPECT_EQ(wouldStart(), enabled);
        const QString entry =
            qEnvironmentVariable("XDG_CONFIG_HOME") + "/autostart/" + qApp->applicationName() + ".desktop";
        EXPECT_TRUE(runCommand("desktop-file-validate", {entry}).ok);
    }
}

// systemd makes a service of the entry. It would kill that after five seconds, and as soon as its browser lacks memory.
TEST(LaunchAtLogin, LeavesTimeToEnd) {
    ASSERT_TRUE(VexoLaunchAtLogin::setEnabled(true));
    VexoLaunchAtLogin::adjustUnits();
    const QString units = Files::temporary() + "/units";
    Files::makeFolder(units);
    // A generator takes three output folders of differing priority. Passing the same one three
    // times puts all its units where the count below looks.
    ASSERT_TRUE(
        runCommand("/usr/lib/systemd/user-generators/systemd-xdg-autostart-generator", {units, units, units}).ok);
    const auto hasTime = [](QString unit) {
        const QDir folder(qEnvironmentVariable("XDG_CONFIG_HOME") + "/systemd/user/" + unit.remove("autostart") + ".d");
        const QString file = folder.entryList(QDir::Files).value(0);
        const QByteArray addition = Files::contents(folder.filePath(file));
        // Additions are applied in the order of their names, and a later one wins, so the name has
        // to sort after override.conf.
        return file > "override.conf" && // a desktop's own, which leaves five seconds
               addition.contains("TimeoutStopSec=5min\n") && addition.contains("OOMPolicy=continue\n");
    };
    EXPECT_EQ(std::ranges::count_if(QDir(units).entryList({"app-*@autostart.service"}), hasTime), 1);
}

// Or it would end with any program that the kernel ends in another tab of its terminal.
TEST(LaunchAtLogin, LeavesTheUnitOfTheProgramThatStartedIt) {
    UserSystemd systemd;
    // The work runs in the background while this thread waits. Emptying systemd.made on return
    // keeps the units of one call out of the next.
    const auto unitsMadeFrom = [&](const QByteArray& unit) {
        systemd.unitOfThisProgram = unit;
        const auto work = inBackground(VexoLaunchAtLogin::adjustUnits);
        EXPECT_TRUE(eventually([&] { return work.isFinished(); }));
        return std::exchange(systemd.made, {}).keys();
    };
    const QString name = qApp->applicationName();
    // A unit named after the program, as a service or a scope, is its own already, and without a
    // unit there is nothing to leave.
    for (const QString& own : {"app-" + name + "@1.service", "app-gnome-" + name + "-1.scope", QString()})
        EXPECT_EQ(unitsMadeFrom(own.toUtf8()), QStringList());
    // In the unit of a terminal or another service the program makes a scope for itself. With the
    // name x and the process ID 42 that is app-x-42.scope.
    for (const char* others :
         {"app-org.kde.konsole@1.service", "tmux-spawn-1.scope", "gnome-terminal-server.service", "dbus.service"})
        EXPECT_EQ(unitsMadeFrom(others),
                  QStringList(QStringLiteral("app-%1-%2.scope").arg(name).arg(qApp->applicationPid())));
    // systemd sets this variable to the ID of the process it starts. A match means the unit is the
    // program's own, whatever its name. It is unset again because the environment is shared by the
    // whole test program.
    qputenv("SYSTEMD_EXEC_PID", QByteArray::number(qApp->applicationPid()));
    EXPECT_EQ(unitsMadeFrom("mine.service"), QStringList());
    qunsetenv("SYSTEMD_EXEC_PID");
}

// A program may lie anywhere. This one runs again from such a place, and a desktop's launcher, which refuses an entry
// whose program it doesn't find, starts it from there once more.
TEST(LaunchAtLogin, FindsAProgramWhoseFolderHasAnyName) {
    // Three runs pass through here. The first has no variable and goes on to make the copy. The
    // copy finds the variable but no marker file, so it launches the entry. The launched program
    // finds the marker and returns at once.
    QFile wasLaunched(qEnvironmentVariable("WAS_LAUNCHED"));
    if (wasLaunched.exists()) return;
    if (!wasLaunched.fileName().isEmpty()) {
        // Opening the marker creates it, which must happen before the launch, or the launched
        // program would launch yet another.
        ASSERT_TRUE(VexoLaunchAtLogin::setEnabled(true) && wasLaunched.open(QFile::WriteOnly));
        const QString entry =
            qEnvironmentVariable("XDG_CONFIG_HOME") + "/autostart/" + qApp->applicationName() + ".desktop";
        const auto launch = runCommand("gio", {"launch", entry});
        EXPECT_TRUE(launch.ok) << launch.error.toStdString();
        return;
    }
    // A space, quotes, a dollar sign, backquotes and a backslash all have a meaning in the command
    // of a desktop entry and must be escaped there.
    const QTemporaryDir folder(QCoreApplication::applicationDirPath() + "/a \"$HOME\" `b` c\\d XXXXXX");
    ASSERT_TRUE(folder.isValid());
    const QString copy = folder.filePath("program");
    // With a symbolic link the program would report the path of its target. A hard link has a path
    // of its own, but needs the same file system, hence the folder beside the program.
    std::filesystem::create_hard_link(QCoreApplication::applicationFilePath().toStdString(), copy.toStdString());
    const auto run = runCommand(
        "env", {"WAS_LAUNCHED=" + folder.filePath("was-launched"), "GTEST_FILTER=LaunchAtLogin.FindsAProgram*", copy});
    EXPECT_TRUE(run.ok) << run.output.toStdString();
}

TEST(PermissionCenter, AScanLeavesGuardedFoldersAloneUnlessTheyWereChosen) {
    // A guarded folder is skipped when the scan reaches it from above. It is entered when it is
    // the root itself, holds the root, or lies outside it: /h/Library/Safari is skipped from
    // /h/Library, while /h/Library isn't for a root within its Mail folder.
    const struct {
        const char *path, *root;
        bool skips;
    } cases[] = {{"/h/Desktop", "/h", true},
                 {"/h/Library", "/h", true},
                 {"/h/Code", "/h", false},
                 {"/h/Downloads/", "/", true},
                 {"/h/Library/Mail", "/h/Library/Mail", false},
                 {"/h/Library/Safari", "/h/Library", true},
                 {"/h/Library/Fonts", "/h/Library", false},
                 {"/h/Library", "/h/Library/Mail/V10", false},
                 {"/x/A.PhotosLibrary", "/x", true},
                 {"/h/Desktop", "/x", false}};
    for (const auto& [path, root, skips] : cases) {
        EXPECT_EQ(shouldSkipSubdirectoryToAvoidTCCPrompts(path, root, false, "/h"), skips) << path << " in " << root;
        // With the third argument true, none of these folders is skipped.
        EXPECT_FALSE(shouldSkipSubdirectoryToAvoidTCCPrompts(path, root, true, "/h"));
    }
    using enum VexoProtectedFolderCategory;
    EXPECT_EQ(classifyProtectedFolder("~/Desktop/Projects/", "~"), desktop);
    // Home may be the root folder, so joining it with a name must not give a double slash. Media
    // libraries are known by their suffix wherever they lie, and names match whole: Desktops isn't
    // Desktop.
    EXPECT_EQ(classifyProtectedFolder("/Library/Mail/V10", "/"), libraryAppData);
    EXPECT_EQ(classifyProtectedFolder("/x/My.TVLibrary/a", "/h"), mediaLibrary);
    EXPECT_FALSE(classifyProtectedFolder("/h/Desktops", "/h"));
    // Case doesn't matter to the match, and an Apple anchor makes it stable although a cdhash is
    // named too. The summary is trimmed but keeps its case.
    EXPECT_TRUE(classifyCodeRequirement(" cdhash and Anchor Apple ").isStableForTCC());
    EXPECT_EQ(classifyCodeRequirement(" CDHash H ").requirementSummary(), "CDHash H");
}

TEST(PromptLedger, OfManyWhoClaimAPromptOneGetsIt) {
    VexoPermissionPromptLedger ledger("prompts");
    std::atomic_int winners = 0;
    {
        // The threads are joined when the vector goes out of scope, so the number of winners is
        // final before it is compared.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] { winners += ledger.claimOneTimePrompt("camera", QDateTime::currentDateTime()); });
    }
    EXPECT_EQ(winners, 1);
    EXPECT_TRUE(VexoPermissionPromptLedger("prompts").hasPrompted("camera"));
    ledger.reset("camera");
    EXPECT_FALSE(ledger.hasPrompted("camera"));
}
