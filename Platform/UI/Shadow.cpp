/*
 * Paints a blurred, coloured and shifted silhouette of its children, then the children over it.
 * paint() renders them into an image, blurs its alpha and tints the result, which stays in
 * m_image. update() and painted() drop that image; paint() makes it again when it is missing or
 * when size or pixel ratio differ.
 */
#include "Platform/UI/Wrap.h"
#include <cmath>

namespace UI {

// Three passes of averaging come close to a Gaussian blur, at a cost that the radius doesn't change.
static void blur(QImage& alpha, int radius) {
    if (radius < 1) return;
    const auto pass = [radius](uchar* first, int count, qsizetype step, std::vector<uchar>& line) {
        // Works from a copy, because pixels already overwritten must still be subtracted from the
        // sum.
        for (int i = 0; i < count; ++i) line[size_t(i)] = first[i * step];
        const auto at = [&](int i) { return i < 0 || i >= count ? 0 : int(line[size_t(i)]); };
        int sum = 0;
        // The sum covers 2 * radius + 1 pixels and slides along by adding one and dropping one.
        // Pixels outside count as 0: with radius 1, the row 0 90 0 becomes 30 30 30.
        for (int i = -radius; i <= radius; ++i) sum += at(i);
        for (int i = 0; i < count; ++i) {
            first[i * step] = uchar(sum / (2 * radius + 1));
            sum += at(i + radius + 1) - at(i - radius);
        }
    };
    std::vector<uchar> line(size_t(std::max(alpha.width(), alpha.height())));
    for (int round = 0; round < 3; ++round) {
        for (int y = 0; y < alpha.height(); ++y) pass(alpha.scanLine(y), alpha.width(), 1, line);
        for (int x = 0; x < alpha.width(); ++x) pass(alpha.bits() + x, alpha.height(), alpha.bytesPerLine(), line);
    }
}

struct ShadowNode : Wraps<class ShadowElement> {
    Shadow shadow;
};
class ShadowElement : public WrapperOf<ShadowNode> {
    void update(const ShadowNode* before) override {
        WrapperOf::update(before);
        m_image = {};
    }
    // Something inside has changed, so its shadow has.
    QRectF painted(const QRectF& inside) override {
        m_image = {};
        const auto& s = node().shadow;
        const double far = s.radius * 2;
        return inside.united(inside.translated(s.x, s.y).adjusted(-far, -far, far, far));
    }
    void paint(QPainter& painter) override {
        const auto& s = node().shadow;
        // Room for the blur to run out: a radius of 8 at ratio 1 gives three passes of 4, which
        // reach 12 pixels, within the 16 added here.
        const double far = std::ceil(s.radius * 2), ratio = painter.device()->devicePixelRatioF();
        const QRectF area = frame().adjusted(-far, -far, far, far);
        if (m_image.isNull() || m_size != area.size() || m_ratio != ratio) {
            m_size = area.size();
            m_ratio = ratio;
            QImage picture((area.size() * ratio).toSize(), QImage::Format_ARGB32_Premultiplied);
            picture.setDevicePixelRatio(ratio);
            picture.fill(Qt::transparent);
            {
                QPainter inside(&picture);
                inside.setRenderHints(painter.renderHints());
                inside.translate(-area.topLeft());
                paintChildren(inside, area);
            }
            QImage alpha = picture.convertToFormat(QImage::Format_Alpha8);
            blur(alpha, int(std::lround(s.radius * ratio / 2)));
            m_image = QImage(alpha.size(), QImage::Format_ARGB32_Premultiplied);
            m_image.fill(s.color);
            QPainter tint(&m_image);
            // Keeps the colour only as far as the blurred alpha covers it.
            tint.setCompositionMode(QPainter::CompositionMode_DestinationIn);
            // Both images count in device pixels here, so they match one to one; m_image gets its
            // ratio afterwards.
            alpha.setDevicePixelRatio(1);
            tint.drawImage(0, 0, alpha);
            tint.end();
            m_image.setDevicePixelRatio(ratio);
        }
        painter.drawImage(area.topLeft() + QPointF(s.x, s.y), m_image);
        paintChildren(painter);
    }
    QImage m_image;
    Size m_size;
    double m_ratio = 1;
};
View View::shadow(const Shadow& shadow) const {
    return wrap<ShadowNode>(*this, [&](ShadowNode& n) { n.shadow = shadow; });
}

} // namespace UI
