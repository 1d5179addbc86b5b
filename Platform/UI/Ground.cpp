#include "Platform/UI/Element.h"
#include "Platform/UI/View.h"
#include <array>
#include <cmath>

namespace UI {

// Dark gradients over a whole window change by less than one shade in many pixels, which eyes see as bands. So they are
// computed finely, and each pixel takes the darker or the lighter shade as a fixed noise decides.
struct GroundNode : NodeOf<class GroundElement> {
    QList<Fill> fills;
};

class GroundElement : public ElementOf<GroundNode> {
    static constexpr int Coarse = 4; // pixels in which the fine colour hardly changes
    static constexpr int Step = 16;  // pictures start at multiples of this, so that parts painted alone fit the rest

    void update(const GroundNode* before) override {
        auto fills = node().fills.isEmpty() ? QList<Fill>{environment().ground} : node().fills;
        if (std::exchange(m_fills, fills) != fills) repaint();
    }
    Size fit(Proposal offer) override { return {offer.width.value_or(0), offer.height.value_or(0)}; }

    void paint(QPainter& painter) override {
        const QRect room = frame().intersected(visible()).toAlignedRect();
        if (room.isEmpty()) return;
        const QPoint start(room.left() & -Step, room.top() & -Step);
        const double ratio = painter.device()->devicePixelRatioF();
        const QSize size(int(std::ceil((room.right() + 1 - start.x()) * ratio)),
                         int(std::ceil((room.bottom() + 1 - start.y()) * ratio)));
        QImage fine((size + QSize(Coarse - 1, Coarse - 1)) / Coarse, QImage::Format_RGBA64_Premultiplied);
        fine.fill(Qt::black);
        QPainter gradients(&fine);
        gradients.scale(ratio / Coarse, ratio / Coarse);
        gradients.translate(-start);
        for (const auto& fill : m_fills)
            gradients.fillRect(QRectF(start, QSizeF(size) / ratio).adjusted(0, 0, Coarse, Coarse), fill.brush(frame()));
        gradients.end();

        const QImage picture = dithered(fine, size, (QPointF(start) * ratio).toPoint());
        painter.drawImage(room, picture, QRectF(QPointF(room.topLeft() - start) * ratio, QSizeF(room.size()) * ratio));
    }

    static QImage dithered(const QImage& fine, QSize size, QPoint start) {
        constexpr int Side = 64;
        static const auto noise = [] {
            std::array<quint16, Side * Side> noise;
            const auto fraction = [](double value) { return value - std::floor(value); };
            for (int y = 0; y < Side; ++y)
                for (int x = 0; x < Side; ++x) // spreads evenly, without a pattern that one could see
                    noise[y * Side + x] =
                        quint16(256 * fraction(52.9829189 * fraction(0.06711056 * x + 0.00583715 * y)));
            return noise;
        }();
        QImage picture(size, QImage::Format_RGB32);
        for (int y = 0; y < size.height(); ++y) {
            const auto* from = reinterpret_cast<const QRgba64*>(fine.constScanLine(y / Coarse));
            auto* to = reinterpret_cast<QRgb*>(picture.scanLine(y));
            const quint16* row = &noise[size_t((y + start.y()) & (Side - 1)) * Side];
            for (int x = 0; x < size.width(); ++from) {
                const auto level = [](uint value) { return value - (value >> 8); }; // 256 to a shade
                const uint redAndBlue = level(from->red()) << 16 | level(from->blue()), green = level(from->green());
                for (const int end = std::min(x + Coarse, size.width()); x < end; ++x) {
                    const uint more = row[(x + start.x()) & (Side - 1)];
                    to[x] = 0xff000000 | ((redAndBlue + more * 0x10001) >> 8 & 0xff00ff) | ((green + more) & 0xff00);
                }
            }
        }
        return picture;
    }
    QList<Fill> m_fills;
};

View Ground(const QList<Fill>& fills) {
    return make<GroundNode>([&](GroundNode& n) { n.fills = fills; });
}

} // namespace UI
