#pragma once
#include "Platform/Foundation/Notifications.h"

// For applications with one main window and no machines of their own to look after: logs the start, and brings the
// window to the front then and whenever the application is asked for again.
class VexoAppActivationDelegate {
public:
    void applicationDidFinishLaunching();
    bool applicationShouldHandleReopen(bool hasVisibleWindows);
    static void bringStudioWindowToFront(); // the first ordinary window, if there is one
};

// The application was asked for and has no window in sight: it should show its main one.
inline Platform::Notification<> vexoReopenStudioWindow;
