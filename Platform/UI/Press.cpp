/*
 * Makes views that can be pressed: a QPushButton deals with mouse, keyboard and focus, while the
 * element paints the label. The button's signals and its looksDifferent callback all lead to
 * stateChanged(), which rebuilds the label if a look function makes it and otherwise only
 * repaints. The action is taken from the node at the press and run at the click. Text within the
 * label also names the button.
 */
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Controls/Bare.h"
#include "Platform/UI/KeyList.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Shape.h"
#include <QKeyEvent>
#include <QPushButton>

namespace UI {

struct PressNode : NodeOf<class PressElement> {
    Action action;
    std::function<View(const PressState&)> look; // or
    NodePtr child;
};

// Casts without asking for the type, so the caller must have checked that it is a key event. Enter
// on the number pad carries KeypadModifier and still counts.
static bool isPlainReturn(const QEvent* event) {
    const auto* key = static_cast<const QKeyEvent*>(event);
    return !(key->modifiers() & ~Qt::KeypadModifier) && (key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter);
}

class PressWidget : public Bare<QPushButton> {
public:
    PressWidget() {
        setFocusPolicy(Qt::TabFocus);
        setAttribute(Qt::WA_Hover);
        setAutoDefault(true); // Return presses it as Space does
    }

protected:
    bool hitButton(const QPoint& at) const override { return rect().contains(at); }
    void keyPressEvent(QKeyEvent* event) override {
        auto* list = KeyListArea::around(this);
        if (!list || !list->move(event)) Bare::keyPressEvent(event);
    }
    bool event(QEvent* event) override {
        // Return is this button's now, not that of the window's default action.
        if (event->type() == QEvent::ShortcutOverride && isPlainReturn(event)) {
            // Once accepted, it comes back as an ordinary key press, which auto default turns into
            // a click.
            event->accept();
            return true;
        }
        return Bare::event(event);
    }
};

class PressElement : public AroundOne<PressNode> {
    PressWidget* button() const { return static_cast<PressWidget*>(widget()); }

    void update(const PressNode* before) override {
        if (!before) {
            auto* button = new PressWidget;
            setWidget(button, true);
            button->looksDifferent = [this] { stateChanged(); };
            // Qt sends pressed before clicked, also for keys and click(). A press let go outside
            // gives no click, and its action stays until the next press replaces it.
            QObject::connect(button, &QAbstractButton::pressed, button, [this] {
                m_meant = node().action;
                stateChanged();
            });
            QObject::connect(button, &QAbstractButton::released, button, [this] { stateChanged(); });
            QObject::connect(button, &QAbstractButton::clicked, button, [this] {
                const auto action = std::exchange(m_meant, {}); // outlives a rebuild that drops this element
                if (action) action();
            });
        }
        setChild(label());
        nameByContent();
    }
    NodePtr label() const { return node().look ? node().look(m_state).node() : node().child; }
    // A buried button lives on until Root::settle deletes it, and blocking its signals doesn't
    // stop this callback, which would reach an element that is gone.
    void left() override { button()->looksDifferent = {}; }
    void contentChanged() override { nameByContent(); }
    // Only when that changes: a view around it may have given it another name.
    void nameByContent() {
        const QString text = textWithin(*this);
        if (std::exchange(m_text, text) != text) callIt(button(), text);
    }

    void stateChanged() {
        const PressState state{button()->isDown(), button()->underMouse(), button()->showsFocus()};
        if (state == m_state) return;
        // Stored first, since label() hands m_state to the look.
        m_state = state;
        if (node().look)
            rebuild([this] { setChild(label()); });
        else
            repaint();
    }

    void paint(QPainter& painter) override {
        const double opacity = painter.opacity();
        // Disabled wins over pressed, and the factor multiplies what is set already: within 0.5, a
        // pressed label gets 0.35.
        if (!node().look) painter.setOpacity(opacity * (!environment().enabled ? 0.45 : m_state.pressed ? 0.7 : 1));
        paintChildren(painter);
        painter.setOpacity(opacity);
        // The pen is 2 wide and centred on its path, so moving that in by 1 keeps the ring inside
        // the frame.
        if (!node().look && m_state.focused)
            painter.strokePath(Rounded(7).path(frame().adjusted(1, 1, -1, -1)), QPen(environment().tint, 2));
    }
    Action m_meant; // when it was pressed: it may do something else by the time it is let go
    PressState m_state;
    QString m_text;
};

View Pressable(Action action, std::function<View(const PressState&)> look) {
    return make<PressNode>([&](PressNode& n) {
        n.action = std::move(action);
        n.look = std::move(look);
    });
}
View View::onPress(Action action) const {
    return make<PressNode>([&](PressNode& n) {
        n.action = std::move(action);
        n.child = m_node;
    });
}

} // namespace UI
