/*
 * Checks the look of views by measuring and drawing them. The flow layout is asked for its size
 * under several offers, the button is compared with itself before, during and after a press, and
 * the brand mark is judged by single pixels and by whole pictures.
 */
#include "Platform/UI/Controls/Button.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Eventually.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoGlass.h"
#include <QAbstractButton>

using namespace UI;

TEST(VexoFlowLayout, WrapsAtTheWidthItIsOffered) {
    const auto box = [](double width, double height) { return Rectangle().size(width, height); };
    const auto sizeOf = [&](const Views& views, Proposal offer) {
        Root root(VexoFlowLayout(8, 5, views));
        return root.idealSize(offer);
    };
    const Views three{box(40, 10), box(40, 20), box(40, 30)};
    EXPECT_EQ(sizeOf({}, {130, {}}), Size(130, 0));
    EXPECT_EQ(sizeOf({}, {}), Size(0, 0));
    // Three boxes and two gaps need 3 * 40 + 2 * 8 = 136. At 130 the third moves to a second line,
    // and each line is as high as its tallest box. The width reported is the one offered; without
    // an offer it is that of the content.
    EXPECT_EQ(sizeOf(three, {130, {}}), Size(130, 20 + 5 + 30));
    EXPECT_EQ(sizeOf(three, {136, {}}), Size(136, 30));
    EXPECT_EQ(sizeOf(three, {}), Size(136, 30));
    EXPECT_EQ(sizeOf({box(300, 10), box(10, 10)}, {130, {}}), Size(130, 25))
        << "too wide an item has a line of its own";
}

TEST(VexoPrimaryButtonStyle, DimsWhilePressedAndComesBack) {
    Screen screen(Layers({Rectangle().fill(Qt::black), Button("Start", [] {}).with(VexoPrimaryButtonStyle())}),
                  {200, 60});
    auto* button = screen.widget<QAbstractButton>("Start");
    ASSERT_TRUE(button);
    // The button is centred on a screen 200 wide, so this point lies 8 inside its left edge at
    // half height, clear of the title.
    const auto ground = [&] { return screen.picture().pixelColor(100 - button->width() / 2 + 8, 30); };
    const QColor resting = ground();
    button->setDown(true);
    // setDown changes the state without sending the signal that a real press sends, so the signal
    // is sent by hand.
    Q_EMIT button->pressed();
    // The colour may take a while to change, so the picture is taken again until it fits.
    EXPECT_TRUE(eventually([&] { return ground().lightness() < resting.lightness() - 20; }));
    button->setDown(false);
    Q_EMIT button->released();
    EXPECT_TRUE(eventually([&] { return ground() == resting; }));
}

TEST(VexoBrandMark, ShowsAnEmblemOrTheSuitesThreePieces) {
    const auto picture = [](const VexoBrandMarkStyle& style) {
        Screen screen(VexoBrandMark(64, style), {64, 64});
        QImage image(64, 64, QImage::Format_ARGB32_Premultiplied);
        // Black shows through wherever the mark paints nothing, which is what the checks for gaps
        // and corners look for.
        image.fill(Qt::black);
        QPainter painter(&image);
        screen.root.element().draw(painter, QRectF(0, 0, 64, 64));
        return image;
    };
    const QImage suite = picture(VexoBrandMarkStyle::pellandSuite());
    EXPECT_GT(suite.pixelColor(32, 18).lightness(), 180);
    EXPECT_GT(suite.pixelColor(20, 40).lightness(), 180);
    EXPECT_EQ(suite.pixelColor(32, 45), QColor(Qt::black)) << "the gap between the pieces";
    EXPECT_EQ(suite.pixelColor(2, 2), QColor(Qt::black));
    // This program is none of the products.
    EXPECT_EQ(picture(VexoBrandMarkStyle::currentApp()), suite);
    EXPECT_NE(picture(VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)), suite);
}
