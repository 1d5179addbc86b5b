/*
 * Paints two signs of work under way: a bar filled up to a fraction, and a ring of spokes with a
 * fading tail. The bar keeps its value in a QProgressBar and paints from there. The spinner sets
 * no widget; its timer runs from the first update() until left() and moves the brightest spoke on.
 */
#include "Platform/UI/Controls/Progress.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/Element.h"
#include <QProgressBar>
#include <QTimer>
#include <cmath>

namespace UI {

struct ProgressNode : NodeOf<class ProgressElement> {
    double fraction = 0;
};

class ProgressElement : public ElementOf<ProgressNode> {
public:
    void update(const ProgressNode* before) override {
        if (!before) {
            setWidget(m_bar = new QProgressBar);
            m_bar->setUpdatesEnabled(false); // or a new value paints the window at once, while its tree is half rebuilt
        }
        m_bar->setRange(0, 1000);
        // Kept in thousandths: 0.3337 becomes 334 and is painted as 0.334. Fractions below 0 or
        // above 1 end at the nearer limit.
        m_bar->setValue(int(std::lround(1000 * std::clamp(node().fraction, 0.0, 1.0))));
        repaint();
    }
    Size fit(Proposal offer) override { return {offer.width.value_or(160), thickness()}; }
    void paint(QPainter& painter) override {
        const double radius = frame().height() / 2, fraction = m_bar->value() / 1000.0;
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(Qt::white, 0.16));
        painter.drawRoundedRect(frame(), radius, radius);
        if (fraction <= 0) return;
        QRectF done = frame();
        // At least as wide as high, so that both round ends fit: 1% of a bar of 160 by 6 would be
        // 1.6 wide and becomes 6.
        done.setWidth(std::max(frame().height(), frame().width() * fraction));
        if (environment().mirrored) done.moveRight(frame().right());
        painter.setBrush(environment().tint);
        painter.drawRoundedRect(done, radius, radius);
    }

private:
    double thickness() const { return forSize(environment().value<ControlSize>(), 6.0, 5.0, 4.0); }
    QProgressBar* m_bar = nullptr;
};

View ProgressBar(double fraction) {
    return make<ProgressNode>([&](ProgressNode& n) { n.fraction = fraction; });
}

struct SpinnerNode : NodeOf<class SpinnerElement> {};

class SpinnerElement : public ElementOf<SpinnerNode> {
public:
    SpinnerElement() {
        m_timer.setInterval(80);
        QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] {
            m_turn = (m_turn + 1) % spokes;
            // The turn goes on while hidden; only the painting is saved.
            if (isShown()) repaint();
        });
    }
    void update(const SpinnerNode* before) override {
        if (!before) m_timer.start();
    }
    void left() override { m_timer.stop(); }
    Size fit(Proposal) override {
        const double side = forSize(environment().value<ControlSize>(), 20.0, 16.0, 12.0);
        return {side, side};
    }
    void paint(QPainter& painter) override {
        const double radius = frame().width() / 2;
        painter.save();
        painter.translate(frame().center());
        for (int i = 0; i < spokes; ++i) {
            // With m_turn at 2, spoke 2 has age 0, spoke 1 has 0.1 and spoke 3 has 0.9, which
            // leaves it an opacity of 0.262. Adding spokes keeps the remainder from being
            // negative.
            const double age = double((m_turn - i + spokes) % spokes) / spokes;
            painter.setPen(QPen(environment().foreground.opacity(1 - age * 0.82).color(), radius / 5, Qt::SolidLine,
                                Qt::RoundCap));
            const double angle = i * 2 * M_PI / spokes;
            // Spoke 0 points up, since y grows downwards, and the others follow clockwise.
            const QPointF way(std::sin(angle), -std::cos(angle));
            painter.drawLine(way * radius * 0.5, way * radius * 0.88);
        }
        painter.restore();
    }

private:
    static constexpr int spokes = 10;
    QTimer m_timer;
    int m_turn = 0;
};

View Spinner() {
    return make<SpinnerNode>([](SpinnerNode&) {});
}

} // namespace UI
