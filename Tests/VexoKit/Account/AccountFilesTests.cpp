/*
 * Checks how account tokens are kept in two JSON files, a primary and an older one, under a
 * temporary root. Tests plant file contents with write, call saveToken, token or clearToken, and
 * then inspect the files directly for entries, permissions or exact bytes. The last test leaves
 * the folder empty, so that the environment decides where the files go.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include "VexoKit/Account/AccountFiles.h"
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace Files = Platform::Files;

namespace {

struct AccountFile : testing::Test {
    QTemporaryDir root;
    const QString primary = root.filePath("new/account.json"), legacy = root.filePath("old/account.json");
    const AccountFiles files{root.filePath("new"), root.filePath("old")};

    // The root starts out empty, so the folder has to be made before the file can be put in it.
    static void write(const QString& path, const QByteArray& bytes) {
        Files::makeFolder(QFileInfo(path).path());
        Files::replace(path, bytes);
    }
    static QJsonObject entries(const QString& path) { return Json::read<QJsonObject>(Files::read(path)); }
    // Gives only the permission bits, and 0 if the path can't be examined, so a missing file fails
    // the comparison.
    static unsigned mode(const QString& path) {
        struct stat status {};
        return ::stat(qPrintable(path), &status) == 0 ? status.st_mode & 0777 : 0;
    }
};

} // namespace

TEST_F(AccountFile, KeepsATokenForEachGatewayPrivately) {
    write(primary, R"({"account-token https://other":"theirs","note":"kept"})");
    const QJsonObject before = entries(primary);
    files.saveToken("https://g", " mine\n");
    // Saving a blank token changes nothing: both files still hold "mine", trimmed from the save
    // before.
    files.saveToken("https://g", " \n");
    for (const QString& path : {primary, legacy}) {
        EXPECT_EQ(entries(path)["account-token https://g"].toString(), "mine");
        EXPECT_EQ(mode(path), 0600u);
        EXPECT_EQ(mode(QFileInfo(path).path()), 0700u);
    }
    EXPECT_EQ(files.token("https://other"), "theirs");

    files.clearToken("https://g");
    EXPECT_FALSE(files.token("https://g"));
    // Clearing removes this gateway's entry alone; the other token and the note are as they were
    // before the first save.
    EXPECT_EQ(entries(primary), before);
}

TEST_F(AccountFile, TheOlderFileServesWhereTheFirstHasNothing) {
    write(legacy, R"({"account-token g":" old "})");
    // A blank token, a file with a number among its values, an array and an empty file: each
    // counts as having nothing, even where a token could be picked out.
    for (const char* first : {R"({"account-token g":"  "})", R"({"account-token g":"new","n":1})", "[]", ""}) {
        write(primary, first);
        EXPECT_EQ(files.token("g"), "old") << first;
        // Clearing an entry that isn't there must not rewrite the file, so its bytes stay the
        // same.
        files.clearToken("another");
        EXPECT_EQ(Files::read(primary), first);
    }
}

TEST_F(AccountFile, ADamagedOneIsSetAside) {
    const QByteArray damaged = R"({"account-token https://other":"theirs",)";
    write(primary, damaged);
    files.saveToken("g", "mine");
    EXPECT_EQ(entries(primary), (QJsonObject{{"account-token g", "mine"}}));
    // The broken bytes are moved to a file of their own before the new one is written, so the
    // other gateway's token can still be recovered by hand.
    const auto aside = QDir(root.filePath("new")).entryInfoList({"account.json.damaged-*"});
    ASSERT_EQ(aside.size(), 1);
    EXPECT_EQ(Files::read(aside.first().filePath()), damaged);
}

TEST_F(AccountFile, AnUnreadableOneIsNotWrittenOver) {
    Files::makeFolder(root.filePath("new"));
    ASSERT_TRUE(QFile::link("/proc/self/mem", primary)); // opens, and fails to read even for root
    EXPECT_THROW(files.saveToken("g", "mine"), Files::Error);
    // Replacing the file would have left a regular one in place of the link. Looking up a token,
    // unlike saving, reports nothing instead of throwing.
    EXPECT_TRUE(QFileInfo(primary).isSymLink());
    EXPECT_FALSE(files.token("g"));
}

TEST_F(AccountFile, TheEnvironmentChoosesTheFolder) {
    const auto restore = qScopeGuard([] {
        qunsetenv("PELLANDON_ACCOUNT_DIR");
        qunsetenv("VEXONOTES_ACCOUNT_DIR");
    });
    // Saves with no folder given, then reads from the expected folder with no older one to fall
    // back on. The token is the folder's own path, so a value left by an earlier call can't match.
    const auto savesIn = [&](const QString& folder) {
        AccountFiles({}, root.filePath("ignored")).saveToken("g", folder);
        return AccountFiles(folder, {}).token("g") == folder;
    };
    qputenv("VEXONOTES_ACCOUNT_DIR", root.filePath("sibling").toUtf8());
    EXPECT_TRUE(savesIn(root.filePath("sibling")));
    // Both variables are set now, and this one wins; the space in front is trimmed.
    qputenv("PELLANDON_ACCOUNT_DIR", " " + root.filePath("chosen").toUtf8());
    EXPECT_TRUE(savesIn(root.filePath("chosen")));
    // A blank value does not hand over to VEXONOTES_ACCOUNT_DIR, which is still set; the default
    // folders are used.
    qputenv("PELLANDON_ACCOUNT_DIR", " ");
    EXPECT_TRUE(savesIn(Files::applicationSupport() + "/PellandOn"));
    EXPECT_TRUE(savesIn(Files::applicationSupport() + "/example.pellandon.vexonotes"));
    EXPECT_FALSE(QFileInfo::exists(root.filePath("ignored")));
}
