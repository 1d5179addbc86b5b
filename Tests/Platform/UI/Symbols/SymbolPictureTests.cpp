/*
 * Makes sure that the built-in symbols can be drawn and that the code names symbols that exist.
 * One test draws what lies under :/symbols, another searches sources and JSON files of the
 * checkout for names, and the last sees to it that an unknown symbol still shows something.
 */
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "Tests/Support/Checkout.h"
#include <QDirIterator>
#include <QRegularExpression>
#include <gtest/gtest.h>

// Counts exact matches, so the blended pixels at smooth edges are left out.
static int inkedPixels(const QImage& image, const QColor& color) {
    int count = 0;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) count += image.pixelColor(x, y) == color;
    return count;
}

TEST(SymbolPicture, DrawsEverySymbolInTheColourAsked) {
    ASSERT_TRUE(UI::hasSymbol("play.fill"));
    int symbols = 0;
    for (QDirIterator files(":/symbols"); files.hasNext(); ++symbols) {
        const QString name = QFileInfo(files.next()).fileName();
        EXPECT_GT(inkedPixels(UI::symbolPixmap(name, 32, Qt::red, 2).toImage(), Qt::red), 50) << name.toStdString();
    }
    EXPECT_GT(symbols, 100);
}

// "arrow.down.doc.fill", wherever it stands, and one without a dot where nothing but a symbol can stand.
TEST(SymbolPicture, IsThereForEveryNameInTheCode) {
    QStringList families;
    for (QDirIterator files(":/symbols"); files.hasNext();)
        families += QFileInfo(files.next()).fileName().section(u'.', 0, 0);
    // Captures what stands before the quote, the part up to the first dot and the rest:
    // "arrow.down.doc.fill" gives arrow and .down.doc.fill. The delimiter re is needed because the
    // pattern itself contains )".
    const QRegularExpression named(R"re((Symbol\(|[sS]ymbol\w* = |"symbolName": )?"([a-z]+)((?:\.[a-z0-9]+)*)")re");
    int found = 0;
    for (const char* folder : {"Platform/UI", "VexoKit", "VexoVM", "VexoVMCore"})
        for (QDirIterator files(inCheckout(folder), {"*.cpp", "*.h", "*.json"}, QDir::Files,
                                QDirIterator::Subdirectories);
             files.hasNext();) {
            QFile file(files.next());
            ASSERT_TRUE(file.open(QFile::ReadOnly));
            const QString code = QString::fromUtf8(file.readAll());
            for (const auto& match : named.globalMatch(code)) {
                // With nothing telling before it, a name needs a dot and a first part that some
                // symbol has, so "notes.txt" is passed over unless a symbol begins with notes.
                const bool isSymbol =
                    match.hasCaptured(1) || (!match.captured(3).isEmpty() && families.contains(match.captured(2)));
                if (!isSymbol) continue;
                ++found;
                const QString name = match.captured(2) + match.captured(3);
                EXPECT_TRUE(UI::hasSymbol(name)) << qPrintable(name + " in " + file.fileName());
            }
        }
    // Without this, a pattern that matches nothing would pass unseen.
    EXPECT_GT(found, 300);
}

TEST(SymbolPicture, AnUnknownNameIsSeen) {
    EXPECT_FALSE(UI::hasSymbol("no.such.symbol"));
    EXPECT_FALSE(UI::hasSymbol(""));
    EXPECT_GT(inkedPixels(UI::symbolPixmap("no.such.symbol", 32, Qt::red, 1).toImage(), Qt::red), 20);
}
