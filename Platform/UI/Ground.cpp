#include "Platform/UI/Element.h"
#include "Platform/UI/Strips.h"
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

    void update(const GroundNode* before) override {
        auto fills = node().fills.isEmpty() ? QList<Fill>{environment().ground} : node().fills;
        if (std::exchange(m_fills, fills) == fills) return;
        m_picture = {};
        repaint();
    }
    Size fit(Proposal offer) override { return {offer.width.value_or(0), offer.height.value_or(0)}; }

    void paint(QPainter& painter) override {
        const QRect whole = frame().toAlignedRect(), room = frame().intersected(visible()).toAlignedRect();
        if (room.isEmpty()) return;
        const double ratio = painter.device()->devicePixelRatioF();
        const QSize size(int(std::ceil(whole.width() * ratio)), int(std::ceil(whole.height() * ratio)));
        if (m_picture.size() != size) m_picture = dithered(gradients(size, ratio), size);
        const QRectF part(QPointF(room.topLeft() - whole.topLeft()) * ratio, QSizeF(room.size()) * ratio);
        paintInStrips(painter, room, visible(), [&] { painter.drawImage(room, m_picture, part); });
    }

    QImage gradients(QSize pixels, double ratio) const {
        QImage fine((pixels + QSize(Coarse - 1, Coarse - 1)) / Coarse, QImage::Format_RGBA64_Premultiplied);
        fine.fill(Qt::black);
        QPainter painter(&fine);
        painter.scale(ratio / Coarse, ratio / Coarse);
        const QRectF area({0, 0}, QSizeF(pixels) / ratio);
        for (const auto& fill : m_fills) painter.fillRect(area.adjusted(0, 0, Coarse, Coarse), fill.brush(area));
        return fine;
    }

    static QImage dithered(const QImage& fine, QSize size) {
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
            const quint16* row = &noise[size_t(y & (Side - 1)) * Side];
            for (int x = 0; x < size.width(); ++from) {
                const auto level = [](uint value) { return value - (value >> 8); }; // 256 to a shade
                const uint redAndBlue = level(from->red()) << 16 | level(from->blue()), green = level(from->green());
                for (const int end = std::min(x + Coarse, size.width()); x < end; ++x) {
                    const uint more = row[x & (Side - 1)];
                    to[x] = 0xff000000 | ((redAndBlue + more * 0x10001) >> 8 & 0xff00ff) | ((green + more) & 0xff00);
                }
            }
        }
        return picture;
    }
    QList<Fill> m_fills;
    QImage m_picture; // kept, for it lies below everything else that is repainted
};

View Ground(const QList<Fill>& fills) {
    return make<GroundNode>([&](GroundNode& n) { n.fills = fills; });
}

} // namespace UI
