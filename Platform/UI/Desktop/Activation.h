#pragma once
#include <QList>
#include <QString>
class QWidget;

namespace UI {

// The program's ordinary windows, minimised ones included, the oldest first.
QList<QWidget*> openWindows();

// Shows the window, no longer minimised, in front of all others and with the focus.
void bringToFront(QWidget* window);

// Desktops let a program take the focus only if its user has just asked for it. A start of the program comes with a
// token that tells so, which the program that runs already can use in its place. It is there until the application
// object is made.
QString activationToken();
void useActivationToken(const QString& token);

} // namespace UI
