/*
 * Two controls for a whole number within a span, a stepper and a slider, built on one hidden
 * QSlider. Keys, mouse and screen reader don't set the number themselves: RangeInput reports them
 * as a relative step or as a fraction of the span. RangeElement turns that into a value inside the
 * span and hands it to the owner's set callback. The owner's new node then comes back through
 * update() and showValue(), which moves the QSlider and paints again.
 */
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/Bare.h"
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Element.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Shape.h"
#include <QAccessibleWidget>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QSlider>
#include <QTimer>
#include <cmath>

namespace UI {

struct RangeNode {
    QString name;
    // In the units of the span, not in steps; it may lie between two steps or outside the span.
    qint64 value = 0;
    std::function<void(qint64)> set;
    Span span;
};

// The Qt control behind both: its keys and its screen reader's view. Positions count steps of the span. What a person
// asks of it goes to `asked`; nothing else changes a value.
class RangeInput : public Bare<QSlider>, public SelfDescribing {
public:
    std::function<void(int steps)> stepped;      // relative
    std::function<void(double fraction)> jumped; // of the span

    RangeInput() : Bare(Qt::Horizontal) {
        setFocusPolicy(Qt::TabFocus);
        setTracking(true);
        // Only a screen reader moves it by itself.
        connect(this, &QSlider::valueChanged, [this](int position) { jump(double(position) / maximum()); });
    }
    void show(const RangeNode& node, bool enabled, bool mirrored) {
        const auto steps = [&node](qint64 value) {
            // For a span from 10 to 50 in steps of 5 the positions are 0 to 8. The value 23 is
            // shown at position 3, so the exact number is kept apart in shown.
            return int(std::lround(double(value - node.span.from) / double(node.span.step)));
        };
        // setRange and setValue can both emit valueChanged, which would come back as a jump and
        // change the owner's value.
        const QSignalBlocker shownNotAsked(this);
        shown = node.value;
        span = node.span;
        setLayoutDirection(mirrored ? Qt::RightToLeft : Qt::LeftToRight);
        // A reversed span gives the empty range 0 to 0, and setEnabled below switches the control
        // off.
        setRange(0, std::max(0, steps(node.span.to)));
        setValue(steps(node.value));
        callIt(this, node.name);
        setEnabled(enabled && node.span.to > node.span.from);
    }
    QAccessibleInterface* makeAccessible() override;
    qint64 shown = 0;
    Span span;
    // Turns a value into a fraction of the span: 30 between 10 and 50 is 0.5. The check keeps an
    // empty span from being a divisor.
    void jumpTo(double value) {
        if (span.to > span.from) jump((value - double(span.from)) / double(span.to - span.from));
    }

protected:
    // QSlider's own handler is never called, so a key doesn't move the position directly. Left and
    // right change places in a mirrored layout, up and down don't. Other keys are ignored, which
    // lets the parent have them.
    void keyPressEvent(QKeyEvent* event) override {
        const bool back = isRightToLeft();
        // A tenth of all steps, but at least one: 25 of 250, 1 of 8.
        const int page = std::max(1, maximum() / 10);
        switch (event->key()) {
        case Qt::Key_Up: return step(1);
        case Qt::Key_Down: return step(-1);
        case Qt::Key_Right: return step(back ? -1 : 1);
        case Qt::Key_Left: return step(back ? 1 : -1);
        case Qt::Key_PageUp: return step(page);
        case Qt::Key_PageDown: return step(-page);
        case Qt::Key_Home: return jump(0);
        case Qt::Key_End: return jump(1);
        default: event->ignore();
        }
    }
    void step(int steps) {
        // Runs a copy, since left() may clear the member while the owner's code is running.
        if (const auto run = stepped) run(steps);
    }
    void jump(double fraction) {
        if (const auto run = jumped) run(fraction);
    }
};

// Screen readers say the value, where Qt's slider tells the steps.
class AccessibleRange : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    explicit AccessibleRange(RangeInput* input) : QAccessibleWidget(input, QAccessible::Slider), m_input(*input) {}
    void* interface_cast(QAccessible::InterfaceType type) override {
        // Without this a screen reader wouldn't find the value methods. The cast is needed because
        // the second base lies at another address than the object itself.
        if (type == QAccessible::ValueInterface) return static_cast<QAccessibleValueInterface*>(this);
        return QAccessibleWidget::interface_cast(type);
    }
    QVariant currentValue() const override { return m_input.shown; }
    // Takes the same way as a jump by mouse or key, so the value is rounded to a step and given to
    // the owner.
    void setCurrentValue(const QVariant& value) override { m_input.jumpTo(value.toDouble()); }
    QVariant minimumValue() const override { return m_input.span.from; }
    QVariant maximumValue() const override { return m_input.span.to; }
    QVariant minimumStepSize() const override { return m_input.span.step; }

private:
    RangeInput& m_input;
};
QAccessibleInterface* RangeInput::makeAccessible() { return new AccessibleRange(this); }

template<class N> class RangeElement : public ElementOf<N> {
public:
    // The callbacks made in install() hold this element, so they are emptied before it goes.
    void left() override {
        m_input->looksDifferent = {};
        m_input->stepped = {};
        m_input->jumped = {};
    }

protected:
    // From the value that holds, which may lie beside the span's steps; never further away from the span.
    void stepBy(int steps) {
        const auto& [name, value, set, span] = static_cast<const RangeNode&>(this->node());
        // For a span of 10 to 50 in steps of 5, one step up from 48 ends at 50. From 60 a step up
        // does nothing and a step down gives 50; from 3 a step up gives 10.
        const qint64 next = value + steps * span.step;
        if (steps > 0 && value < span.to) write(std::clamp(next, span.from, span.to));
        if (steps < 0 && value > span.from) write(std::clamp(next, span.from, span.to));
    }
    void jumpTo(double fraction) {
        const Span& span = this->node().span;
        const double steps = std::clamp(fraction, 0.0, 1.0) * double(span.to - span.from) / double(span.step);
        // Rounded to whole steps from the start, with the end of the span as the limit. From 0 to
        // 10 in steps of 4, fraction 0.5 gives 4, and fraction 1 gives three steps, 12, cut to 10.
        write(std::min(span.from + std::llround(steps) * span.step, span.to));
    }
    void write(qint64 value) {
        // Copied first, as the call may replace the node. A value that is already there isn't
        // reported, so dragging within one step stays silent.
        const auto set = this->node().set;
        if (value != this->node().value) set(value);
    }
    // Belongs in the first update, before showValue(), which uses m_input.
    template<class Input> Input* install() {
        auto* input = new Input;
        m_input = input;
        this->setWidget(input);
        input->looksDifferent = [this] { this->repaint(this->frame().adjusted(-4, -4, 4, 4)); };
        input->stepped = [this](int steps) { stepBy(steps); };
        input->jumped = [this](double fraction) { jumpTo(fraction); };
        return input;
    }
    void showValue() {
        m_input->show(this->node(), this->environment().enabled, this->environment().mirrored);
        this->repaint(this->frame().adjusted(-4, -4, 4, 4));
    }
    ControlSize size() const { return this->environment().template value<ControlSize>(); }
    RangeInput* m_input = nullptr;
};

// ------------------------------------------------------------------------------------------------ stepper
struct StepperNode : NodeOf<class StepperElement>, RangeNode {};

class StepperInput : public RangeInput {
public:
    int held = 0; // +1 or -1 while a button is held

    StepperInput() {
        QObject::connect(&m_repeat, &QTimer::timeout, this, [this] {
            // A question in front takes the release away.
            if (!isEnabled() || !isActiveWindow() || !(QGuiApplication::mouseButtons() & Qt::LeftButton))
                return release();
            // The first repeat comes 400 ms after the press, the next ones every 70 ms.
            m_repeat.setInterval(70);
            step(held);
        });
    }

protected:
    void mousePressEvent(QMouseEvent* event) override {
        if (event->button() != Qt::LeftButton) return event->ignore();
        held = event->position().y() < height() / 2.0 ? 1 : -1;
        // Also sets the interval back to 400 after an earlier hold left it at 70.
        m_repeat.start(400);
        tell();
        // Comes last because it runs the owner's code: held and the timer are set by then, so that
        // a release during it can end them.
        step(held);
    }
    // Keeps QSlider from treating the held button as a drag.
    void mouseMoveEvent(QMouseEvent*) override {}
    void mouseReleaseEvent(QMouseEvent*) override { release(); }
    void hideEvent(QHideEvent*) override { release(); }

private:
    void release() {
        held = 0;
        m_repeat.stop();
        tell();
    }
    QTimer m_repeat;
};

class StepperElement : public RangeElement<StepperNode> {
public:
    void update(const StepperNode* before) override {
        if (!before) m_buttons = install<StepperInput>();
        showValue();
    }
    Size fit(Proposal) override { return forSize(size(), Size(17, 24), Size(15, 20), Size(13, 17)); }
    void paint(QPainter& painter) override {
        painter.save();
        if (!environment().enabled) painter.setOpacity(painter.opacity() * 0.4);
        const double radius = frame().width() / 3;
        const QPainterPath outline = Rounded(radius).path(frame().adjusted(.5, .5, -.5, -.5));
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(Qt::white, 0.12));
        painter.drawPath(outline);
        // 1 is the upper half and -1 the lower, the same signs as in held.
        for (const int side : {1, -1}) {
            const QRectF half(frame().left(), side > 0 ? frame().top() : frame().center().y(), frame().width(),
                              frame().height() / 2);
            if (m_buttons->held == side) {
                painter.save();
                // Keeps the highlight of a held half within the round corners.
                painter.setClipPath(outline);
                painter.fillRect(half, faded(Qt::white, 0.2));
                painter.restore();
            }
            // The same conditions as in stepBy(), so a dim arrow is one that does nothing.
            const bool can = side > 0 ? node().value < node().span.to : node().value > node().span.from;
            drawChevron(painter, half.center() + QPointF(0, side > 0 ? 0.75 : -0.75), frame().width() * 0.42,
                        side > 0 ? Qt::UpArrow : Qt::DownArrow, faded(Qt::white, can ? 0.9 : 0.3));
        }
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(faded(Qt::white, 0.14), 1));
        painter.drawPath(outline);
        if (m_buttons->showsFocus()) {
            painter.setPen(QPen(faded(environment().tint, 0.85), 2));
            painter.drawPath(Rounded(radius + 2).path(frame().adjusted(-1.5, -1.5, 1.5, 1.5)));
        }
        painter.restore();
    }

private:
    StepperInput* m_buttons = nullptr;
};

// ------------------------------------------------------------------------------------------------ slider
struct SliderNode : NodeOf<class SliderElement>, RangeNode {};

class SliderInput : public RangeInput {
public:
    // Must equal the painted knob, or the pointer and the knob's centre would drift apart;
    // update() sets it each time, as the control size may change.
    double knob = 16;
    bool dragged = false;

protected:
    void mousePressEvent(QMouseEvent* event) override {
        if (event->button() != Qt::LeftButton) return event->ignore();
        dragged = true;
        follow(event);
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        if (dragged) follow(event);
    }
    void mouseReleaseEvent(QMouseEvent*) override {
        dragged = false;
        tell();
    }

private:
    void follow(const QMouseEvent* event) {
        // The centre of the knob can travel the width less one knob. At width 176 and knob 16 that
        // is 160, so x = 88 gives 0.5. Near the ends the fraction leaves 0 to 1, and jumpTo()
        // clamps it.
        const double way = std::max(1.0, width() - knob);
        const double fraction = (event->position().x() - knob / 2) / way;
        tell();
        jump(isRightToLeft() ? 1 - fraction : fraction);
    }
};

class SliderElement : public RangeElement<SliderNode> {
public:
    void update(const SliderNode* before) override {
        if (!before) m_knob = install<SliderInput>();
        m_knob->knob = knob();
        showValue();
    }
    // At least two knobs wide, so the knob has room to move even in a narrow offer.
    Size fit(Proposal offer) override { return {std::max(offer.width.value_or(160), knob() * 2), knob() + 4}; }
    void paint(QPainter& painter) override {
        painter.save();
        if (!environment().enabled) painter.setOpacity(painter.opacity() * 0.4);
        const Span& span = node().span;
        // A value outside the span puts the knob at the nearer end, an empty span puts it at the
        // start.
        const double fraction =
            span.to > span.from ? std::clamp(double(node().value - span.from) / double(span.to - span.from), 0.0, 1.0)
                                : 0;
        const bool mirrored = environment().mirrored;
        const double radius = knob() / 2, way = frame().width() - knob();
        // The reverse of follow(): the centre keeps half a knob away from both ends, so the knob
        // stays inside the frame.
        const QPointF centre(frame().left() + radius + way * (mirrored ? 1 - fraction : fraction),
                             frame().center().y());
        const double thick = forSize(size(), 4.0, 3.5, 3.0);
        const QRectF track(frame().left(), centre.y() - thick / 2, frame().width(), thick);
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(Qt::white, 0.18));
        painter.drawRoundedRect(track, thick / 2, thick / 2);
        painter.setBrush(environment().tint);
        QRectF done = track;
        // Filled from the leading end, the right one when mirrored, to the knob's centre.
        mirrored ? done.setLeft(centre.x()) : done.setRight(centre.x());
        painter.drawRoundedRect(done, thick / 2, thick / 2);
        if (m_knob->showsFocus()) {
            painter.setBrush(faded(environment().tint, 0.4));
            painter.drawEllipse(centre, radius + 3, radius + 3);
        }
        painter.setBrush(QColor(0, 0, 0, 60));
        painter.drawEllipse(centre + QPointF(0, 1), radius, radius);
        painter.setBrush(m_knob->dragged ? QColor(226, 236, 248) : QColor(Qt::white));
        painter.drawEllipse(centre, radius, radius);
        painter.restore();
    }

private:
    double knob() const { return forSize(size(), 16.0, 13.0, 11.0); }
    SliderInput* m_knob = nullptr;
};

// N has to derive from RangeNode; which element is made depends on N alone.
template<class N> static View rangeView(const QString& name, const Binding<qint64>& value, const Span& span) {
    return make<N>([&](N& n) {
        n.name = name;
        n.value = value.value;
        n.set = value.set;
        n.span = span;
    });
}

View Stepper(const QString& name, const Binding<qint64>& value, const Span& span) {
    return rangeView<StepperNode>(name, value, span);
}
View Slider(const QString& name, const Binding<qint64>& value, const Span& span) {
    return rangeView<SliderNode>(name, value, span);
}

} // namespace UI
