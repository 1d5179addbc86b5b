/*
 * Draws named one-colour pictures from SVG resources. drawSymbol fits a square to the device's
 * pixels and gets its pixmap from symbolPixmap, which renders only what QPixmapCache doesn't hold.
 * The shape is drawn first and coloured afterwards, so the colours in a drawing don't matter.
 */
#include "Platform/UI/Symbols/SymbolPicture.h"
#include <QFile>
#include <QPixmapCache>
#include <QSvgRenderer>
#include <cmath>

// Stands outside the namespace because Q_INIT_RESOURCE declares a function, which must be global.
static void loadSymbols() {
    static const bool once = [] {
        Q_INIT_RESOURCE(Symbols);
        return true;
    }();
    Q_UNUSED(once);
}

namespace UI {

static QString symbolPath(const QString& name) { return QStringLiteral(":/symbols/") + name; }

bool hasSymbol(const QString& name) {
    loadSymbols();
    // An empty name would give the path of the folder itself, which exists too.
    return !name.isEmpty() && QFile::exists(symbolPath(name));
}

static void drawUnknown(QPainter& painter, double side) {
    painter.setPen(QPen(Qt::black, side / 12, Qt::DashLine));
    painter.drawRoundedRect(QRectF(side / 8, side / 8, side * .75, side * .75), side / 8, side / 8);
}

QPixmap symbolPixmap(const QString& name, double side, const QColor& color, double devicePixelRatio) {
    const int pixels = std::max(1, int(std::lround(side * devicePixelRatio)));
    // Keyed by device pixels: side 16 at ratio 2 and side 32 at ratio 1 share an entry, so the
    // ratio is set only after the lookup.
    const QString key = QStringLiteral("symbol/%1/%2/%3").arg(name).arg(pixels).arg(color.name(QColor::HexArgb));
    QPixmap pixmap;
    if (!QPixmapCache::find(key, &pixmap)) {
        pixmap = QPixmap(pixels, pixels);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.setRenderHint(QPainter::Antialiasing);
        if (hasSymbol(name)) {
            QSvgRenderer drawing(symbolPath(name));
            // These stand in the middle of much room and would look lost beside the others.
            static const QStringList small{"play.fill", "pause.fill", "stop.fill"};
            if (small.contains(name)) drawing.setViewBox(QRectF(2.25, 2.25, 11.5, 11.5));
            drawing.render(&painter, QRectF(0, 0, pixels, pixels));
        } else
            drawUnknown(painter, pixels);
        // SourceIn keeps the alpha of what is drawn and takes the colour from the fill.
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(pixmap.rect(), color);
        painter.end();
        QPixmapCache::insert(key, pixmap);
    }
    pixmap.setDevicePixelRatio(devicePixelRatio);
    return pixmap;
}

void drawSymbol(QPainter& painter, const QRectF& place, const QString& name, const QColor& color) {
    const double ratio = painter.device()->devicePixelRatioF();
    // Whole device pixels, or the picture would blur.
    const double side = std::round(std::min(place.width(), place.height()) * ratio) / ratio;
    const QPointF corner = place.center() - QPointF(side, side) / 2;
    painter.drawPixmap(QPointF(std::round(corner.x() * ratio) / ratio, std::round(corner.y() * ratio) / ratio),
                       symbolPixmap(name, side, color, ratio));
}

} // namespace UI
