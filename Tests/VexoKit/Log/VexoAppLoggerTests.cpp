/*
 * Exercises the logger on real files: what it masks, how entries are written and read back, what
 * damage and rotation do, and whether threads disturb each other. Most tests build their own
 * logger from the fixture's options, which they may change first. Entries are read back through
 * the logger, and the file itself is opened where its bytes matter.
 */
#include "Platform/Foundation/Files.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include <gtest/gtest.h>
#include <thread>

using namespace Platform;

namespace {

// Gives each test a folder of its own and a fixed version, so that exported text and file content
// can be compared exactly. The filter rule silences the matching Qt logging categories during the
// tests.
class VexoAppLoggerTest : public testing::Test {
protected:
    VexoAppLoggerTest() { QLoggingCategory::setFilterRules(QStringLiteral("example.pellandon.*=false")); }
    // Must stay above the options, whose initializer asks it for its path; members are initialized
    // in the order they are declared.
    QTemporaryDir folder;
    VexoAppLogger::Options options{.directory = folder.path(), .versionProvider = [] {
                                       return VexoAppVersion{QStringLiteral("1.0.0"), QStringLiteral("100")};
                                   }};
};

TEST_F(VexoAppLoggerTest, SecretsAreMasked) {
    // After Bearer, eight characters are masked and seven are left. A quoted value is masked up to
    // its closing quote, past escaped quotes, commas and spaces; an unquoted one ends at a comma,
    // semicolon or quote. Words such as "Tokens" must stay readable.
    const struct {
        const char *message, *logged;
    } cases[] = {
        {"Bearer abcd1234", "Bearer [REDACTED]"},
        {"Bearer abcd123", "Bearer abcd123"},
        {"bearer ab+cd/ef~gh12== next", "bearer [REDACTED] next"},
        {"key sk-abcdefghij1234.", "key [REDACTED_KEY]."},
        {"key AIzaSyA0123456789abcdef", "key [REDACTED_KEY]"},
        {"password=it's", "password=[REDACTED]'s"},
        {"API_KEY : x, api-key=y;z", "API_KEY : [REDACTED], api-key=[REDACTED];z"},
        {R"(password="a \" b, c" user=d)", R"(password="[REDACTED]" user=d)"},
        {R"({"token":"x y","size":3})", R"({"token":"[REDACTED]","size":3})"},
        {R"({\"token\":\"x y\",\"size\":3})", R"({\"token\":\"[REDACTED]\",\"size\":3})"},
        {"secret: 'a b' c", "secret: '[REDACTED]' c"},
        {"Tokens: 5 of 7", "Tokens: 5 of 7"},
    };
    for (const auto& [message, logged] : cases)
        EXPECT_EQ(VexoAppLogger::redactSecrets(QString::fromUtf8(message)), QString::fromUtf8(logged));

    // A search that gave up on long input would leave the password in the log, so the length must
    // make no difference.
    const QString large = QStringLiteral("password=\"") + QString(5'000'000, u'x') + QStringLiteral("\" end");
    EXPECT_EQ(VexoAppLogger::redactSecrets(large), "password=\"[REDACTED]\" end");
}

TEST_F(VexoAppLoggerTest, EntriesAreLinesThatReadBackNewestFirst) {
    QFile::setPermissions(folder.path(), QFile::Permissions(0x7755)); // made by somebody less careful
    VexoAppLogger logger(QStringLiteral("My App"), options);
    logger.info(QStringLiteral("one\ntwo \u009b/x"), QStringLiteral("vm"));
    logger.warn(QStringLiteral("three token=abc"), QStringLiteral("store"));
    const auto entries = logger.recentEntries(10);
    ASSERT_EQ(entries.size(), 2);
    EXPECT_EQ(entries[0].message, "three token=[REDACTED]");
    EXPECT_EQ(entries[1].message, "one\ntwo \\x9b/x"); // a terminal that shows the file would obey
    EXPECT_EQ(logger.recentEntries(1, VexoLogLevel::debug).size(), 1);
    // The level is a lower bound: the info entry is left out although ten are allowed.
    EXPECT_EQ(logger.exportPlainText(10, VexoLogLevel::warn),
              QStringLiteral("[%1] [WARN] [v1.0.0#100] [store] three token=[REDACTED]").arg(entries[0].timestamp));

    const QByteArray file = Files::read(folder.filePath("my-app.log"));
    // The line end inside the message is escaped, which keeps each entry on one line of the file.
    // The backslash of \x9b is itself doubled by JSON, and the pattern has to double both again.
    EXPECT_TRUE(
        QRegularExpression(R"(^\{"build":"100","category":"vm","id":"[0-9A-F-]{36}","level":"info",)"
                           R"("message":"one\\ntwo \\\\x9b\\/x","timestamp":"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z",)"
                           R"("version":"1\.0\.0"\}\n)")
            .match(QString::fromUtf8(file))
            .hasMatch())
        << file.constData();
    // Qt's permissions are hexadecimal digits, the last two for group and others. 0x077 therefore
    // asks that nobody but the owner has access, to the file or to the folder opened up above.
    EXPECT_EQ(QFile::permissions(folder.filePath("my-app.log")) & 0x077, 0);
    EXPECT_EQ(QFile::permissions(folder.path()) & 0x077, 0);

    logger.clear();
    EXPECT_TRUE(logger.recentEntries(10).isEmpty());
}

TEST_F(VexoAppLoggerTest, DamageCostsNoMoreThanItself) {
    VexoAppLogger logger(QStringLiteral("a"), options);
    logger.info(QStringLiteral("first"), {});
    logger.info(QStringLiteral("torn ü"), {});
    ASSERT_EQ(logger.recentEntries(9).size(), 2);
    QByteArray bytes = Files::read(logger.currentFile);
    // Cuts the "ü" in half, then adds a line that is not JSON, an object that is no valid entry
    // and an empty line.
    bytes.replace("\xC3\xBC", "\xC3").append("no entry\n{\"level\":\"fatal\"}\n\n");
    Files::replace(logger.currentFile, bytes);
    logger.info(QStringLiteral("last"), {});

    QStringList messages;
    for (const auto& entry : logger.recentEntries(9)) messages.append(entry.message);
    // The entry with half a character is kept, with a replacement character in its place; only the
    // added lines are lost, and writing goes on after them.
    EXPECT_EQ(messages, QStringList({"last", QStringLiteral("torn ") + QChar::ReplacementCharacter, "first"}));
}

TEST_F(VexoAppLoggerTest, FullFilesMoveUpAndTheOldestGoes) {
    options.maxFileBytes = 100;
    options.maxRotatedFiles = 3;
    VexoAppLogger logger(QStringLiteral("a"), options);
    // So small a limit is raised to 4096 bytes.
    EXPECT_EQ(logger.maxFileBytes, 4096);
    const auto rotated = [&](int n) { return Files::read(logger.currentFile + u'.' + QString::number(n)); };
    // Each message alone is larger than the limit, so each gets a file of its own. In the end "e"
    // is in the current file, "d", "c" and "b" are in .1 to .3, and "a" is gone.
    for (const char name : {'a', 'b', 'c', 'd', 'e'}) logger.info(QString(5000, QLatin1Char(name)), {});
    EXPECT_EQ(logger.recentEntries(9).size(), 1);
    EXPECT_TRUE(rotated(1).contains("ddd"));
    EXPECT_TRUE(rotated(2).contains("ccc"));
    EXPECT_TRUE(rotated(3).contains("bbb"));
    EXPECT_FALSE(QFile::exists(logger.currentFile + ".4"));
}

TEST_F(VexoAppLoggerTest, ThreadsLoseAndMixNothing) {
    // Large enough that no file is moved up: recentEntries reads the current file only, and all
    // 2000 entries must be found there.
    options.maxFileBytes = 1 << 30;
    VexoAppLogger logger(QStringLiteral("a"), options);
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&logger, t] {
            for (int i = 0; i < 250; ++i) logger.info(QString::number(i), QString::number(t));
        });
    for (auto& thread : threads) thread.join();

    QMap<QString, int> next;
    // The category names the thread. Newest come first, so each thread's numbers must count down
    // from 249 without a gap, however the threads are interleaved.
    for (const auto& entry : logger.recentEntries(9999)) EXPECT_EQ(entry.message.toInt(), 249 - next[entry.category]++);
    EXPECT_EQ(next.size(), 8);
    for (const int count : next) EXPECT_EQ(count, 250);
}

TEST_F(VexoAppLoggerTest, OneLoggerForEachName) {
    auto& logger = VexoAppLogger::shared(QStringLiteral("My App"));
    // Names are told apart exactly, by case too, although the file's name is written in small
    // letters with hyphens.
    EXPECT_EQ(&logger, &VexoAppLogger::shared(QStringLiteral("My App")));
    EXPECT_NE(&logger, &VexoAppLogger::shared(QStringLiteral("my app")));
    EXPECT_EQ(logger.currentFile, Files::applicationSupport() + "/PellandOn/My App/logs/my-app.log");
}

} // namespace
