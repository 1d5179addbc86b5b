#include "VexoKit/Permissions/VexoLaunchAtLogin.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/UserUnits.h"
#include <QCoreApplication>
#include <QRegularExpression>
#include <QStandardPaths>

static QString entryName() { return "autostart/" + QCoreApplication::applicationName() + ".desktop"; }

// Quoted as an argument, and then escaped as a value of the entry.
static QString execValue(QString program) {
    program.replace(QRegularExpression(R"((["`$\\]))"), R"(\\1)").replace(u'%', "%%");
    if (program.contains(QRegularExpression(R"([^\w/.+-])"))) program = u'"' + program + u'"';
    return program.replace(u'\\', R"(\\)").replace(u'\n', R"(\n)");
}

// As systemd escapes it in the names of units.
static QString nameInUnits() {
    QString name;
    for (const char byte : QCoreApplication::applicationName().toUtf8())
        name += QLatin1StringView("_:").contains(QLatin1Char(byte)) || std::isalnum(uchar(byte))
                    ? QString(QLatin1Char(byte))
                    : QStringLiteral("\\x%1").arg(uchar(byte), 2, 16, QLatin1Char('0'));
    return name;
}

static QString configuration() { return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation); }

// A desktop has systemd start a program in a unit. At login, such a unit is killed five seconds after it was told to
// end: too soon for saving what runs. And all in it end when the kernel ends a single process there for want of memory,
// such as a tab of the browser that a click has opened.
void VexoLaunchAtLogin::adjustUnits() {
    const std::pair<QString, QByteArray> units[] = {
        {"app-" + nameInUnits() + "@.service", "[Service]"}, // also Plasma's
        {"app-" + nameInUnits() + "-.scope", "[Scope]"},     // Plasma 5's, and the ones below
        {"app-gnome-" + nameInUnits() + "-.scope", "[Scope]"},
        {"app-cinnamon-" + nameInUnits() + "-.scope", "[Scope]"}};
    bool areNew = false;
    try {
        for (const auto& [unit, section] : units) {
            // The last name holds: GNOME's own override.conf leaves five seconds again.
            const QString folder = configuration() + "/systemd/user/" + unit + ".d", file = folder + "/zz-vexovm.conf";
            if (QFileInfo::exists(file)) continue;
            Platform::Files::makeFolder(folder);
            Platform::Files::replace(file, section + "\nTimeoutStopSec=5min\nOOMPolicy=continue\n");
            areNew = true;
        }
    } catch (const Platform::Files::Error& error) {
        qWarning("systemd may end the program too early: %s", error.what());
    }
    if (areNew) Platform::UserUnits::reload(); // one of them may be running this very program
    // Started in a terminal, or by a browser, it is in that program's unit; by GNOME's Files, in that of the session's
    // bus. A service of somebody's own making is for it: systemd has started it there itself.
    const QString unit = Platform::UserUnits::ofThisProgram();
    const qint64 process = QCoreApplication::applicationPid();
    const bool isItsOwn = unit.contains(nameInUnits()) || qgetenv("SYSTEMD_EXEC_PID").toLongLong() == process;
    if (!unit.isEmpty() && !isItsOwn)
        Platform::UserUnits::make(QStringLiteral("app-%1-%2.scope").arg(nameInUnits()).arg(process), process);
}

bool VexoLaunchAtLogin::isEnabled() {
    // The user's own entry stands before the system's.
    QFile entry(QStandardPaths::locate(QStandardPaths::GenericConfigLocation, entryName()));
    static const QRegularExpression off(R"(^(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false))",
                                        QRegularExpression::MultilineOption);
    return entry.exists() && entry.open(QFile::ReadOnly) && !QString::fromUtf8(entry.readAll()).contains(off);
}

bool VexoLaunchAtLogin::setEnabled(bool enabled) {
    const QString path = configuration() + u'/' + entryName();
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
