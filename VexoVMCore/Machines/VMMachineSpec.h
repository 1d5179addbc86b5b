#pragma once
#include "Platform/Foundation/CurrentSecond.h"
#include "Platform/Foundation/Json.h"
#include "VexoVMCore/Machines/VMCloudInitConfig.h"
#include "VexoVMCore/Machines/VMDisks.h"
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMHardware.h"
#include "VexoVMCore/Machines/VMNetworkConditionProfile.h"
#include "VexoVMCore/Machines/VMPendingSetup.h"
#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include "VexoVMCore/Machines/VMSharedFolder.h"
#include "VexoVMCore/Machines/VMSnapshot.h"

// A PC that should start a kernel, but isn't for Linux, never did: its guest was installed under a BIOS. Its file says
// so still, and whoever reads the record finds it as studioBIOS.
template<> struct Json::Coder<VMBootMode> {
    static QJsonValue write(VMBootMode mode);
    static VMBootMode read(const QJsonValue& json);
};

// Everything that is remembered of one guest machine. The defaults here are those of a stored record's absent fields;
// a new machine starts from forGuest() and ends with normalize().
struct VMMachineSpec {
    QUuid id;
    QString name;
    VMGuestOS guestOS = VMGuestOS::linux;
    VMArchitecture architecture = VMArchitecture::arm64Native;
    VMBootMode bootMode = VMBootMode::efi;
    QString distroLabel;
    qint64 cpuCount = 1, memoryGB = 1, diskSizeGB = 4;
    qint64 displayWidth = 1920, displayHeight = 1200;
    bool retinaHiDPI = true;
    VMNetworkMode networkMode = VMNetworkMode::nat;
    std::optional<QString> bridgedInterfaceID;
    QString macAddress;
    bool enableAudio = true;
    bool enableClipboardSync = true;
    bool enableRosettaForLinux = true;
    bool enableRosettaCaching = true;
    bool enableNestedVirtualization = false;
    bool enableSerialConsole = true;
    bool enableUSBController = true;
    bool enableSecureBoot = false;
    VMStorageBusType storageBus = VMStorageBusType::virtioBlock;
    VMDiskIOProfile diskIOProfile = VMDiskIOProfile::balanced;
    bool autoExpandDisk = true;
    qint64 maxAutoExpandDiskGB = 256;
    bool autoReclaimSSDOnShutdown = true;
    bool headlessByDefault = false;
    bool pendingAutoGrowPartition = false; // its disk has grown, and its guest has yet to use that
    bool autoRouteThroughTorOnBoot = false;
    QString torPreferredExitCountry;
    std::optional<QString> isoInstallerPath, linuxKernelPath, linuxInitrdPath;
    QString linuxKernelCmdline = QStringLiteral("console=hvc0 root=/dev/vda1 rw");
    std::optional<VMCloudInitConfig> cloudInit;
    std::optional<QString> cloudInitSeedISOPath;
    std::optional<VMPendingSetup> pendingSetup;
    QList<VMExtraDisk> extraDisks;
    QList<VMNetworkBlockDisk> nbdDisks;
    QList<VMPortForwardRule> portForwards;
    QList<VMSharedFolder> sharedFolders;
    QList<VMSnapshot> snapshots;
    std::optional<QUuid> activeSnapshotID;
    qint64 maxAutoSnapshots = 10;
    qint64 smartGuardIntervalMinutes = 0; // 0: off
    qint64 smartGuardMaxSnapshots = 5;
    bool isLocked = false;
    bool excludeFromTimeMachine = false;
    bool autoStartOnAppLaunch = false;
    VMNetworkConditionProfile networkConditionProfile = VMNetworkConditionProfile::unlimited;
    QStringList tags;
    QString bundlePath;
    QString sshUsername = QStringLiteral("ubuntu");
    QDateTime createdAt;
    std::optional<QDateTime> lastBootedAt;
    bool hasCardBehindBridge = false; // an imported system knows its network card by that place
    bool cameByLink = false;          // and nobody has agreed to start it yet
    QMap<QString, qint64> diskBytes;  // of each disk when it was last seen whole, by its place in the machine's folder
    QString notes;
    bool operator==(const VMMachineSpec&) const = default;

    // A new record with its own identifier and MAC address, and the sizes usual for such a guest.
    static VMMachineSpec forGuest(VMGuestOS guestOS);
    // Such a PC runs in a window of QEMU's own, all others in the studio's. The record alone decides, on any host.
    bool hasLegacyBIOS() const {
        return architecture == VMArchitecture::x86_64QEMU && bootMode == VMBootMode::legacyBIOS;
    }
    // A PC with a SATA disk also gets a network card that its guest knows without drivers for VirtIO.
    bool lacksVirtIO() const {
        return architecture == VMArchitecture::x86_64QEMU && storageBus == VMStorageBusType::sata;
    }
    // Such a guest sees the first of its shared folders as a read-only disk; others mount them all by VirtioFS.
    bool seesFolderAsDisk() const {
        return hasLegacyBIOS() || (architecture == VMArchitecture::x86_64QEMU && guestOS != VMGuestOS::linux);
    }
    // Brings a new record within what a machine can be.
    void normalize();
    // What is stored or handed on carries no password once the seed image holds it.
    void forgetUsedPassword();
    void giveUpPendingImage(); // another disc or disk takes its place

    static QString generateLocalMACAddress();
    static QStringList parseTags(const QString& text);

    // The machine's own files.
    QString diskImagePath() const { return bundlePath + QStringLiteral("/disk.img"); }
    QString efiVariableStorePath() const { return bundlePath + QStringLiteral("/efi-nvram.bin"); }
    QString x86VariableStorePath() const { return bundlePath + QStringLiteral("/qemu-edk2-vars.fd"); }
    QString firmwareVariablesPath() const { // the one of these that its firmware uses
        return architecture == VMArchitecture::x86_64QEMU ? x86VariableStorePath() : efiVariableStorePath();
    }
    QString macAuxiliaryStoragePath() const { return bundlePath + QStringLiteral("/macos-aux.img"); }
    QString macHardwareModelPath() const { return bundlePath + QStringLiteral("/macos-hardware-model.bin"); }
    QString machineIdentifierPath() const { return bundlePath + QStringLiteral("/machine-id.bin"); }
    QString savedStatePath() const { return bundlePath + QStringLiteral("/saved-state.vzvmsave"); }
    QString extraDisksDirectory() const { return bundlePath + QStringLiteral("/Disks"); }
    QString snapshotsDirectory() const { return bundlePath + QStringLiteral("/Snapshots"); }
    // File names in records may come from a stranger's archive: these throw Platform::Files::Error for any that would
    // lead out of the folder.
    QString extraDiskPath(const VMExtraDisk& disk) const;
    QString snapshotFilePath(const QString& filename) const;
    QString placeInBundle(const QString& file) const { return file.mid(bundlePath.size() + 1); }

    quint64 memoryBytes() const;
    qint64 diskSizeBytes() const;
    QString diskBusName() const;     // where the guest finds its primary disk
    bool hasHibernatedState() const; // looks at the disk
    // To disks that others may write to as well: its memory fits them only as long as nobody did.
    bool writesToNetworkDisks() const { return !std::ranges::all_of(nbdDisks, &VMNetworkBlockDisk::readOnly); }

    // What a guest's saved memory depends on: it goes on only on the hardware that these made. Whatever locks them, or
    // keeps them with a memory, asks here. (Disks have their own say, and a saved display returns by itself.)
    static void hardwareFields(auto& f) {
        using M = VMMachineSpec;
        f.required("guestOS", &M::guestOS);
        f.field("architecture", &M::architecture);
        f.field("bootMode", &M::bootMode, [](const M& m) { return usualBootMode(m.guestOS); });
        f.required("cpuCount", &M::cpuCount);
        f.required("memoryGB", &M::memoryGB);
        f.field("networkMode", &M::networkMode);
        f.field("enableAudio", &M::enableAudio);
        f.field("enableSerialConsole", &M::enableSerialConsole);
        f.field("storageBus", &M::storageBus);
        f.field("diskIOProfile", &M::diskIOProfile);
        f.field("hasCardBehindBridge", &M::hasCardBehindBridge);
    }
    QJsonObject hardware() const;
    void setHardware(const QJsonObject& hardware); // throws Json::Error
    template<class T> static bool isHardware(T VMMachineSpec::*field) {
        FieldSearch<T> search{field};
        hardwareFields(search);
        return search.found;
    }

    static void fields(auto& f) {
        using M = VMMachineSpec;
        f.required("id", &M::id);
        f.required("name", &M::name);
        hardwareFields(f);
        f.field("distroLabel", &M::distroLabel, [](const M& m) { return facts(m.guestOS).displayName; });
        f.required("diskSizeGB", &M::diskSizeGB);
        f.field("displayWidth", &M::displayWidth);
        f.field("displayHeight", &M::displayHeight);
        f.field("retinaHiDPI", &M::retinaHiDPI);
        f.field("bridgedInterfaceID", &M::bridgedInterfaceID);
        f.field("macAddress", &M::macAddress, [](const M&) { return generateLocalMACAddress(); });
        f.field("enableClipboardSync", &M::enableClipboardSync);
        f.field("enableNestedVirtualization", &M::enableNestedVirtualization);
        f.field("enableRosettaForLinux", &M::enableRosettaForLinux);
        f.field("enableRosettaCaching", &M::enableRosettaCaching);
        f.field("enableUSBController", &M::enableUSBController);
        f.field("enableSecureBoot", &M::enableSecureBoot);
        f.field("autoExpandDisk", &M::autoExpandDisk);
        f.field("maxAutoExpandDiskGB", &M::maxAutoExpandDiskGB,
                [](const M& m) { return qMax<qint64>(m.diskSizeGB, 256); });
        f.field("autoReclaimSSDOnShutdown", &M::autoReclaimSSDOnShutdown);
        f.field("headlessByDefault", &M::headlessByDefault);
        f.field("pendingAutoGrowPartition", &M::pendingAutoGrowPartition);
        f.field("autoRouteThroughTorOnBoot", &M::autoRouteThroughTorOnBoot);
        f.field("torPreferredExitCountry", &M::torPreferredExitCountry);
        f.field("isoInstallerPath", &M::isoInstallerPath);
        f.field("linuxKernelPath", &M::linuxKernelPath);
        f.field("linuxInitrdPath", &M::linuxInitrdPath);
        f.field("linuxKernelCmdline", &M::linuxKernelCmdline);
        f.field("cloudInit", &M::cloudInit);
        f.field("cloudInitSeedISOPath", &M::cloudInitSeedISOPath);
        f.field("pendingSetup", &M::pendingSetup);
        f.field("extraDisks", &M::extraDisks);
        f.field("nbdDisks", &M::nbdDisks);
        f.field("portForwards", &M::portForwards);
        f.field("sharedFolders", &M::sharedFolders);
        f.field("snapshots", &M::snapshots);
        f.field("activeSnapshotID", &M::activeSnapshotID);
        f.field("maxAutoSnapshots", &M::maxAutoSnapshots);
        f.field("smartGuardIntervalMinutes", &M::smartGuardIntervalMinutes);
        f.field("smartGuardMaxSnapshots", &M::smartGuardMaxSnapshots);
        f.field("isLocked", &M::isLocked);
        f.field("excludeFromTimeMachine", &M::excludeFromTimeMachine);
        f.field("autoStartOnAppLaunch", &M::autoStartOnAppLaunch);
        f.field("networkConditionProfile", &M::networkConditionProfile);
        f.field("tags", &M::tags);
        f.required("bundlePath", &M::bundlePath);
        f.field("sshUsername", &M::sshUsername);
        f.field("createdAt", &M::createdAt, [](const M&) { return Platform::currentSecond(); });
        f.field("lastBootedAt", &M::lastBootedAt);
        f.field("cameByLink", &M::cameByLink);
        f.field("diskBytes", &M::diskBytes);
        f.field("notes", &M::notes);
        f.then([](M& m) { m.afterReading(); });
    }

private:
    template<class T> struct FieldSearch {
        T VMMachineSpec::*wanted;
        bool found = false;
        template<class M> void field(const char*, M VMMachineSpec::*member, auto&&...) {
            if constexpr (std::same_as<M, T>) found |= member == wanted;
        }
        template<class M> void required(const char* key, M VMMachineSpec::*member) { field(key, member); }
    };

    static VMBootMode usualBootMode(VMGuestOS guestOS);
    void afterReading();
    void boundNumbers(); // so that nothing computed from a stranger's record overflows
};
