/*
 * Logs name, version and system at launch and brings the first open window to the front, while a
 * reopen request that finds nothing visible is posted for others to answer.
 */
#include "VexoKit/Windows/VexoAppActivationDelegate.h"
#include "Platform/UI/Desktop/Activation.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include <QGuiApplication>
#include <QSysInfo>
#include <QTimer>

void VexoAppActivationDelegate::applicationDidFinishLaunching() {
    const QString name = QGuiApplication::applicationDisplayName();
    const auto version = VexoAppVersion::current();
    VexoAppLogger::shared(name).info(
        QStringLiteral("%1 v%2 (%3) launched (%4)")
            .arg(name, version.shortVersion, version.buildNumber, QSysInfo::prettyProductName()),
        QStringLiteral("lifecycle"));
    // Comes from the event loop 100 ms later, so that a window opened after this call is still
    // found.
    QTimer::singleShot(100, qApp, bringStudioWindowToFront);
}

bool VexoAppActivationDelegate::applicationShouldHandleReopen(bool hasVisibleWindows) {
    if (hasVisibleWindows)
        bringStudioWindowToFront();
    else
        vexoReopenStudioWindow.post();
    return true;
}

void VexoAppActivationDelegate::bringStudioWindowToFront() {
    if (const auto windows = UI::openWindows(); !windows.isEmpty()) UI::bringToFront(windows.first());
}
