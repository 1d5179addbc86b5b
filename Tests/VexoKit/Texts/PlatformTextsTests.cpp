#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Eventually.h"
#include "VexoKit/Texts/VexoText.h"
#include <QDirIterator>
#include <QRegularExpression>
#include <gtest/gtest.h>

TEST(PlatformTexts, SpeakTurkishEveryOne) {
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
            EXPECT_NE(Platform::translated(english.constData()), QString::fromUtf8(english))
                << it.fileName().toStdString();
        }
    }
    EXPECT_GT(found, 40);
    VexoLanguage::setCurrent(VexoLanguage::en);
    EXPECT_EQ(Platform::translated("is missing"), "is missing");
}

// They are read once a process, so another one meets the damaged file. What is wrong with it is told in the language
// that it holds.
TEST(PlatformTexts, DamagedPreferencesKeepNothingFromStarting) {
    const char* const isOther = "VEXO_TEST_DAMAGED_PREFERENCES";
    if (qEnvironmentVariableIsSet(isOther)) {
        const QString file = qEnvironmentVariable("XDG_CONFIG_HOME") + "/VexoVM/preferences.json";
        Platform::Files::makeFolder(QFileInfo(file).path());
        Platform::Files::replace(file, "{\"language\": ");
        EXPECT_EQ(VexoLanguage::current(), VexoLanguage::en);
        EXPECT_TRUE(QFileInfo::exists(file + ".damaged"));
        return;
    }
    const Platform::ChildProcess other({.program = QCoreApplication::applicationFilePath(),
                                        .arguments = {"--gtest_filter=PlatformTexts.DamagedPreferences*"},
                                        .environment = {{isOther, "1"}}});
    const auto exit = other.exit();
    ASSERT_TRUE(eventually([&] { return exit.isFinished(); }));
    EXPECT_EQ(exit.result().code, 0);
}
