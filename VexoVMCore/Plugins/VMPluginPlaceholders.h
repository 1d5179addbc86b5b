#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"

// {{vm.name}}, {{config.port}} and the like. A value is never read again, neither for placeholders nor by a shell.
namespace VMPluginPlaceholders {

using Values = QHash<QString, QString>;
using FileContents = QHash<QString, QByteArray>;

// sshHost and sshPort are where the host reaches the guest's SSH server; ip is the guest's address in its own network,
// and hostIP the host's there. An argument that is {{vm.login}} becomes all those that have ssh log in to the guest;
// its value holds each on a line.
inline const QStringList ofMachines{"vm.name",    "vm.ip",      "vm.sshUser", "vm.bundlePath",
                                    "vm.sshHost", "vm.sshPort", "vm.login",   "vm.hostIP"};

QStringList namesIn(const QString& text);
QStringList namesIn(const VMPluginHostCommand& command);
VMPluginHostCommand filled(VMPluginHostCommand command, const Values& values);
// For the standard input of `sh -s`, so that no list of processes shows it. A placeholder acts as a quoted variable;
// that of a file names a private copy in the guest, which lasts as long as the action. Throws for a placeholder between
// single quotes, where no shell would expand it.
QByteArray script(const VMPluginGuestAction& action, const Values& values, const FileContents& files = {});

} // namespace VMPluginPlaceholders
