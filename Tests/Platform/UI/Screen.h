#pragma once
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Root.h"
#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <gtest/gtest.h>

// Shows a view without a screen and uses it as a person does: finds things by what they read, clicks where they stand.
//
//   Screen screen(VersionBadge(version), {400, 300});
//   screen.click("1.7.0");
//   EXPECT_TRUE(screen.shows("Version & Logs"));
//   screen.picture("/tmp/badge.png");
class Screen {
public:
    explicit Screen(UI::View view, QSize size = {800, 600}) : root(std::move(view)) {
        root.resize(size);
        root.show();
        settle();
    }

    // Lets everything that waits for a turn of the event loop happen.
    void settle() {
        for (int i = 0; i < 3; ++i) {
            QCoreApplication::processEvents();
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
    }

    // The innermost thing on screen that reads so: a text, or a control with that name.
    UI::Element* find(const QString& text) const { return find(root.element(), text); }
    bool shows(const QString& text) const { return find(text) || widget(text); }
    QString text() const { return UI::textWithin(root.element()); }

    // A control by its name, such as a field by its placeholder or label.
    template<class W = QWidget> W* widget(const QString& name) const {
        for (auto* widget : root.findChildren<W*>())
            if (widget->isVisible() && widget->accessibleName() == name) return widget;
        return nullptr;
    }

    void click(const QString& text, Qt::MouseButton button = Qt::LeftButton) {
        auto* element = find(text);
        if (auto* part = element ? nullptr : widget(text)) // of a control with several, such as a segment
            return click(QPointF(part->mapTo(&root, part->rect().center())), button);
        if (!element) {
            ADD_FAILURE() << "nothing reads \"" << text.toStdString() << "\" in: " << this->text().toStdString();
            return;
        }
        click(element->frameInWindow().center(), button);
    }
    void click(QPointF at, Qt::MouseButton button = Qt::LeftButton) {
        QPointer<QWidget> target = root.childAt(at.toPoint());
        if (!target) target = &root;
        const QPointF local = target->mapFrom(&root, at.toPoint());
        for (auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            if (!target) break;
            QMouseEvent event(type, local, target->mapToGlobal(local), button,
                              type == QEvent::MouseButtonPress ? button : Qt::NoButton, Qt::NoModifier);
            QCoreApplication::sendEvent(target, &event);
        }
        settle();
    }

    // Into what has the focus.
    void type(const QString& text) {
        for (const QChar c : text) key(0, Qt::NoModifier, c);
    }
    void key(int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier, const QString& text = {}) {
        for (auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QWidget* target = root.focusWidget() ? root.focusWidget() : &root;
            QKeyEvent event(type, key, modifiers, text);
            QCoreApplication::sendEvent(target, &event);
        }
        settle();
    }

    QImage picture(const QString& file = {}) {
        settle();
        QImage image = root.grab().toImage();
        if (!file.isEmpty()) image.save(file);
        return image;
    }

    UI::Root root;

private:
    static UI::Element* find(UI::Element& element, const QString& text) {
        if (!element.isShown()) return nullptr;
        for (auto& child : element.children())
            if (auto* found = find(*child, text)) return found;
        const bool reads = element.reads() == text || (element.widget() && element.widget()->accessibleName() == text);
        return reads ? &element : nullptr;
    }
};
