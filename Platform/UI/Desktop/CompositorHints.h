#pragma once
#include <QSize>
class QScreen;
class QWindow;

// What a program under Wayland can't do by itself, and Qt doesn't ask for: in the desktops' own protocols. On others
// nothing happens. A hint holds until the window is hidden, and is given right after it was shown.
namespace UI::CompositorHints {

// Once, before the first window. From then on GNOME knows questions and sheets for what they are: else it would put
// them into the screen's corner, and let them be minimised apart from the window that they lock. Title bars are dark.
void begin();

void isModal(QWindow* window);       // for one that was shown behind Qt's back
void openAtPointer(QWindow* window); // in Plasma

// Whether a window may get the desktop's own shortcuts too, such as Alt+Tab.
bool lendsShortcuts();
// Asks for them, for as long as the window has the keyboard. GNOME asks the user each time, so not at each focus.
void holdShortcuts(QWindow* window, bool held);

// Whether a window that grows beyond the screen's edge is moved back.
bool keepsWindowsInSight();

// In the pixels of windows. GNOME tells Qt those of the screen itself, where its scales are whole numbers.
QSize sizeOf(const QScreen& screen);

} // namespace UI::CompositorHints
