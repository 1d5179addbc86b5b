#include "VexoVMCore/Tor/TorGuestCommands.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoVMCore/Guests/GuestFiles.h"
#include "VexoVMCore/Tor/TorExitCheck.h"
#include <QRegularExpression>

// Without comments: people paste it into shells that don't know any, such as the usual one of macOS.
static QString renderTorFile(const QString& name, const QHash<QString, QString>& values = {}) {
    static const QRegularExpression comment("^ *#.*\\n", QRegularExpression::MultilineOption);
    Q_INIT_RESOURCE(TorFiles);
    return renderGuestFile("tor/" + name, values).remove(comment).trimmed();
}

namespace TorGuestCommands {

using Values = QHash<QString, QString>;

// What redsocks runs with, which is there for as long as a guest's routing is switched on. No boot and no clone keeps
// it.
static const QString enabledMark = QStringLiteral("/run/vexovm-tor.conf");
// Lists the rules. The watch compares them with those that were put in place, which stand beside that file.
static const QString listRules =
    QStringLiteral(R"({ iptables-save; ip6tables-save; } 2>/dev/null | grep "^-A .*VEXOVM_TOR")");

static Values valuesOf(const Route& route) {
    return {{"gateway", route.gatewayIP},
            {"socks", QString::number(route.ports.socks)},
            {"http", QString::number(route.ports.httpTunnel)},
            {"dns", QString::number(route.ports.dns)},
            {"killSwitch", route.killSwitch ? "1" : "0"},
            {"exitURL", TorExitCheck::url},
            {"unconfirmed", QString::number(unconfirmed)}};
}

// On Linux each command has a half that runs as root, and both begin with what earlier routing may have left.
static QString renderCommand(VMGuestOS system, const QString& verb, Values values = {}) {
    if (system == VMGuestOS::windows) return renderTorFile(verb + "-windows.txt", values);
    if (system == VMGuestOS::macOS) return renderTorFile(verb + "-macos.sh", values);
    values.insert("enabled", enabledMark);
    values.insert("listRules", listRules);
    values.insert("forgetDesktop", renderTorFile("forget-linux.sh"));
    values.insert("asRoot", shellQuoted(renderTorFile("forget-linux-root.sh") + u'\n' +
                                        renderTorFile(verb + "-linux-root.sh", values)));
    return renderTorFile(verb + "-linux.sh", values);
}

QString renderEnableCommand(VMGuestOS system, const Route& route) {
    return renderCommand(system, "enable", valuesOf(route));
}

QString renderDisableCommand(VMGuestOS system) { return renderCommand(system, "disable"); }

QString renderCheckCommand(VMGuestOS system) {
    if (system == VMGuestOS::windows) return "curl.exe -fsS --max-time 15 " + TorExitCheck::url;
    return "curl --noproxy '*' -fsS --max-time 15 " + TorExitCheck::url + " && echo ''";
}

bool isRoutedByRules(VMGuestOS system) { return system != VMGuestOS::windows && system != VMGuestOS::macOS; }

QString renderIsEnabledCommand() { return "test -e " + enabledMark; }

QString renderWatchCommand() {
    const Values values{{"enabled", enabledMark},
                        {"listRules", listRules},
                        {"heartbeat", heartbeat},
                        {"disabled", QString::number(disabledInGuest)},
                        {"lost", QString::number(rulesChanged)}};
    return "sudo -n sh -c " + shellQuoted(renderTorFile("watch-linux-root.sh", values));
}

QList<Script> renderScripts(VMGuestOS system, const Route& route) {
    if (system == VMGuestOS::windows) {
        const auto batch = [&](const QString& name) {
            return Script{name, renderTorFile(name, valuesOf(route)).append(u'\n').replace("\n", "\r\n").toUtf8()};
        };
        return {batch("Enable-VexoVM-Tor.bat"), batch("Disable-VexoVM-Tor.bat")};
    }
    const auto script = [&](const QString& name, const QString& command) {
        return Script{name + (system == VMGuestOS::macOS ? ".command" : ".sh"),
                      ("#!/usr/bin/env bash\n" + command + u'\n').toUtf8()};
    };
    return {script("Enable-VexoVM-Tor", renderEnableCommand(system, route)),
            script("Disable-VexoVM-Tor", renderDisableCommand(system))};
}

} // namespace TorGuestCommands
