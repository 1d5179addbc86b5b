/*
 * Copies the studio's state into plain records for phones: the host with its bridge, the list of
 * machines, and one machine's console. All functions take the studio as const and build their
 * records anew on each call, so a reply shows the moment it was made. Enumerations leave as their
 * raw values, and sizes that the studio holds in bytes are scaled down to whole units.
 */
#include "VexoVM/Controller/Phones/MobileSummaries.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace MobileSummaries {

MobileHostSnapshot hostSnapshot(const VMStudioViewModel& studio) {
    const HostVirtualizationCapabilities& host = *studio.hostCapabilities;
    const VMMobileBridgeServer& bridge = studio.phones().mobileBridge;
    // Taken once, so that the port and the addresses in the reply belong to the same moment.
    const MobileBridgeStatus status = bridge.currentStatus();
    // For the free storage, a negative count becomes 0, and the shift by 30 rounds down to whole
    // GiB: 1.9 GiB is sent as 1.
    return {.hostName = bridge.hostName,
            .appVersion = bridge.appVersion,
            .isAppleSilicon = host.isAppleSilicon,
            .coreTopology = host.coreTopologyLabel(),
            .hostMemoryGB = host.hostMemoryGB(),
            .allocatedRunningRAMGB = studio.allocatedRunningRAMGB(),
            .runningVMCount = studio.runningCount(),
            .totalVMCount = studio.machines->size(),
            .storageFreeGB = std::max<qint64>(host.storageFreeBytes, 0) >> 30,
            .rosettaAvailable = host.rosettaLinuxAvailable,
            .bridgePort = status.port,
            .lanAddresses = status.lanAddresses,
            .timestampISO = QDateTime::currentDateTimeUtc()};
}

static MobileVMSummary summaryOf(const VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // One copy serves the state, both labels, the flags and the address, so they can't contradict
    // each other within a summary.
    const VMRuntimeStatus status = studio.status(machine.id);
    QList<MobileVMPortForwardDTO> forwards;
    // Disabled rules are sent as well, with their flag, so the phone can show them as such.
    for (const VMPortForwardRule& rule : machine.portForwards)
        forwards.append({rule.label, rule.hostPort, rule.guestPort, rule.enabled});
    return {.id = machine.id,
            .name = machine.name,
            .guestOS = Platform::rawValue(machine.guestOS),
            .guestOSBadge = facts(machine.guestOS).shortBadge,
            .architecture = Platform::rawValue(machine.architecture),
            .cpuCount = machine.cpuCount,
            .memoryGB = machine.memoryGB,
            .diskSizeGB = machine.diskSizeGB,
            .allocatedDiskMB = studio.allocatedDiskBytes(machine.id) >> 20,
            .state = Platform::rawValue(status.state),
            .stateLabelEN = facts(status.state).labelEN,
            .stateLabelTR = facts(status.state).labelTR,
            .isBurner = status.isBurnerSession,
            .isHeadless = status.isHeadless,
            .guestIP = status.guestIPAddress,
            .hasHibernatedState = studio.runStates.hasSavedMemory(machine.id),
            .snapshotCount = machine.snapshots.size(),
            .guestToolsConnected = studio.guests().connectedGuestToolsVMIDs.contains(machine.id),
            .sshUsername = machine.sshUsername,
            .portForwards = forwards,
            .tags = machine.tags};
}

QList<MobileVMSummary> listVMs(const VMStudioViewModel& studio) {
    QList<MobileVMSummary> summaries;
    for (const VMMachineSpec& machine : *studio.machines) summaries.append(summaryOf(studio, machine));
    return summaries;
}

static MobileExecLogEntry entryOf(const VMGuestExecResult& result) {
    QStringList output{result.standardOutput, result.standardError};
    // Drops empty parts before joining, so that a command which wrote only to standard error
    // doesn't begin with a blank line.
    output.removeAll(QString());
    return {result.id, result.command, output.join(u'\n'), result.exitCode, result.executedAt};
}

// An unknown machine gives no snapshot at all, as distinct from one with an empty tail for a
// machine that has no serial output.
std::optional<MobileConsoleSnapshot> consoleSnapshot(const VMStudioViewModel& studio, QUuid id) {
    const auto machine = studio.machine(id);
    if (!machine) return {};
    const VMRuntimeStatus status = studio.status(id);
    // Keeps the last 16,000 UTF-16 units, which bounds the size of the reply.
    QString tail = studio.serialBuffers.value(id).right(16'000);
    // The cut can fall inside a surrogate pair and leave its second half in front. That half alone
    // is no valid character, so it is dropped and the tail is 15,999 units long.
    if (!tail.isEmpty() && tail.front().isLowSurrogate()) tail.remove(0, 1);
    QList<MobileExecLogEntry> logs;
    // At most the first fifteen entries of the log are sent; mid copes with shorter lists.
    for (const VMGuestExecResult& result : studio.guests().guestExecLogs.value(id).mid(0, 15))
        logs.append(entryOf(result));
    return MobileConsoleSnapshot{id,   machine->name, Platform::rawValue(status.state), status.guestIPAddress,
                                 tail, logs};
}

} // namespace MobileSummaries
