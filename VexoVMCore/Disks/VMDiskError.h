#pragma once
#include "Platform/Foundation/DebianPackages.h"
#include "Platform/Foundation/Error.h"

// Why an operation on a machine's disks, snapshots or archives failed.
class VMDiskError : public Platform::Error {
public:
    enum class Kind {
        invalidSize,
        shrinkNotSupported,
        sparseCreationFailed,
        sourceDiskMissing,
        cloneFailed,
        conversionFailed,
        qemuImgNotInstalled
    };
    Kind kind;

    static VMDiskError invalidSize(qint64 sizeGB) {
        return {Kind::invalidSize, QStringLiteral("Invalid virtual disk size: %1 GB.").arg(sizeGB)};
    }
    static VMDiskError shrinkNotSupported(qint64 currentGB, qint64 requestedGB) {
        return {Kind::shrinkNotSupported, QStringLiteral("Cannot shrink disk from %1 GB to %2 GB — expanding only "
                                                         "preserves guest partition safety.")
                                              .arg(currentGB)
                                              .arg(requestedGB)};
    }
    static VMDiskError sparseCreationFailed(const QString& message) {
        return {Kind::sparseCreationFailed, QStringLiteral("Failed to create sparse disk image: ") + message};
    }
    static VMDiskError sourceDiskMissing(const QString& path) {
        return {Kind::sourceDiskMissing, QStringLiteral("Virtual disk image not found at %1.").arg(path)};
    }
    static VMDiskError cloneFailed(const QString& message) {
        return {Kind::cloneFailed, QStringLiteral("Clone/snapshot failed: ") + message};
    }
    static VMDiskError conversionFailed(const QString& message) {
        return {Kind::conversionFailed, QStringLiteral("Disk image operation failed: ") + message};
    }
    static VMDiskError qemuImgNotInstalled() {
        return {Kind::qemuImgNotInstalled, QStringLiteral("qemu-img was not found. Install it (`%1`) to convert "
                                                          "QCOW2/VHDX/VMDK disks.")
                                               .arg(Platform::DebianPackages::install("qemu-utils"))};
    }

private:
    VMDiskError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
};
