#include "VexoVMCore/Disks/DiskImages.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>
#include <fcntl.h>

namespace DiskAndAPFSSnapshotEngine {

void createSparseRawDisk(const QString& path, qint64 sizeGB) {
    if (sizeGB < 1 || sizeGB > largestGB) throw VMDiskError::invalidSize(sizeGB);
    Platform::Files::makeFolder(QFileInfo(path).absolutePath());
    OwnFiles::New file(path, Unrecorded::unfinishedName());
    if (::ftruncate(file.descriptor(), sizeGB << 30) != 0)
        throw VMDiskError::sparseCreationFailed(Platform::systemError());
    file.sync();
    file.commit();
}

void expandSparseRawDisk(const VMMachineClaim& claim, const QString& path, qint64 newSizeGB) {
    claim.mustCover(path);
    if (!OwnFiles::exists(path)) throw VMDiskError::sourceDiskMissing(path);
    const qint64 currentGB = qMax(logicalFileSizeBytes(path) >> 30, 1);
    if (newSizeGB <= currentGB) throw VMDiskError::shrinkNotSupported(currentGB, newSizeGB);
    if (newSizeGB > largestGB) throw VMDiskError::invalidSize(newSizeGB);
    const Platform::Descriptor file = OwnFiles::open(path, O_RDWR);
    if (!file || ::ftruncate(file.get(), newSizeGB << 30) != 0)
        throw VMDiskError::sparseCreationFailed(Platform::systemError());
}

qint64 logicalFileSizeBytes(const QString& path) { return SparseFile::size(path).logical; }
qint64 actualAllocatedBytes(const QString& path) { return SparseFile::size(path).allocated; }

static qint64 inGB(qint64 bytes) { return (bytes + (1 << 30) - 1) >> 30; }
qint64 sizeInGB(const QString& disk) { return inGB(logicalFileSizeBytes(disk)); }

std::optional<qint64> leftOfCutOff(const VMMachineSpec& machine, const QString& disk, qint64 sizeGB) {
    const qint64 left = logicalFileSizeBytes(disk), whole = machine.diskBytes.value(machine.placeInBundle(disk));
    const QFileInfo file(disk);
    const bool isKnown = left > 0 || (file.isFile() && file.size() == 0); // a full drive gets empty files
    // An earlier version may have put a smaller disk there since: it changes the size in GB only.
    const bool isCutOff = whole > 0 && whole <= sizeGB << 30 ? left < whole : inGB(left) < sizeGB;
    return isKnown && isCutOff ? std::optional(left) : std::nullopt;
}

QStringList fitToCutOffDisks(VMMachineSpec& machine) {
    if (!Platform::driveAnswers(QFileInfo(machine.bundlePath).path())) return {};
    QStringList cutOff;
    QMap<QString, qint64> bytes;
    const auto note = [&](const QString& path, bool isWhole) {
        const QString place = machine.placeInBundle(path);
        const qint64 now = isWhole ? logicalFileSizeBytes(path) : 0;
        if (const qint64 size = now > 0 ? now : machine.diskBytes.value(place)) bytes[place] = size; // it may be away
    };
    const auto fit = [&](const QString& path, qint64& recordedGB) {
        if (const auto left = leftOfCutOff(machine, path, recordedGB)) {
            const QString leftGB = QString::number(double(*left * 100 >> 30) / 100); // never as much as there was
            cutOff << vexoText("{0} ({1} of {2} GB left)", "{0} ({2} GB'ın {1} GB'ı kaldı)",
                               {QFileInfo(path).fileName(), leftGB, recordedGB});
            recordedGB = inGB(*left);
        }
        note(path, true);
    };
    // 4 GB are the least that a new record says.
    if (const QString disk = machine.diskImagePath();
        machine.diskSizeGB > 4 || machine.diskBytes.value(machine.placeInBundle(disk)) > 0)
        fit(disk, machine.diskSizeGB);
    else
        note(disk, true);
    const auto ifItsOwn = [](const auto& look) {
        try {
            look();
        } catch (const Platform::Files::Error&) {
            // Its name leads out of the machine's folder: it isn't the machine's.
        }
    };
    for (VMExtraDisk& disk : machine.extraDisks) ifItsOwn([&] { fit(machine.extraDiskPath(disk), disk.sizeGB); });
    for (const VMSnapshot& snapshot : machine.snapshots)
        ifItsOwn([&] { // who goes back to one that was cut off is asked then
            const QString disk = machine.snapshotFilePath(snapshot.diskCloneFilename);
            note(disk, !leftOfCutOff(machine, disk, snapshot.diskSizeGB));
        });
    machine.diskBytes = bytes;
    return cutOff;
}

static bool knowsHoles(const QString& folder) {
    try {
        return SparseFile::knowsHoles(
            OwnFiles::New(folder + QStringLiteral("/empty"), Unrecorded::unfinishedName()).descriptor());
    } catch (const Platform::Error&) {
        return false;
    }
}

std::optional<qint64> writtenBytes(const QString& disk) {
    const SparseFile::Size size = SparseFile::size(disk);
    if (size.allocated >= size.logical && size.logical > 0 && !knowsHoles(QFileInfo(disk).path())) return {};
    return size.allocated;
}

bool isBlank(const QString& disk) {
    Platform::mustAnswer(disk);
    if (!Platform::hasFile(disk)) return false; // it may be away
    if (const auto written = writtenBytes(disk)) return *written == 0;
    OwnFiles::File file(disk);
    if (!file.open(QFile::ReadOnly)) return false;
    const QByteArray start = file.read(1 << 20); // where partition tables, file systems and boot loaders begin
    return file.error() == QFile::NoError && SparseFile::isZero(start.constData(), start.size());
}

bool cloneFileAPFS(const QString& from, const QString& to, const VMDiskWork& work) {
    FileCopies copy;
    copy.add(from, to);
    copy.keep(work);
    copy.commit();
    return copy.sharesBlocks();
}

VMExtraDisk createSecondaryDisk(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                                qint64 sizeGB, bool readOnly) {
    claim.mustCover(machine.bundlePath);
    VMExtraDisk disk{.id = QUuid::createUuid(), .sizeGB = sizeGB, .readOnly = readOnly};
    disk.name = name.trimmed().isEmpty() ? QStringLiteral("Data Disk") : name;
    disk.filename = QStringLiteral("extra-%1.img").arg(disk.id.toString(QUuid::WithoutBraces).left(8));
    Platform::Files::makeFolder(machine.extraDisksDirectory()); // the mark lies in it too
    Unrecorded::mark({machine.extraDiskPath(disk)});
    createSparseRawDisk(machine.extraDiskPath(disk), sizeGB);
    return disk;
}

} // namespace DiskAndAPFSSnapshotEngine
