/*
 * Paints the icon in layers, each over the last: the tile's ground, a shine from the top left
 * corner, a fine border if there is room, and the emblem. All measures derive from the side or the
 * tile's width, so the picture keeps its proportions at larger sizes.
 */
#include "VexoKit/Look/ApplicationIcon.h"
#include "VexoKit/Emblems/VexoEmblemRenderer.h"
#include "VexoKit/Emblems/VexoFlatDraw.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include <cmath>

QImage applicationIcon(VexoAppIdentity app, VexoProductPalette palette, int side) {
    QImage icon(side, side, QImage::Format_ARGB32_Premultiplied);
    // A new QImage holds undefined pixels, and the margin and corners are never painted over.
    icon.fill(Qt::transparent);
    QPainter painter(&icon);
    painter.setRenderHint(QPainter::Antialiasing);

    // Small icons use every pixel; larger ones leave the margin that desktops expect.
    const double margin = side < 32 ? 0 : std::round(side / 16.0);
    // A side of 64 gives a margin of 4 and a tile of 56; a side of 16 has no margin.
    const QRectF tile = QRectF(icon.rect()).adjusted(margin, margin, -margin, -margin);
    const QPainterPath outline = VexoFlatDraw::rounded(tile, tile.width() * 0.235);
    const auto stops = groundStops(palette);
    QLinearGradient ground(tile.topLeft(), tile.bottomRight());
    ground.setStops({{0, stops.topLeft.lighter(165)}, {0.5, stops.topLeft}, {1, stops.middle}});
    painter.fillPath(outline, ground);
    QRadialGradient shine(tile.topLeft(), tile.width());
    shine.setStops({{0, colorFromHex(0xFFFFFF, 0.28)}, {1, colorFromHex(0xFFFFFF, 0)}});
    painter.fillPath(outline, shine);
    if (side >= 48) {
        const double hairline = side / 128.0;
        painter.setPen(QPen(VexoGlassTokens::borderStrong, hairline));
        // A pen draws half its width to either side of the path, so the path moves in by half a
        // hairline to keep the border within the tile.
        painter.drawPath(VexoFlatDraw::rounded(tile.adjusted(hairline / 2, hairline / 2, -hairline / 2, -hairline / 2),
                                               tile.width() * 0.235));
    }

    const int emblem = int(std::lround(tile.width() * 0.74));
    const auto white = VexoEmblemRenderer::image(app, emblem, 1, false).picture;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // Dividing whole numbers keeps the emblem's corner on a whole pixel: with a side of 64 the
    // emblem is 41 wide and starts at 23 / 2 = 11.
    painter.drawImage(QRectF((side - emblem) / 2, (side - emblem) / 2, emblem, emblem), white);
    return icon;
}
