/*
 * Checks that the platform layer's messages appear in the chosen language and that broken
 * preferences do not stop the program. The first test collects the English texts from the sources
 * themselves, so a new message without a translation fails it. The second provokes real system
 * errors and compares their reasons. The last starts this same test program again as a child,
 * which plants a bad preferences file before the language is first read.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Eventually.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <QDirIterator>
#include <QRegularExpression>
#include <gtest/gtest.h>

TEST(PlatformTexts, SpeakTurkishEveryOne) {
    // Captures the string literal that directly follows the opening bracket of either call,
    // escaped quotes and continued lines included.
    static const QRegularExpression text(R"re((?:translated|wrongType)\(\s*"((?:[^"\\]|\\.|"\s+")*)")re"),
        seam(R"re((?<!\\)"\s+")re"); // between two lines of one text
    VexoLanguage::setCurrent(VexoLanguage::tr);
    int found = 0;
    for (QDirIterator it(inCheckout("Platform"), {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
         it.hasNext();) {
        QString source = QString::fromUtf8(Platform::Files::read(it.next()));
        source.remove(QRegularExpression(R"("\s+")")); // within a text that goes on in the next line
        for (auto match = text.globalMatch(source); match.hasNext(); ++found) {
            const QByteArray english = match.next().captured(1).remove(seam).replace("\\\"", "\"").toUtf8();
            // A text without a translation comes back as it was, so equality means that the
            // Turkish is missing.
            EXPECT_NE(Platform::translated(english.constData()), QString::fromUtf8(english))
                << it.fileName().toStdString();
        }
    }
    // Guards against an expression or folder that matches nothing, with which the loop would pass
    // without a check.
    EXPECT_GT(found, 40);
    // The choice holds for the whole process, so it is set back for the tests that follow.
    VexoLanguage::setCurrent(VexoLanguage::en);
    EXPECT_EQ(Platform::translated("is missing"), "is missing");
}

// The system gives them in English or in a language of its own.
TEST(PlatformTexts, TellTheSystemsReasonsToo) {
    // Keeps what follows the last ": " of the message, the reason without the path. An operation
    // that does not fail gives an empty text.
    const auto problem = [](auto&& operation) {
        try {
            operation();
            return QString();
        } catch (const Platform::Error& error) {
            return error.text().section(": ", -1);
        }
    };
    VexoLanguage::setCurrent(VexoLanguage::tr);
    EXPECT_EQ(problem([] { Platform::Files::read("/nowhere"); }), "Böyle bir dosya ya da klasör yok");
    // /dev/null exists but is no folder, so a path below it gives another reason than a missing
    // one.
    EXPECT_EQ(problem([] { Platform::Files::read("/dev/null/file"); }), "Bir klasör değil");
    EXPECT_EQ(problem([] { Platform::Files::makeFolder("/dev/null/folder"); }), "Bir klasör değil");
    // The system's reason is Turkish at this point and is led back to English.
    EXPECT_EQ(vexoTextInEnglish("Log: " + Platform::systemError(ENOSPC)), "Log: No space left on device");
    VexoLanguage::setCurrent(VexoLanguage::en);
    EXPECT_EQ(problem([] { Platform::Files::read("/nowhere"); }), "No such file or directory");
    EXPECT_EQ(Platform::systemError("a word of Qt's"), "a word of Qt's");
}

// They are read once a process, so another one meets the damaged file. What is wrong with it is told in the language
// that it holds.
TEST(PlatformTexts, DamagedPreferencesKeepNothingFromStarting) {
    const char* const isOther = "VEXO_TEST_DAMAGED_PREFERENCES";
    // Set only in the child, which does its part and returns before the loop below. Without that
    // return each child would start further ones.
    if (const QString problem = qEnvironmentVariable(isOther); !problem.isEmpty()) {
        const QString file = qEnvironmentVariable("XDG_CONFIG_HOME") + "/VexoVM/preferences.json";
        if (problem == "unreadable") {
            // A folder in the file's place cannot be read as a file. Nothing is set aside then,
            // unlike with torn JSON.
            Platform::Files::makeFolder(file);
            EXPECT_EQ(VexoLanguage::current(), VexoLanguage::en);
            EXPECT_FALSE(QFileInfo::exists(file + ".damaged"));
            return;
        }
        Platform::Files::makeFolder(QFileInfo(file).path());
        Platform::Files::replace(file, "{\"language\": ");
        // The first question for the language reads the file. It falls back to English and leaves
        // a copy named .damaged.
        EXPECT_EQ(VexoLanguage::current(), VexoLanguage::en);
        EXPECT_TRUE(QFileInfo::exists(file + ".damaged"));
        return;
    }
    for (const char* const problem : {"damaged", "unreadable"}) {
        // The filter limits the child to this one test, and its exit code carries the result of
        // the checks back.
        const Platform::ChildProcess other({.program = QCoreApplication::applicationFilePath(),
                                            .arguments = {"--gtest_filter=PlatformTexts.DamagedPreferences*"},
                                            .environment = {{isOther, problem}}});
        const auto exit = other.exit();
        ASSERT_TRUE(eventually([&] { return exit.isFinished(); })) << problem;
        EXPECT_EQ(exit.result().code, 0) << problem;
    }
}
