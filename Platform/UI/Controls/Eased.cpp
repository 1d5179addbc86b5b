/*
 * Moves a number towards its target and rebuilds the child view from each value on the way.
 * `update` decides whether to jump, start or carry on, and the animation's signal then stores each
 * step in m_now, which `compose` passes to `look`.
 */
#include "Platform/UI/Controls/Eased.h"
#include "Platform/UI/Controls/Composed.h"
#include <QVariantAnimation>

namespace UI {

struct EasedNode : NodeOf<class EasedElement> {
    double target = 0;
    int milliseconds = 0;
    std::function<View(double)> look;
};

class EasedElement : public ComposedOf<EasedNode> {
public:
    void update(const EasedNode* before) override {
        // The first update has nothing to move from, so it starts at its target. If the target is
        // unchanged, neither branch runs and a running animation goes on.
        if (!before || node().milliseconds <= 0) {
            m_animation.stop();
            m_now = node().target;
        } else if (before->target != node().target) {
            m_animation.stop();
            // Starts from what is shown now: turned back at 60 on the way from 0 to 90, it runs
            // from 60 to 0 without a jump.
            m_animation.setStartValue(m_now);
            m_animation.setEndValue(node().target);
            m_animation.setDuration(node().milliseconds);
            m_animation.start();
        }
        ComposedOf::update(before);
    }
    // Without this, a running animation would go on rebuilding an element that has left.
    void left() override { m_animation.stop(); }

    EasedElement() {
        m_animation.setEasingCurve(QEasingCurve::OutCubic);
        QObject::connect(&m_animation, &QVariantAnimation::valueChanged, &m_animation, [this](const QVariant& value) {
            // Setting the ends can announce a value before the start; `update` composes by itself
            // afterwards, so that one is skipped, as is a value already shown.
            if (m_animation.state() != QAbstractAnimation::Running || m_now == value.toDouble()) return;
            m_now = value.toDouble();
            rebuild([this] { setChild(compose().node()); });
        });
    }

private:
    View compose() override { return node().look(m_now); }
    QVariantAnimation m_animation;
    double m_now = 0;
};

View Eased(double target, int milliseconds, std::function<View(double)> look) {
    return make<EasedNode>([&](EasedNode& n) {
        n.target = target;
        n.milliseconds = milliseconds;
        n.look = std::move(look);
    });
}

} // namespace UI
