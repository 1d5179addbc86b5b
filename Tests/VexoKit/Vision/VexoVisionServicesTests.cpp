#include "Platform/Foundation/Error.h"
#include "VexoKit/Vision/VexoVisionServices.h"
#include <gtest/gtest.h>

using namespace VexoVisionServices;

static QImage written(const QString& text, QPoint at = {20, 10}) {
    QImage image(420, 200, QImage::Format_ARGB32);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    QFont font("Inter");
    font.setPixelSize(16);
    painter.setFont(font);
    painter.drawText(image.rect().translated(at), text);
    return image;
}

TEST(Vision, ReadsSmallLinesInBothLanguagesOffATransparentGround) {
    const QString english = "The quick brown fox jumps over\nthe lazy sleeping dog",
                  turkish = "Çalışan makine hazırda bekliyor";
    const auto result = recognizeText(written(english), {"en-US"}, true);
    EXPECT_EQ(result.fullText().toStdString(), english.toStdString());
    ASSERT_EQ(result.lines.size(), 2);
    EXPECT_GT(result.lines[0].boundingBox.y(), result.lines[1].boundingBox.y());
    EXPECT_GT(result.lines[0].confidence, 0.5);
    EXPECT_EQ(recognizeText(written(turkish), {"tr-TR"}, true).fullText().toStdString(), turkish.toStdString());
    for (const QStringList& languages : {QStringList(), QStringList{"nonsense"}})
        EXPECT_TRUE(recognizeText(written({}), languages, false).lines.isEmpty());
    EXPECT_THROW(recognizeText({}, {}, true), Platform::Error);
}

TEST(Vision, ComparesAndAlignsPictures) {
    const QString text = "One line of words\n\nand a longer line below that one\nend";
    const QImage picture = written(text), moved = written(text, {57, 71});
    EXPECT_EQ(translationalOffset(picture, moved), QPointF(-37, 61));
    EXPECT_EQ(translationalOffset(written({}), written({})), QPointF());
    const auto print = featurePrint(picture);
    EXPECT_LT(print.distance(featurePrint(picture.scaled(840, 400))) * 5, print.distance(featurePrint(moved)));
    EXPECT_THROW(featurePrint({}), Platform::Error);
}
