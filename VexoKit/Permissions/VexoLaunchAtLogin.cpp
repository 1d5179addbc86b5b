#include "VexoKit/Permissions/VexoLaunchAtLogin.h"
#include "Platform/Foundation/Files.h"
#include <QCoreApplication>
#include <QRegularExpression>
#include <QStandardPaths>

static QString entryName() { return "autostart/" + QCoreApplication::applicationName() + ".desktop"; }

// Quoted as an argument, and then escaped as a value of the entry.
static QString execValue(QString program) {
    program.replace(QRegularExpression(R"(["`$\\])"), R"(\\0)").replace(u'%', "%%");
    if (program.contains(QRegularExpression(R"([^\w/.+-])"))) program = u'"' + program + u'"';
    return program.replace(u'\\', R"(\\)").replace(u'\n', R"(\n)");
}

bool VexoLaunchAtLogin::isEnabled() {
    // The user's own entry stands before the system's.
    QFile entry(QStandardPaths::locate(QStandardPaths::GenericConfigLocation, entryName()));
    static const QRegularExpression off(R"(^(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false))",
                                        QRegularExpression::MultilineOption);
    return entry.exists() && entry.open(QFile::ReadOnly) && !QString::fromUtf8(entry.readAll()).contains(off);
}

bool VexoLaunchAtLogin::setEnabled(bool enabled) {
    const QString path = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + u'/' + entryName();
    const QString entry = QStringLiteral("[Desktop Entry]\nType=Application\nName=%1\nExec=%2\nHidden=%3\n")
                              .arg(QCoreApplication::applicationName(),
                                   execValue(QCoreApplication::applicationFilePath()), enabled ? "false" : "true");
    try {
        Platform::Files::makeFolder(QFileInfo(path).path());
        Platform::Files::replace(path, entry.toUtf8());
        return true;
    } catch (const Platform::Files::Error&) {
        return false;
    }
}
