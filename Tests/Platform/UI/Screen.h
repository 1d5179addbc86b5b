#pragma once
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Root.h"
#include "Tests/Support/Eventually.h"
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <gtest/gtest.h>

// Qt's own, which runs shortcuts as a real key does.
Q_GUI_EXPORT bool qt_sendShortcutOverrideEvent(QObject*, ulong, int, Qt::KeyboardModifiers, const QString&, bool,
                                               ushort);

// Shows a view without a screen and uses it as a person does: finds things by what they read, clicks where they stand.
// Sheets and popovers are in front of the window, menus in front of all.
//
//   Screen screen([&] { return VersionBadge(version); }, {400, 300});
//   screen.click("1.7.0");
//   EXPECT_TRUE(screen.shows("Version & Logs"));
//   screen.picture("/tmp/badge.png");
class Screen {
public:
    template<class V> explicit Screen(V view, QSize size = {800, 600}) : root(std::move(view)) {
        root.resize(size);
        root.show();
        root.activateWindow();
        settle();
    }

    // Lets everything that waits for a turn of the event loop happen.
    void settle() {
        for (int i = 0; i < 3; ++i) {
            QCoreApplication::processEvents();
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
    }
    // For what takes its time.
    bool waitFor(const std::function<bool()>& condition) {
        eventually(condition);
        settle();
        return condition();
    }

    // The window in front: the newest sheet or popover, else the view itself.
    UI::Root& front() {
        UI::Root* front = &root;
        for (bool deeper = true; deeper;) {
            deeper = false;
            for (auto* other : UI::Root::all())
                if (other->isWindow() && other->isVisible() && other->parentWidget() == front) {
                    front = other;
                    deeper = true;
                    break;
                }
        }
        return *front;
    }

    // The innermost thing in front that reads so: a text, or a control with that name.
    UI::Element* find(const QString& text) { return find(front().element(), text); }
    bool shows(const QString& text) { return find(text) || widget(text) || menuItem(text); }
    QString text() { return UI::textWithin(front().element()); }

    // A control by its name, such as a field by its placeholder or label.
    template<class W = QWidget> W* widget(const QString& name) {
        for (auto* widget : front().template findChildren<W*>())
            if (widget->isVisible() && widget->accessibleName() == name) return widget;
        return nullptr;
    }

    void click(const QString& text, Qt::MouseButton button = Qt::LeftButton) {
        if (auto* item = menuItem(text)) {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            item->trigger();
            if (menu) menu->close();
            return settle();
        }
        auto* element = find(text);
        if (auto* part = element ? nullptr : widget(text)) // of a control with several, such as a segment
            return click(QPointF(part->mapTo(&front(), part->rect().center())), button);
        if (!element) {
            ADD_FAILURE() << "nothing reads \"" << text.toStdString() << "\" in: " << this->text().toStdString();
            return;
        }
        click(element->frameInWindow().center(), button);
    }
    void click(QPointF at, Qt::MouseButton button = Qt::LeftButton) {
        QPointer<QWidget> window = &front();
        QPointer<QWidget> target = window->childAt(at.toPoint());
        if (!target) target = window;
        const QPointF local = target->mapFrom(window, at.toPoint()), global = target->mapToGlobal(local);
        for (auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            if (!target) break;
            QMouseEvent event(type, local, global, button, type == QEvent::MouseButtonPress ? button : Qt::NoButton,
                              Qt::NoModifier);
            QCoreApplication::sendEvent(target, &event);
        }
        if (target && button == Qt::RightButton) {
            QContextMenuEvent event(QContextMenuEvent::Mouse, local.toPoint(), global.toPoint());
            QCoreApplication::sendEvent(target, &event);
        }
        settle();
    }

    // Two fingers that move the content up by so many pixels.
    void scroll(QPointF at, int pixels) {
        const QPointF global = front().mapToGlobal(at);
        for (auto* target = front().childAt(at.toPoint()); target; target = target->parentWidget()) {
            QWheelEvent event(target->mapFromGlobal(global), global, {0, -pixels}, {0, -2 * pixels}, Qt::NoButton,
                              Qt::NoModifier, Qt::NoScrollPhase, false);
            QCoreApplication::sendEvent(target, &event);
            if (event.isAccepted()) break;
        }
        settle();
    }

    // Into what has the focus.
    void type(const QString& text) {
        for (const QChar c : text) key(0, Qt::NoModifier, c);
    }
    // Replaces what stands in the field of that name.
    void type(const QString& field, const QString& text) {
        auto* widget = this->widget<QWidget>(field);
        if (!widget) {
            ADD_FAILURE() << "no field is called \"" << field.toStdString() << "\"";
            return;
        }
        widget->setFocus();
        key(Qt::Key_A, Qt::ControlModifier);
        key(Qt::Key_Backspace);
        type(text);
    }
    void key(int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier, const QString& text = {}) {
        for (auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QWidget* target = front().focusWidget() ? front().focusWidget() : &front();
            if (type == QEvent::KeyPress && qt_sendShortcutOverrideEvent(target, 0, key, modifiers, text, false, 1))
                break;
            QKeyEvent event(type, key, modifiers, text);
            QCoreApplication::sendEvent(target, &event);
        }
        settle();
    }

    QImage picture(const QString& file = {}) {
        settle();
        QImage image = front().grab().toImage();
        if (!file.isEmpty()) image.save(file);
        return image;
    }

    UI::Root root;

private:
    static QAction* menuItem(const QString& text) {
        const auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        if (!menu) return nullptr;
        for (auto* action : menu->findChildren<QAction*>())
            if (QString(action->text()).replace("&&", "&") == text && action->isEnabled()) return action;
        return nullptr;
    }
    static UI::Element* find(UI::Element& element, const QString& text) {
        if (!element.isShown()) return nullptr;
        for (auto& child : element.children())
            if (auto* found = find(*child, text)) return found;
        const bool reads = element.reads() == text || (element.widget() && element.widget()->accessibleName() == text);
        return reads ? &element : nullptr;
    }
};
