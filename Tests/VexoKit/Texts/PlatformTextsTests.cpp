#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Checkout.h"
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
