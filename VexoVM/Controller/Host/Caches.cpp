// What lies on the disk and takes time to find out, for whoever shows it.
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Host/USBDeviceInventoryProbe.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"

namespace {

// What one background pass finds out about the machines, keyed by machine id. The worker fills
// these plain containers only, and measureDisks carries them over into the studio's state once the
// pass is done.
struct DiskFacts {
    QHash<QUuid, qint64> allocatedBytes, primaryBytes, diskSizeGB;
    QSet<QUuid> hibernated, secureBoot, missingInstaller, away;
    QHash<QUuid, QStringList> cutOff;
    QHash<QUuid, QMap<QString, qint64>> diskBytes;
};

// Works on the list it is handed and touches nothing of the studio, as measureDisks runs it in the
// background.
DiskFacts measure(const QList<VMMachineSpec>& machines) {
    DiskFacts facts;
    for (const auto& machine : machines) {
        // Asked before any file of the machine is looked at. A machine whose drive stays silent
        // skips the rest of the pass and so has no entry in allocatedBytes or primaryBytes.
        if (!Platform::driveAnswers(QFileInfo(machine.bundlePath).path())) {
            // measureDisks counts these zeros to set isADiskAway, and its test for sizeGB > 0
            // keeps them out of the machine's record.
            facts.diskSizeGB[machine.id] = 0; // as if it were away
            facts.away += machine.id;
            continue;
        }
        qint64 bytes = DiskAndAPFSSnapshotEngine::actualAllocatedBytes(machine.diskImagePath());
        facts.primaryBytes[machine.id] = bytes;
        facts.diskSizeGB[machine.id] = DiskAndAPFSSnapshotEngine::sizeInGB(machine.diskImagePath());
        for (const auto& disk : machine.extraDisks) {
            try {
                bytes += DiskAndAPFSSnapshotEngine::actualAllocatedBytes(machine.extraDiskPath(disk));
            } catch (const Platform::Files::Error&) {
                // Its name leads out of the machine's folder: it isn't the machine's.
            }
        }
        // The first disk and the extra ones together: with 20 GB in the first and 5 and 1 GB in
        // two others, this is 26 GB while primaryBytes stays at 20.
        facts.allocatedBytes[machine.id] = bytes;
        // A copy, because machine is const and the diskBytes wanted below are those that stand in
        // the spec after fitToCutOffDisks.
        VMMachineSpec left = machine;
        if (const QStringList disks = DiskAndAPFSSnapshotEngine::fitToCutOffDisks(left); !disks.isEmpty())
            facts.cutOff[machine.id] = disks;
        facts.diskBytes[machine.id] = left.diskBytes;
        // No answer puts the machine among those away, and measureDisks then keeps what was last
        // known. Only a plain false says that there is no saved memory.
        if (const auto hasMemory = hasMemoryOnDisk(machine); !hasMemory)
            facts.away += machine.id;
        else if (*hasMemory)
            facts.hibernated += machine.id;
        // An installer counts as missing only if its drive answers and the file isn't there. One
        // on a silent drive is left out.
        if (const QString disc = machine.isoInstallerPath.value_or(QString());
            !disc.isEmpty() && Platform::driveAnswers(disc) && !OwnFiles::exists(disc))
            facts.missingInstaller += machine.id;
        if (machine.guestOS != VMGuestOS::macOS && VZConfigurationBuilder::isSecureBootEnabled(machine))
            facts.secureBoot += machine.id;
    }
    return facts;
}

} // namespace

// The try covers the whole body, so the handler's return is the function's result. A bundle folder
// that isn't there gives no answer either, rather than false.
std::optional<bool> hasMemoryOnDisk(const VMMachineSpec& machine) try {
    return QFileInfo(machine.bundlePath).isDir() ? std::optional(machine.hasHibernatedState()) : std::nullopt;
} catch (const Platform::Files::Error&) { // its drive can't tell
    return {};
}

// The first request starts the measurement. Later ones only raise the number, which the running
// loop in measureDisks compares with what it has answered.
void VMStudioViewModel::refreshDiskAndHibernationCache() {
    if (++m->diskCacheRequests == 1) Platform::spawn(m->measureDisks());
}

// One measurement at a time. What was asked for in the meantime makes its result stale.
QCoro::Task<> VMStudioViewModel::Private::measureDisks() {
    DiskFacts facts;
    QList<VMMachineSpec> measured;
    // Request 1 starts a round with answered at 1. If two more come in meanwhile, 1 differs from
    // 3, and a second round with a fresh list answers them all at once.
    for (int answered = 0; answered != diskCacheRequests;) {
        answered = diskCacheRequests;
        // Kept beyond the loop: the code below compares the records with this copy to see which
        // have changed since.
        measured = *studio.machines;
        facts = co_await Platform::inBackground(measure, measured);
    }
    // No co_await lies between the loop's last test and this line, so no request from the same
    // thread is lost. From here on the next one starts a new measurement.
    diskCacheRequests = 0;
    // While this is set, each poll that gets its samples asks for another measurement, which is
    // how a returned drive is noticed.
    isADiskAway = std::ranges::count(facts.diskSizeGB, 0) > 0;
    studio.cachedAllocatedDiskBytes.setAll(facts.allocatedBytes);
    studio.cachedPrimaryDiskBytes.setAll(facts.primaryBytes);
    // Has to come before filesSay, which would otherwise get a set that lacks the machines whose
    // files couldn't be looked at.
    for (const QUuid& id : std::as_const(facts.away)) // it comes back as it went
        if (studio.runStates.hasSavedMemory(id)) facts.hibernated += id;
    studio.runStates.filesSay(facts.hibernated);
    studio.missingInstallerVMIDs.setAll(facts.missingInstaller);
    // The studio may have been killed between growing a disk and storing that it did. A record whose size has changed
    // during the measurement knows better.
    for (const auto& machine : measured)
        if (const qint64 sizeGB = facts.diskSizeGB.value(machine.id);
            sizeGB > 0 && !facts.cutOff.contains(machine.id) &&
            (sizeGB != machine.diskSizeGB || facts.diskBytes[machine.id] != machine.diskBytes))
            studio.updateMachine(machine.id, [&](VMMachineSpec& record) {
                if (record.diskSizeGB != machine.diskSizeGB || record.diskBytes != machine.diskBytes) return;
                // Compared before setDiskSize gets the new size. A disk of 80 GB with 64 in the
                // record sets the mark. One of 40 GB doesn't, but the |= leaves an earlier mark
                // standing.
                record.pendingAutoGrowPartition |= sizeGB > record.diskSizeGB;
                setDiskSize(record, sizeGB);
                record.diskBytes = facts.diskBytes[machine.id];
            });
    studio.secureBootEnabledVMIDs.setAll(facts.secureBoot);
    tellOfCutOffDisks(measured, facts.cutOff);
}

// Takes cutOff by value, since it strikes out machines before storing the rest.
void VMStudioViewModel::Private::tellOfCutOffDisks(const QList<VMMachineSpec>& measured,
                                                   QHash<QUuid, QStringList> cutOff) {
    // Taken before setAll, so that a disk which was already known to be cut off isn't warned of
    // again at each measurement.
    const auto before = cutOffDisks.all();
    for (const VMMachineSpec& machine : measured)
        if (const auto now = studio.machine(machine.id); !now || now->diskSizeGB != machine.diskSizeGB ||
                                                         now->extraDisks != machine.extraDisks ||
                                                         now->diskBytes != machine.diskBytes)
            cutOff.remove(machine.id); // its record has changed during the measurement
    cutOffDisks.setAll(cutOff);
    for (const VMMachineSpec& machine : measured)
        if (const QUuid id = machine.id; cutOff.contains(id) && !before.contains(id))
            studio.warn({.text = diskIsCutOff(machine.name, cutOff.value(id)), .machine = id, .holds = [this, id] {
                             // The warning lasts until a later measurement no longer lists the
                             // machine.
                             return cutOffDisks.contains(id);
                         }});
}

void VMStudioViewModel::refreshConnectedUSBDevices() {
    // The studio comes in as a parameter and not as a capture: the coroutine outlives this lambda,
    // and captures would be gone with it after the first wait.
    const auto list = [](VMStudioViewModel& studio) -> QCoro::Task<> {
        studio.connectedUSBDevices =
            co_await Platform::inBackground([] { return USBDeviceInventoryProbe::listConnectedUSBDevices(); });
    };
    Platform::spawn(list(*this));
}

void VMStudioViewModel::publishTelemetry() {
    const int running = runningCount();
    const auto number = [](qint64 value) { return QString::number(value); };
    VexoLiveActivityTile tile{
        .titleEN = "Virtual Machines", .titleTR = "Sanal Makineler", .symbolName = "desktopcomputer.and.macbook"};
    // The space at the end serves both branches: with two of five machines running the tile says
    // "2/5 Active", with none "5 Ready".
    const QString count = number(machines->size()) + u' ';
    if (running > 0) {
        tile.primaryMetric = number(running) + u'/' + count + vexoText("Active", "Aktif");
        tile.secondaryMetric = number(allocatedRunningRAMGB()) + " GB RAM · " +
                               number(runtimeController.portForwardEngine.totalActiveForwardCount()) + " fwd";
        tile.tone = VexoLiveActivityTile::Tone::active;
        tile.priority = 74;
    } else {
        tile.primaryMetric = count + vexoText("Ready", "Hazır");
        tile.secondaryMetric =
            number(hostCapabilities->hostCPUCount) + "c · " + number(hostCapabilities->hostMemoryGB()) + " GB";
        tile.priority = 28;
    }
    VexoSuiteTelemetryBus::shared().publishLiveTile(tile, false);
}
