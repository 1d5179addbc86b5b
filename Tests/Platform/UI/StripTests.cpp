/*
 * Paints the same translucent card once directly and once through paintInStrips, and asks for
 * pictures that are equal pixel by pixel. The painters are also moved, scaled, turned and clipped,
 * at several pixel ratios, since these decide where the borders between strips fall.
 */
#include "Platform/UI/Shape.h"
#include "Platform/UI/Strips.h"
#include <gtest/gtest.h>

namespace {

// A row that two strips paint, or none, would show as a line across a translucent card.
TEST(Strips, LeaveNoSeamsOnAnyScreen) {
    const QRectF area(10.5, 10.25, 80, 150.5);
    const QPainterPath card = UI::Rounded(12).path(area);
    const std::pair<const char*, std::function<void(QPainter&)>> settings[] = {
        {"plain", [](QPainter&) {}},
        {"scrolled", [](QPainter& painter) { painter.translate(0, -7.3); }},
        {"pressed", [](QPainter& painter) { painter.scale(0.98, 0.98); }},
        {"turned", [](QPainter& painter) { painter.rotate(10); }},
        {"clipped", [](QPainter& painter) {
             painter.setClipPath(UI::Circle().path({0, 20, 100, 120}));
         }}};
    for (const double ratio : {1.0, 1.25, 1.5, 2.0})
        for (const auto& [name, prepare] : settings) {
            const auto picture = [&, &prepare = prepare](bool inStrips) {
                QImage image(QSize(100, 180) * ratio, QImage::Format_RGB32);
                image.setDevicePixelRatio(ratio);
                image.fill(Qt::black);
                QPainter painter(&image);
                painter.setRenderHint(QPainter::Antialiasing);
                prepare(painter);
                // Half covering white makes a seam visible: on black one coat gives about 128, two
                // give about 191, and none leaves 0.
                const auto paint = [&] { painter.fillPath(card, QColor(255, 255, 255, 128)); };
                inStrips ? UI::paintInStrips(painter, area, area, paint) : paint();
                // The painter has to let go of the image before it is handed out.
                painter.end();
                return image;
            };
            EXPECT_TRUE(picture(true) == picture(false)) << name << " at " << ratio;
        }
}

} // namespace
