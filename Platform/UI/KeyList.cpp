/*
 * Finds the controls that can have the keyboard and moves it from row to row. KeyListElement puts
 * a KeyListArea around the rows and gives it callbacks for what only the element tree knows: the
 * control of the chosen row and the scroll view around. The area itself works on widgets and Qt's
 * focus chain.
 */
#include "Platform/UI/KeyList.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/ScrollElement.h"
#include "Platform/UI/Wrap.h"
#include <QKeyEvent>

namespace UI {

bool isTabStop(const QWidget* widget) {
    return (widget->focusPolicy() & Qt::TabFocus) && widget->isVisible() && widget->isEnabled();
}

QWidget* firstFocusable(const Element& element) {
    // Unlike isTabStop() this also takes a control that only a click can focus, or one that is
    // hidden or disabled.
    if (auto* widget = element.widget(); widget && widget->focusPolicy() != Qt::NoFocus) return widget;
    for (auto& child : element.children())
        if (auto* widget = firstFocusable(*child)) return widget;
    return nullptr;
}

KeyListArea* KeyListArea::around(const QWidget* control) {
    for (auto* widget = control->parentWidget(); widget; widget = widget->parentWidget())
        if (auto* list = dynamic_cast<KeyListArea*>(widget)) return list;
    return nullptr;
}

QWidget* KeyListArea::beyond(QWidget* from, bool next) const {
    QWidget* to = from;
    // The focus chain is a ring, so the search ends at the latest where it began. A stop outside
    // this list, or in one nested within it, counts as the end.
    do to = next ? to->nextInFocusChain() : to->previousInFocusChain();
    while (to != from && !isTabStop(to));
    return to != from && around(to) == this ? to : nullptr;
}

bool KeyListArea::move(const QKeyEvent* event) {
    if (event->modifiers() & ~Qt::KeypadModifier) return false;
    const int key = event->key();
    const bool toEdge = key == Qt::Key_Home || key == Qt::Key_End,
               sideways = key == Qt::Key_Left || key == Qt::Key_Right;
    if (!toEdge && !sideways && key != Qt::Key_Up && key != Qt::Key_Down) return false;
    // Right leads on where text runs from left to right, Left where it is mirrored.
    const bool next =
        key == Qt::Key_End || key == Qt::Key_Down || (sideways && (key == Qt::Key_Left) == isRightToLeft());
    // Scrolling comes first and settles the layout, so that the walk below meets the rows as they
    // stand at the edge. The window must have a focus widget here.
    if (toEdge) showEdge(next);
    QWidget* to = window()->focusWidget();
    // An arrow takes one step, Home and End go on until nothing is beyond. At the end the focus
    // stays, yet the key counts as used.
    for (auto* row = beyond(to, next); row; row = toEdge ? beyond(row, next) : nullptr) to = row;
    to->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

struct KeyListNode : Wraps<class KeyListElement> {
    std::function<QString()> chosen;
};
class KeyListElement : public WrapperOf<KeyListNode> {
    KeyListArea* area() const { return static_cast<KeyListArea*>(widget()); }

    void update(const KeyListNode* before) override {
        if (!before) {
            setWidget(new KeyListArea, true);
            area()->chosen = [this] {
                const Element* row = findKey(*this, node().chosen());
                return row ? firstFocusable(*row) : nullptr;
            };
            area()->showEdge = [this](bool end) {
                for (auto* e = parent(); e; e = e->parent())
                    if (auto* scroll = dynamic_cast<ScrollElement*>(e)) {
                        scroll->toEdge(end);
                        return environment().root->settle();
                    }
            };
        }
        area()->setLayoutDirection(environment().mirrored ? Qt::RightToLeft : Qt::LeftToRight);
        WrapperOf::update(before);
    }
    void left() override {
        // The callbacks hold this element, and the area may still be asked after it has left.
        area()->chosen = [] { return nullptr; };
        area()->showEdge = [](bool) {};
    }
};

View KeyList(std::function<QString()> chosen, const View& rows) {
    return wrap<KeyListNode>(rows, [&](KeyListNode& n) { n.chosen = std::move(chosen); });
}

} // namespace UI
