#pragma once
#include "VexoVMCore/Provisioning/DiscImage.h"

// The agents that run inside guests of every system, their installers, and the discs that carry them. All of them hold
// the machine's token.
namespace VMWindowsGuestToolsISOBuilder {

// What is written into an agent.
struct Agent {
    quint16 bridgePort = 0;
    QString token;
    QString vmName;
    QString hostAddress = {}; // as its machine finds this computer today; empty where it can't
};

QString renderWindowsAgentPowerShell(const Agent& agent);
QString renderUnixAgentShellScript(const Agent& agent);
QList<DiscFile> renderToolsPayload(const Agent& agent);

// Installs and starts the agent in a Linux guest, in place of one that runs. It fails unless the agent stays alive.
struct InstallCommand {
    QString command;
    QByteArray input; // the script, token and all: in the command it would stand in every list of processes
};
InstallCommand renderUnixSSHOneClickInstallCommand(const Agent& agent);

// Both block, replace the image, and throw Platform::Error.
void buildVexoToolsISO(const Agent& agent, const QString& outputPath);
// The files and folders, and the tools in a folder beside them.
void buildInstantDropUSBISO(const QStringList& paths, const Agent& agent, const QString& outputPath);

} // namespace VMWindowsGuestToolsISOBuilder
