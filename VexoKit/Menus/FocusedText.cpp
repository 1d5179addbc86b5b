/*
 * Finds the widget whose text has the focus and translates the six edit commands for it. The
 * widget is looked up once, when a FocusedText is made, and can() and perform() then work on that
 * one, so an object of this class is meant for a single question or command. The pointer clears
 * itself if the widget is deleted, after which can() says no and perform() does nothing. perform()
 * does not ask can() itself; that is left to the caller.
 */
#include "VexoKit/Menus/FocusedText.h"
#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTextEdit>

QWidget* FocusedText::widgetInFocus() {
    // A menu bar that is used with the keyboard takes the focus for that time.
    static QPointer<QWidget> behindMenuBar;
    // Made once, at the first call. Filling the Edit menu already comes through here, so the
    // connection stands before a bar made by makeMenuBar can take the focus.
    static const auto connection =
        QObject::connect(qApp, &QApplication::focusChanged, qApp, [](QWidget* old, QWidget* now) {
            if (qobject_cast<QMenuBar*>(now)) behindMenuBar = old;
        });
    QWidget* focus = QApplication::focusWidget();
    if (qobject_cast<QMenuBar*>(focus)) focus = behindMenuBar;
    // A label counts only if its text can be selected with the mouse; other labels are treated as
    // no text at all.
    if (const auto* label = qobject_cast<QLabel*>(focus))
        return label->textInteractionFlags() & Qt::TextSelectableByMouse ? focus : nullptr;
    const bool isText =
        qobject_cast<QLineEdit*>(focus) || qobject_cast<QTextEdit*>(focus) || qobject_cast<QPlainTextEdit*>(focus);
    return isText ? focus : nullptr;
}

static bool clipboardHasText() {
    const QMimeData* data = QApplication::clipboard()->mimeData();
    return data && data->hasText();
}

// A template, because QTextEdit and QPlainTextEdit offer the same functions but share no base
// class that has them. Copy and Select All also work in read-only text.
template<class Edit> static bool canEdit(const Edit& edit, FocusedText::Command command) {
    const bool writable = !edit.isReadOnly();
    switch (command) {
    case FocusedText::Command::undo: return writable && edit.document()->isUndoAvailable();
    case FocusedText::Command::redo: return writable && edit.document()->isRedoAvailable();
    case FocusedText::Command::cut: return writable && edit.textCursor().hasSelection();
    case FocusedText::Command::copy: return edit.textCursor().hasSelection();
    case FocusedText::Command::paste: return writable && clipboardHasText();
    case FocusedText::Command::selectAll: return !edit.document()->isEmpty();
    }
    Q_UNREACHABLE();
}

bool FocusedText::can(Command command) const {
    if (const auto* edit = qobject_cast<QTextEdit*>(m_widget)) return canEdit(*edit, command);
    if (const auto* edit = qobject_cast<QPlainTextEdit*>(m_widget)) return canEdit(*edit, command);
    // A label can't be edited: Copy needs a selection, Select All is always possible, and the
    // other four are refused.
    if (const auto* label = qobject_cast<QLabel*>(m_widget))
        return command == Command::copy ? label->hasSelectedText() : command == Command::selectAll;
    const auto* line = qobject_cast<QLineEdit*>(m_widget);
    if (!line) return false;
    const bool writable = !line->isReadOnly();
    // A field that hides its input, such as one for a password, gives out nothing, so neither Copy
    // nor Cut is offered even with a selection.
    const bool readable = line->hasSelectedText() && line->echoMode() == QLineEdit::Normal;
    switch (command) {
    case Command::undo: return writable && line->isUndoAvailable();
    case Command::redo: return writable && line->isRedoAvailable();
    case Command::cut: return writable && readable;
    case Command::copy: return readable;
    case Command::paste: return writable && clipboardHasText();
    case Command::selectAll: return !line->text().isEmpty();
    }
    Q_UNREACHABLE();
}

void FocusedText::perform(Command command) const {
    if (auto* label = qobject_cast<QLabel*>(m_widget)) {
        if (command == Command::copy) QApplication::clipboard()->setText(label->selectedText());
        if (command == Command::selectAll) label->setSelection(0, int(label->text().size()));
        return;
    }
    // The names stand in the order of Command, whose number is the index. The three editing
    // classes all have slots of these names, so calling by name spares a cast for each.
    static constexpr const char* slotNames[] = {"undo", "redo", "cut", "copy", "paste", "selectAll"};
    if (m_widget) QMetaObject::invokeMethod(m_widget, slotNames[int(command)]);
}
