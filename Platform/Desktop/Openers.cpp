/*
 * Looks up the default program for a scheme or file type in GIO, without starting a process.
 */
#include "Platform/Desktop/Openers.h"
#include <QMimeDatabase>
#include <gio/gio.h>

bool Platform::hasOpener(const QUrl& url) {
    if (!url.isValid()) return false;
    if (url.scheme().startsWith(u"http") && !qEnvironmentVariableIsEmpty("BROWSER")) return true;
    const QString type = url.isLocalFile() ? QMimeDatabase().mimeTypeForFile(url.toLocalFile()).name()
                                           : QStringLiteral("x-scheme-handler/") + url.scheme();
    // With false, programs that take only local paths count too.
    g_autoptr(GAppInfo) program = g_app_info_get_default_for_type(type.toUtf8().constData(), false);
    return program;
}
