#pragma once
#include "VexoVMCore/Machines/VMArchitecture.h"
#include <QList>
#include <QString>
#include <optional>

struct BridgedInterfaceInfo {
    QString id, localizedDisplayName;
    bool operator==(const BridgedInterfaceInfo&) const = default;
};

inline constexpr qint64 mostLegacyProcessors = 8;

// What the host offers its machines.
struct HostVirtualizationCapabilities {
    bool isAppleSilicon = false;
    qint64 hostCPUCount = 1;
    qint64 performanceCoreCount = 0, efficiencyCoreCount = 0; // 0: not known
    quint64 hostPhysicalMemoryBytes = 0, hostMemoryUsedBytes = 0;
    qint64 storageFreeBytes = 0;      // where the machines are stored
    bool storageSharesBlocks = false; // there, a copy of a disk takes no time and no space
    bool storageFreesHoles = false;   // and compacting a disk gives space back
    qint64 minAllowedCPUCount = 1, maxAllowedCPUCount = 1;
    quint64 minAllowedMemoryBytes = 0, maxAllowedMemoryBytes = 0;
    QString rosettaLinuxStatus;
    bool rosettaLinuxAvailable = false;
    bool supportsMacOSGuests = false;
    bool supportsNestedVirtualization = false;
    bool supportsSecureBoot = false;
    bool hasVirtualizationEntitlement = false;
    std::optional<QString> qemuImgPath, qemuX86Path, qemuARM64Path;
    bool hasCompanionCLI = false; // the command-line tool, which is installed by itself
    QList<BridgedInterfaceInfo> bridgedInterfaces;
    QString allowBridges; // the command that lets QEMU use them; empty where it may
    bool operator==(const HostVirtualizationCapabilities&) const = default;

    qint64 hostMemoryGB() const { return qint64(hostPhysicalMemoryBytes >> 30); }
    double hostMemoryUsedFraction() const;
    qint64 recommendedMaxCPUCount() const { return qMax(hostCPUCount - 2, 1); }
    qint64 recommendedMaxMemoryGB() const { return qMax(hostMemoryGB() * 3 / 4, 2); }
    QString coreTopologyLabel() const;                    // "10c (4P+6E)"
    bool runsNatively(VMArchitecture architecture) const; // else its processor is emulated, many times slower
    bool hasQEMU(VMArchitecture architecture) const;
};
