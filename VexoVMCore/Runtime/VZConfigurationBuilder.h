#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include "VexoVMCore/Machines/VMSharedFolder.h"
#include <QSizeF>

struct VMMachineSpec;

// Turns a machine's record into the hardware that its guest finds.
namespace VZConfigurationBuilder {

struct Run {
    QString workspaceOverride; // the folder that stands for the machine's own
    std::optional<Platform::SerialConsole> serialConsole;
    bool isBurnerSession = false;
    bool resumes = false; // a saved memory, which holds the kernel
};
// Waits for the disk. Gives the machine its identifier when it has none yet. Throws VZConfigError.
Platform::MachineConfiguration buildConfiguration(const VMMachineSpec& machine, const Run& run);

// Takes what isn't there out of the record, and returns its names: a link to a drive that is away, or an installer's
// disc that was moved. The guest starts without them.
QStringList dropAbsentDisks(VMMachineSpec& machine);

// Nothing for a machine that boots from its disks. Waits for the disk. Throws VZConfigError.
std::optional<Platform::LinuxKernel> linuxKernel(const VMMachineSpec& machine, bool mayBeGone = false);
// Those with a usable address. What a burner run writes to them goes into its workspace, and away with that.
QList<Platform::MachineDisk> networkDisks(const VMMachineSpec& machine, const QString& burnerWorkspace = {});

// By the name under which the guest sees them. A drive may come later. A burner run only reads them: nothing could undo
// what it writes there.
QList<Platform::SharedFolder> buildSharedDirectoryMap(const QList<VMSharedFolder>& folders,
                                                      bool isBurnerSession = false);
QList<Platform::SharedFolder> foldersThere(QList<Platform::SharedFolder> folders); // waits for the disk
QStringList absentFolders(const QList<VMSharedFolder>& folders);                   // the others
// Throws when a guest has put a link in the place of one. Returns how many are there. Waits for the disk.
int mustLieWhereChosen(const QList<Platform::SharedFolder>& folders);

struct ScanoutSize {
    qint64 width = 0, height = 0;
    bool isHiDPI = false;
    bool operator==(const ScanoutSize&) const = default;
};
// The guest's pixels for a display size as records hold it.
ScanoutSize resolvedScanoutPixelSize(qint64 width, qint64 height, bool retinaHiDPI);

// Secure Boot with the usual signatures, in the firmware of a machine at rest. These wait for the disk.
void enrollDefaultSecureBoot(const VMMachineSpec& machine);
void disableSecureBoot(const VMMachineSpec& machine);
bool isSecureBootEnabled(const VMMachineSpec& machine); // false also when that can't be read

bool canSaveMemory(const VMMachineSpec& machine); // QEMU can't save the state of an NVMe controller

} // namespace VZConfigurationBuilder
