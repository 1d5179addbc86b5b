#pragma once
#include <QAbstractButton>
#include <QEvent>
#include <QPainterPath>
#include <functional>

namespace UI {

// A Qt control that takes the input and is what a screen reader sees, while its element paints the look.
template<class W> class Bare : public W {
public:
    using W::W;
    std::function<void()> looksDifferent; // under the mouse, focused, enabled

    // Only a focus that came by the keyboard is shown.
    bool showsFocus() const { return m_keyboardFocus && this->hasFocus(); }

protected:
    void paintEvent(QPaintEvent*) override {}
    void wheelEvent(QWheelEvent* event) override { event->ignore(); } // scrolling past changes nothing
    void focusInEvent(QFocusEvent* event) override {
        const Qt::FocusReason reason = event->reason();
        const bool isBack = reason == Qt::ActiveWindowFocusReason || reason == Qt::PopupFocusReason ||
                            reason == Qt::MenuBarFocusReason; // from another window or a menu: as it was
        if (!isBack)
            m_keyboardFocus =
                reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason || reason == Qt::ShortcutFocusReason;
        W::focusInEvent(event);
        tell();
    }
    void focusOutEvent(QFocusEvent* event) override {
        W::focusOutEvent(event);
        tell();
    }
    void changeEvent(QEvent* event) override {
        W::changeEvent(event);
        if (event->type() == QEvent::EnabledChange) tell();
    }
    void enterEvent(QEnterEvent* event) override {
        W::enterEvent(event);
        tell();
    }
    void leaveEvent(QEvent* event) override {
        W::leaveEvent(event);
        tell();
    }
    void tell() {
        if (const auto run = looksDifferent) run();
    }

private:
    bool m_keyboardFocus = false;
};

template<class W> class BareButton : public Bare<W> {
public:
    using Bare<W>::Bare;
    QPainterPath area; // what takes clicks; empty: all of it

protected:
    bool hitButton(const QPoint& at) const override {
        return area.isEmpty() ? this->rect().contains(at) : area.contains(QPointF(at) + QPointF(.5, .5));
    }
};

} // namespace UI
