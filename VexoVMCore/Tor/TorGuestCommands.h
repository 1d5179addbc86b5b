#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Tor/VMTorGatewayStatus.h"

// What is run inside a guest to send its traffic through the gateway, and to undo that.
namespace TorGuestCommands {

struct Route {
    QString gatewayIP;
    TorPorts ports = {};
    bool killSwitch = true;
};

// Ends with 0 only when the exit check has seen the guest come out of Tor.
QString renderEnableCommand(VMGuestOS system, const Route& route);
inline constexpr qint32 unconfirmed = 3; // its exit code when the rules are in place but the check failed
QString renderDisableCommand(VMGuestOS system);

// Prints the exit check's answer to a request that uses no proxy setting.
QString renderCheckCommand(VMGuestOS system);

// By packet rules, which a restart drops. The other systems get proxy settings, which last.
bool isRoutedByRules(VMGuestOS system);

QString renderIsEnabledCommand(); // succeeds where they stand

// Runs for as long as those rules stay as it found them.
QString renderWatchCommand();
inline const QString heartbeat = QStringLiteral("rules-stand"); // what it prints every few seconds
inline constexpr qint32 disabledInGuest = 4;                    // its exit code when somebody ran the disable command
inline constexpr qint32 rulesChanged = 5;                       // and when they went or changed in another way

// The two commands as files that a person runs; the enabling one comes first.
struct Script {
    QString name;
    QByteArray contents;
};
QList<Script> renderScripts(VMGuestOS system, const Route& route);

} // namespace TorGuestCommands
