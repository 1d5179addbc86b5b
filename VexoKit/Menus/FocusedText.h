#pragma once
#include <QPointer>
#include <QWidget>

// The text that has the focus, to be edited or only to be selected: the Edit menu's commands go there.
class FocusedText {
public:
    enum class Command { undo, redo, cut, copy, paste, selectAll };

    FocusedText() : m_widget(widgetInFocus()) {}
    explicit operator bool() const { return m_widget; }
    bool can(Command command) const;
    void perform(Command command) const;

private:
    static QWidget* widgetInFocus();
    const QPointer<QWidget> m_widget;
};
