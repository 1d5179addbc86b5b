#include "Platform/UI/Symbols/SymbolPicture.h"
#include <QDirIterator>
#include <gtest/gtest.h>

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

TEST(SymbolPicture, AnUnknownNameIsSeen) {
    EXPECT_FALSE(UI::hasSymbol("no.such.symbol"));
    EXPECT_FALSE(UI::hasSymbol(""));
    EXPECT_GT(inkedPixels(UI::symbolPixmap("no.such.symbol", 32, Qt::red, 1).toImage(), Qt::red), 20);
}
