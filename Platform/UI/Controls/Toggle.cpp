/*
 * Shows a yes or no as a switch or a check box, whichever style the environment asks for. A
 * QCheckBox takes the clicks, keys and focus, while paint() draws the mark and the label itself.
 * When the box is toggled it is first set back to the bound value, and then the setter is called;
 * only an update with a changed value moves the control. That update starts a short slide, whose
 * steps repaint the mark at the position that now() gives.
 */
#include "Platform/UI/Controls/Toggle.h"
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Controls/Bare.h"
#include "Platform/UI/Controls/ButtonStyle.h"
#include "Platform/UI/Element.h"
#include "Platform/UI/SelfDescribing.h"
#include <QCheckBox>
#include <QVariantAnimation>

namespace UI {

struct ToggleNode : NodeOf<class ToggleElement> {
    ToggleNode(View label, Binding<bool> on) : label(std::move(label)), on(std::move(on)) {}
    View label;
    Binding<bool> on;
};

class ToggleElement : public ElementOf<ToggleNode> {
public:
    ToggleElement() {
        m_slide.setDuration(120);
        m_slide.setEasingCurve(QEasingCurve::OutCubic);
        QObject::connect(&m_slide, &QVariantAnimation::valueChanged, &m_slide, [this] { repaint(); });
    }
    void update(const ToggleNode* before) override {
        if (!before) {
            m_box = new BareButton<QCheckBox>;
            m_box->setFocusPolicy(Qt::TabFocus);
            // The focus ring lies outside the frame, so the usual area wouldn't be enough.
            m_box->looksDifferent = [this] { repaint(ringed()); };
            setWidget(m_box);
            QObject::connect(m_box, &QCheckBox::pressed, m_box, [this] { repaint(); });
            QObject::connect(m_box, &QCheckBox::released, m_box, [this] { repaint(); });
            // Not clicked: a screen reader toggles without a click.
            QObject::connect(m_box, &QCheckBox::toggled, m_box, [this](bool on) {
                // A copy, because the setter may lead to an update that replaces the node. For a
                // click on an unset toggle, `on` is true, the box goes back to unset, and the
                // update that follows an accepted change sets it again.
                const auto binding = node().on;
                showValue(); // what holds, which the owner may leave as it was
                binding.set(on);
            });
        }
        const double to = node().on.value;
        // Start and end are the same, so a new toggle stands in its place at once, without sliding
        // there.
        if (!before) {
            m_slide.setStartValue(to);
            m_slide.setEndValue(to);
        } else if (before->on.value != node().on.value) {
            // Read before the start value changes, which would change the current one too. A
            // toggle turned off when it is at 0.6 goes on from 0.6 to 0 and doesn't jump to 1
            // first. Updates with the same value leave a running slide alone.
            const double from = now();
            m_slide.stop();
            m_slide.setStartValue(from);
            m_slide.setEndValue(to);
            m_slide.start();
        }
        showValue();
        m_box->setEnabled(environment().enabled);
        setChild(node().label.environment([](Environment& e) { e.font = controlFont(e); }).node());
        // After setChild(), so that it is the text of the new label.
        const QString text = textWithin(*this);
        if (std::exchange(m_text, text) != text) callIt(m_box, text); // a view around it may have named it otherwise
        repaint();
    }
    // Both the slide and the callback would otherwise go on calling repaint() on this element.
    void left() override {
        m_slide.stop();
        m_box->looksDifferent = {};
    }

    Size fit(Proposal offer) override {
        const Size mark = markSize();
        // A switch of 36 by 21 with a gap of 8 takes 44. Of 200 offered the label gets 156; if it
        // needs 100 by 17, the whole is 144 by 21. Without a label there is no gap either.
        const double room = mark.width() + gap();
        if (offer.width) offer.width = std::max(0.0, *offer.width - room);
        const Size label = content().measure(offer);
        if (label.width() <= 0) return mark;
        return {label.width() + room, std::max(label.height(), mark.height())};
    }
    void arrange() override {
        const Size mark = markSize();
        // The gap counts only if more than the gap is left beside the mark. In a frame of 36 a
        // switch of 36 leaves the label a width of 0, not -8.
        const double room = frame().width() - mark.width() > gap() ? mark.width() + gap() : mark.width();
        const double width = frame().width() - room;
        const Size label = content().measure({width, frame().height()});
        const double top = (frame().height() - label.height()) / 2;
        put(content(), {isSwitch() ? 0 : room, top, width, label.height()});
    }
    // The label is centred from top to bottom, as in arrange(), and the line of its text is that
    // of the whole control.
    double baseline(Size size) override {
        const Size label = content().measure({});
        return (size.height() - label.height()) / 2 + content().baseline(label);
    }

    void paint(QPainter& painter) override {
        const double opacity = painter.opacity();
        if (!environment().enabled) painter.setOpacity(opacity * 0.4);
        painter.setRenderHint(QPainter::Antialiasing);
        isSwitch() ? paintSwitch(painter) : paintBox(painter);
        paintChildren(painter);
        painter.setOpacity(opacity);
    }

private:
    void showValue() {
        // setChecked() emits toggled, which would be passed to the setter as a person's choice.
        const QSignalBlocker notAChoice(m_box);
        m_box->setChecked(node().on.value);
    }
    ControlSize size() const { return environment().value<ControlSize>(); }
    bool isSwitch() const { return environment().value<ToggleStyle>() == ToggleStyle::Switch; }
    double gap() const { return isSwitch() ? 8 : 6; }
    // 0 is off and 1 is on. The easing curve doesn't overshoot, so values between them serve
    // directly as opacity and as part of the way.
    double now() const { return m_slide.currentValue().toDouble(); }
    Element& content() const { return *children().front(); }
    // The ring's line runs 2 outside the mark and is 2 wide, so it reaches 3 beyond it; 4 leaves
    // room for smoothed edges.
    QRectF ringed() const { return frame().adjusted(-4, -4, 4, 4); }

    Size markSize() const {
        if (isSwitch()) return forSize(size(), Size(36, 21), Size(29, 17), Size(24, 14));
        const double side = forSize(size(), 16.0, 14.0, 12.0);
        return {side, side};
    }
    QRectF mark() const {
        const Size size = markSize();
        // A switch is on the right and a check box on the left; in a mirrored window both change
        // sides.
        const bool atLeft = isSwitch() == environment().mirrored;
        const double left = atLeft ? frame().left() : frame().right() - size.width();
        return {std::round(left), std::round(frame().center().y() - size.height() / 2), size.width(), size.height()};
    }
    void ring(QPainter& painter, const QRectF& around, double radius) const {
        if (!m_box->showsFocus()) return;
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(faded(environment().tint, 0.85), 2));
        painter.drawRoundedRect(around.adjusted(-2, -2, 2, 2), radius + 2, radius + 2);
    }

    void paintSwitch(QPainter& painter) const {
        const QRectF track = mark();
        const double radius = track.height() / 2, on = now();
        ring(painter, track, radius);
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(Qt::white, m_box->underMouse() ? 0.24 : 0.18));
        painter.drawRoundedRect(track, radius, radius);
        // Laid over the grey track with the slide's value as its opacity, so the colour comes and
        // goes with the knob.
        painter.setBrush(faded(environment().tint, on));
        painter.drawRoundedRect(track, radius, radius);
        const double side = track.height() - 4, stretch = m_box->isDown() ? 3 : 0;
        // In a track of 36 by 21 the knob is 17 wide and its left edge goes from 2 to 17, which
        // leaves 2 free at either end. Pressed, it is 20 wide and has only 12 to go, so it still
        // ends at 34.
        const double way = (track.width() - 4 - side - stretch) * (environment().mirrored ? 1 - on : on);
        const QRectF knob(track.left() + 2 + way, track.top() + 2, side + stretch, side);
        painter.setBrush(QColor(0, 0, 0, 50));
        painter.drawRoundedRect(knob.translated(0, 0.8), side / 2, side / 2);
        painter.setBrush(Qt::white);
        painter.drawRoundedRect(knob, side / 2, side / 2);
    }

    void paintBox(QPainter& painter) const {
        const QRectF box = mark();
        const double radius = box.width() / 4, on = now();
        ring(painter, box, radius);
        painter.setPen(QPen(faded(Qt::white, 0.3 * (1 - on)), 1));
        painter.setBrush(faded(Qt::white, m_box->isDown() ? 0.24 : m_box->underMouse() ? 0.16 : 0.1));
        painter.drawRoundedRect(box.adjusted(.5, .5, -.5, -.5), radius, radius);
        // When off there is neither fill nor tick, only the box drawn so far.
        if (on <= 0) return;
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(environment().tint, on));
        painter.drawRoundedRect(box, radius, radius);
        // Takes fractions of the box's width, so the tick keeps its shape in boxes of 16, 14 and
        // 12.
        const auto at = [&](double x, double y) { return box.topLeft() + QPointF(x, y) * box.width(); };
        painter.setPen(
            QPen(faded(textOn(environment().tint), on), box.width() / 8, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.setBrush(Qt::NoBrush);
        painter.drawPolyline(QPolygonF({at(.27, .53), at(.43, .69), at(.73, .33)}));
    }

    BareButton<QCheckBox>* m_box = nullptr;
    QVariantAnimation m_slide;
    // The name last given to the box; update() names it again only when the label's text differs
    // from this.
    QString m_text;
};

View Toggle(const View& label, const Binding<bool>& on) { return View(std::make_shared<ToggleNode>(label, on)); }
View Toggle(const QString& label, const Binding<bool>& on) { return Toggle(Text(label), on); }

} // namespace UI
