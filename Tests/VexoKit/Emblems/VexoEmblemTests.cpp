/*
 * Draws the product emblems into images and probes single pixels to check their shape, colour and
 * transparency. The artwork is tested on a canvas in its own units, and the renderer through the
 * pictures and PNG data it returns. Two looks are compared throughout: white glass, where details
 * are cut out as holes, and flat light, where they are painted.
 */
#include "VexoKit/Emblems/VexoEmblemArtwork.h"
#include "VexoKit/Emblems/VexoEmblemRenderer.h"
#include "VexoKit/Emblems/VexoFlatDraw.h"
#include <QPainter>
#include <gtest/gtest.h>

namespace {

// Maps artwork units from 0 to 100 onto 1000 pixels, so one unit is ten pixels. The painter is
// declared after the image and so is destroyed before it, as Qt requires of a paint device.
struct Canvas {
    QImage image{1000, 1000, QImage::Format_ARGB32_Premultiplied};
    QPainter painter;
    Canvas() {
        image.fill(Qt::transparent);
        painter.begin(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(10, 10);
    }
    QColor at(double x, double y) const { return image.pixelColor(int(x * 10), int(y * 10)); }
    bool isEmpty() const {
        QImage blank(image.size(), image.format());
        blank.fill(Qt::transparent);
        return image == blank;
    }
};

const VexoEmblemTone light = VexoEmblemTone::flatLight(QColor(20, 60, 120), QColor(240, 90, 40));

} // namespace

TEST(VexoEmblemArtwork, EveryProductIsDrawnByTheOneGroupItBelongsTo) {
    const auto& apps = VexoAppIdentity::allCases();
    ASSERT_EQ(apps.size(), 82);
    for (int i = 0; i < apps.size(); ++i) {
        Canvas canvas;
        // Products 0 to 30 belong to the first group, 31 to 48 to the second and 49 to 81 to the
        // third.
        const int group = i < 31 ? 0 : i < 49 ? 1 : 2;
        const QTransform before = canvas.painter.transform();
        int index = 0;
        for (const auto draw :
             {VexoEmblemArtworkProductivity::draw, VexoEmblemArtworkMedia::draw, VexoEmblemArtworkSystemNet::draw}) {
            // The canvas must still be blank when the right group's turn comes, which exposes an
            // earlier group that painted although it returned false.
            if (index == group) {
                EXPECT_TRUE(canvas.isEmpty()) << "drawn by a foreign group";
            }
            EXPECT_EQ(draw(apps[i], canvas.painter, VexoEmblemTone::whiteGlass()), index == group);
            ++index;
        }
        EXPECT_FALSE(canvas.isEmpty()) << apps[i].rawValue().toStdString();
        EXPECT_EQ(canvas.painter.transform(), before);
        EXPECT_EQ(canvas.painter.compositionMode(), QPainter::CompositionMode_SourceOver);
        // Nothing may lie where the rendered square would cut it off.
        canvas.painter.end();
        // The rendered square is 60 / 0.88 = 68.2 units wide, so around the centre at 50 it ends
        // near 15.9 and 84.1. The probes at 15.8 and 84.2 lie just outside it.
        for (double along = 0; along < 100; along += 0.5)
            for (const double edge : {15.8, 84.2})
                EXPECT_EQ(canvas.at(along, edge).alpha() + canvas.at(edge, along).alpha(), 0)
                    << apps[i].rawValue().toStdString();
    }
}

TEST(VexoEmblemArtwork, ThisApplicationsEmblemInBothLooks) {
    const auto alphaOf = [](const QColor& color) { return color.alphaF(); };
    Canvas glass, flat;
    VexoEmblemRenderer::drawFlatEmblem(VexoAppIdentity::vexoVM, glass.painter, VexoEmblemTone::whiteGlass());
    VexoEmblemRenderer::drawFlatEmblem(VexoAppIdentity::vexoVM, flat.painter, light);
    // Both images are read at the same points: where glass has a hole at (50, 36), flat light has
    // a pale fill.
    EXPECT_NEAR(alphaOf(glass.at(50, 43)), 0.72, 0.01);
    EXPECT_EQ(flat.at(50, 43), light.accentColor);
    EXPECT_EQ(glass.at(50, 36).alpha(), 0);
    EXPECT_EQ(flat.at(50, 36), QColor(238, 241, 247));
    EXPECT_NEAR(alphaOf(glass.at(30, 40)), 0.98, 0.01);
    EXPECT_EQ(flat.at(30, 40), light.primaryColor);
    EXPECT_EQ(glass.at(50, 62).alpha(), 0);
    EXPECT_NEAR(alphaOf(flat.at(50, 62)), 0.46, 0.01);
    EXPECT_NEAR(alphaOf(glass.at(50, 70)), 0.46, 0.01);
    EXPECT_EQ(glass.at(21, 24).alpha() + flat.at(21, 24).alpha(), 0);
}

TEST(VexoEmblemTone, CutsHolesInGlassAndPaintsThemInFlatLight) {
    const auto& glass = VexoEmblemTone::whiteGlass();
    // The expected values fit a factor of 1.15 kept between 0.55 and 1: 0.2 is raised to 0.55, 0.6
    // gives 0.69, and 0.9 would give 1.035 and is held at 1.
    EXPECT_DOUBLE_EQ(*glass.cutout(0.2).cutout, 0.55);
    EXPECT_DOUBLE_EQ(*glass.cutout(0.6).cutout, 0.69);
    EXPECT_DOUBLE_EQ(*glass.cutout(0.9).cutout, 1);
    EXPECT_FALSE(light.cutout(0.6).cutout);
    EXPECT_NEAR(light.cutout(0.6).color.alphaF(), 0.6, 0.001);
    Canvas sheet;
    VexoFlatDraw(sheet.painter, glass).foldedSheet();
    // A cutout of 0.55 leaves 0.45 of the sheet's 0.98 opacity, about 0.44.
    EXPECT_NEAR(sheet.at(60, 35).alphaF(), 0.98 * 0.45, 0.01);
}

TEST(VexoEmblemRenderer, SizesAndTheMemoryOfPictures) {
    // Width is points times scale, with the scale kept from 1 to 3 and the result at least 16: 20
    // at scale 4 gives 60, and 5 at scale 1 gives 16. Fractions are rounded, 20.5 to 21 and 32.6
    // to 33.
    struct {
        double points, scale;
        int pixels;
    } const cases[] = {{5, 1, 16}, {20, 2, 40}, {20, 0.5, 20}, {20, 4, 60}, {10.25, 2, 21}, {16.3, 2, 33}};
    for (const auto& [points, scale, pixels] : cases)
        EXPECT_EQ(VexoEmblemRenderer::image(VexoAppIdentity::vexoClock, points, scale, false).picture.width(), pixels);

    const auto first = VexoEmblemRenderer::image(VexoAppIdentity::vexoVM, 40, 1, false);
    // 20 points at scale 2 need the same 40 pixels as 40 points at scale 1, so the remembered
    // picture is returned along with the point size of the first request.
    const auto again = VexoEmblemRenderer::image(VexoAppIdentity::vexoVM, 20, 2, false);
    EXPECT_EQ(again.pointSize, 40);
    EXPECT_EQ(again.picture.cacheKey(), first.picture.cacheKey());
    EXPECT_NE(VexoEmblemRenderer::image(VexoAppIdentity::vexoVM, 20, 2, true).picture.cacheKey(),
              first.picture.cacheKey());
}

TEST(VexoEmblemRenderer, PngShowsTheArtworkCentredAndUpright) {
    const auto image = QImage::fromData(VexoEmblemRenderer::pngData(VexoAppIdentity::vexoVM, 512), "PNG");
    ASSERT_EQ(image.size(), QSize(512, 512));
    const auto alpha = [&](double x, double y) {
        // 60 artwork units fill 88% of the picture, so one unit is about 7.5 pixels here.
        const double unit = 512 * 0.88 / 60;
        return image.pixelColor(int(256 + (x - 50) * unit), int(256 + (y - 50) * unit)).alpha();
    };
    EXPECT_GT(alpha(30, 30), 240); // the body is above its plate
    EXPECT_EQ(alpha(30, 78), 0);
    EXPECT_TRUE(VexoEmblemRenderer::pngData(VexoAppIdentity::vexoVM, 0).isEmpty());
}
