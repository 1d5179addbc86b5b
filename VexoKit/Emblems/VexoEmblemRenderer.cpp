/*
 * Renders app emblems as square bitmaps in white glass on a transparent ground. image() and
 * pngData() both go through bitmap(), which lays the grid on the painter before the artwork groups
 * are tried in turn until one reports that it has drawn. image() keeps its results in a static
 * cache behind one mutex, while pngData() draws afresh on each call.
 */
#include "VexoKit/Emblems/VexoEmblemRenderer.h"
#include "VexoKit/Emblems/VexoEmblemArtwork.h"
#include <QBuffer>
#include <QCache>
#include <QMutex>
#include <QPainter>
#include <cmath>

namespace VexoEmblemRenderer {

constexpr int largestSide = 8192;

void placeGrid(QPainter& painter, double side) {
    // Points pass through these calls from the last to the first: the grid's middle moves to the
    // origin, is scaled, then lands in the middle of the square. The 60 units of artwork fill 88
    // percent of the side, so at side 100 unit 20 falls on 6 and unit 80 on 94.
    painter.translate(side / 2, side / 2);
    painter.scale(side * 0.88 / 60, side * 0.88 / 60);
    painter.translate(-50, -50);
}

bool drawFlatEmblem(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone) {
    return VexoEmblemArtworkProductivity::draw(app, painter, tone) ||
           VexoEmblemArtworkMedia::draw(app, painter, tone) || VexoEmblemArtworkSystemNet::draw(app, painter, tone);
}

static QImage bitmap(VexoAppIdentity app, int side) {
    if (side < 1 || side > largestSide) return {};
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    placeGrid(painter, side);
    drawFlatEmblem(app, painter, VexoEmblemTone::whiteGlass());
    return image;
}

VexoEmblemImage image(VexoAppIdentity app, double pointSize, double scale, bool asTemplate) {
    static QMutex mutex;
    static QCache<QString, VexoEmblemImage> cache(256);
    const double points = std::min(std::max(pointSize, 10.0), double(largestSide));
    // 18 points at scale 2 give 36 pixels; 10 points at scale 1 are raised to 16.
    const int side = std::min(std::max(int(std::round(points * std::clamp(scale, 1.0, 3.0))), 16), largestSide);
    const QString key = QStringLiteral("%1_%2_%3").arg(app.rawValue()).arg(side).arg(asTemplate ? u"tpl" : u"glass");
    // Held while drawing too, so that two threads do not draw the same picture twice.
    QMutexLocker lock(&mutex);
    if (const auto* known = cache.object(key)) return *known;
    const VexoEmblemImage made{bitmap(app, side), points, asTemplate};
    cache.insert(key, new VexoEmblemImage(made));
    return made;
}

QByteArray pngData(VexoAppIdentity app, int pixelSize) {
    QByteArray data;
    QBuffer buffer(&data);
    buffer.open(QIODevice::WriteOnly);
    const QImage image = bitmap(app, pixelSize);
    if (image.isNull() || !image.save(&buffer, "PNG")) return {};
    return data;
}

} // namespace VexoEmblemRenderer
