#pragma once
#include "Platform/Foundation/Published.h"
#include "Platform/UI/View.h"
#include <QPlainTextEdit>
#include <deque>

// A machine's serial text, which may grow by thousands of lines a second: only what is new is laid out. Who looks at
// its end goes on seeing the latest lines; what a person has selected or scrolled to stays where it is.
class SerialLogView : public QPlainTextEdit {
public:
    SerialLogView();
    SerialLogView(std::function<QString()> log, std::function<QString()> placeholder); // follows what they read

    using QPlainTextEdit::show;
    void show(const QString& latest);            // all of the text
    static QString readable(const QString& log); // the text of it that a person sees

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    // A line without end would be laid out anew with each character: the new part of `text` with breaks in such lines.
    static constexpr int longestLine = 2000;
    QString broken(const QString& text, qsizetype from);
    void takeBack(const QString& text, qsizetype from, QTextCursor& edit);
    bool isBeingSelected() const;

    QString m_text;                 // what is shown
    qsizetype m_start = 0;          // so much of all text came before it
    std::deque<qsizetype> m_breaks; // where we broke lines, counted in all text
    int m_lineLength = 0;
    bool m_isAtEnd = true;
    QString m_placeholder; // a sentence, in its own font and direction
    std::unique_ptr<Platform::Observation> m_log;
    const Platform::Observation m_font;
};

// One in a rounded frame, in all the room it is offered.
UI::View SerialLogWell(std::function<QString()> log, std::function<QString()> placeholder);
