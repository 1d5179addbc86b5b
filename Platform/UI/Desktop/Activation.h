#pragma once
#include <QList>
#include <QSize>
#include <QString>
class QWidget;
class QWindow;

namespace UI {

// The program's ordinary windows, minimised ones included, the oldest first.
QList<QWidget*> openWindows();

// See Platform::roomForOtherPrograms.
QSize roomForOtherPrograms();

// In the middle of the screen, and smaller than wished where the screen is.
void placeOnScreen(QWidget* window, QSize wishedSize);

// From now on the window is never larger than the screen that it is on or comes to, and its frame stays in sight. Where
// there's room for it, it has at least that size.
void keepWithinScreen(QWidget* window, QSize least);

// The window itself, or the question or sheet over it, which takes the keyboard in its place.
QWindow* foremostOver(QWindow* window);

// Shows the window, no longer minimised, in front of all others and with the focus, once nobody types elsewhere.
void bringToFront(QWidget* window);

// There a program can't hold the keyboard against the desktop's shortcuts, nor tell or undo that it was minimised.
bool isUnderWayland();

// Desktops let a program take the focus only if its user has just asked for it. A start of the program comes with a
// token that tells so, which the program that runs already can use in its place. It is there until the application
// object is made.
QString activationToken();
void useActivationToken(const QString& token);

} // namespace UI
