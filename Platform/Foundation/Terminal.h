#pragma once
#include <QString>

// The one place that writes to a terminal or to the system's log. What goes there may hold a stranger's words, such as
// the name of a guest's file: control characters among them would fill the clipboard or rename the window.
namespace Platform::Terminal {

// With control characters as in "\x1b". Lines and columns stay.
QString visible(QString text);

// As one message: its further lines are indented, so that none passes for another message.
QString message(const QString& text);

void print(const QString& text);    // on standard output, with an end of line
void complain(const QString& text); // on standard error

// From now on qWarning() and its like write one message each, and none while nobody takes it: they never wait. Call it
// before anything is logged.
void guardLog();

} // namespace Platform::Terminal
