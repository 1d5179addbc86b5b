#pragma once
#include "Platform/Virtualization/Network/GuestNetwork.h"

struct VMMachineSpec;

// Keeps a block of hosts at the end of the user's SSH configuration, so that `ssh name.vexovm` works in any terminal.
// What stands outside its two markers is the user's.
namespace VMSSHConfigSyncEngine {

inline constexpr char beginMarker[] = "# >>> VEXOVM MANAGED HOSTS >>>";
inline constexpr char endMarker[] = "# <<< VEXOVM MANAGED HOSTS <<<";

QString defaultSSHConfigURL();

// The name by which ssh knows a machine, running or not. Of several with one slug the oldest has the plain name, and
// the others carry the start of their identifiers.
QString sshAlias(const QUuid& vmID, const QList<VMMachineSpec>& machines);
QHash<QUuid, QString> sshAliases(const QList<VMMachineSpec>& machines);

struct SyncSummary {
    QString configPath;
    QStringList hostAliases;
    QStringList refusedMachines; // names of those whose user or address can't stand in the file
    bool operator==(const SyncSummary&) const = default;
};

// Where this host reaches each machine's SSH server; a machine without one gets no entry.
using Endpoints = QHash<QUuid, Platform::GuestNetwork::Endpoint>;

struct Rendering {
    QByteArray content; // bytes, since the user's lines may be in any encoding
    QStringList aliases, refusedMachines;
};
Rendering renderManagedConfig(const QByteArray& existingContent, const QList<VMMachineSpec>& machines,
                              const Endpoints& endpoints);

// Throws Platform::Files::Error, and then the file is as it was. Not on the main thread.
SyncSummary syncToDisk(const QList<VMMachineSpec>& machines, const Endpoints& endpoints, const QString& configPath);

} // namespace VMSSHConfigSyncEngine
