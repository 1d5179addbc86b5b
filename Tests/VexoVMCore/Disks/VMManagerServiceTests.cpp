#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include <QProcess>

namespace {

TEST(VMManagerService, NamesAreReadableInFolders) {
    const struct {
        const char *name, *slug;
    } cases[] = {
        {"My VM!!", "my-vm"},
        {"  Ubuntu 24.04 LTS ", "ubuntu-24-04-lts"},
        {"Çalışma Makinesi", "çalışma-makinesi"},
        {"İSTANBUL", "istanbul"},
        {"___", "___"},
        {"!!!", "vm"},
        {"🚀🚀", "vm"},
        {"../../etc", "etc"},
        {"Ubuntu---Server", "ubuntu-server"},
        {"12345678901234567890123456789012345678901234567890", "123456789012345678901234567890123456"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(VMManagerService::sanitizeBundleSlug(QString::fromUtf8(c.name)), QString::fromUtf8(c.slug));
}

TEST(VMManagerService, ANewMachineFitsItsHostAndItsGuest) {
    const QTemporaryDir root;
    const HostVirtualizationCapabilities host{
        .minAllowedCPUCount = 1, .maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 24ull << 30};
    VMMachineSpec windows = VMMachineSpec::forGuest(VMGuestOS::windows);
    windows.name = QStringLiteral(" \n");
    windows.sshUsername.clear();
    windows.cpuCount = 64;
    windows.memoryGB = 32;
    windows.diskSizeGB = 2;
    windows.maxAutoExpandDiskGB = 9999;
    windows.displayWidth = 640;
    windows.enableNestedVirtualization = true;
    const auto made = VMManagerService::createMachine(windows, root.filePath(QStringLiteral("new")), host);
    EXPECT_EQ(made.name, QStringLiteral("Windows VM"));
    EXPECT_EQ(QFileInfo(made.bundlePath).fileName(),
              QStringLiteral("windows-vm-%1.vexovm").arg(made.id.toString(QUuid::WithoutBraces).left(6)));
    EXPECT_EQ(Machine::contents(made.bundlePath).keys(), QStringList{QStringLiteral("disk.img")});
    EXPECT_EQ(Engine::logicalFileSizeBytes(made.diskImagePath()), 4ll << 30);
    EXPECT_EQ(std::tuple(made.cpuCount, made.memoryGB, made.diskSizeGB, made.maxAutoExpandDiskGB, made.displayWidth),
              std::tuple(8, 24, 4, 4096, 800));
    EXPECT_FALSE(made.enableRosettaForLinux || made.enableRosettaCaching || made.enableNestedVirtualization);
    EXPECT_EQ(made.bootMode, VMBootMode::efi);
    EXPECT_EQ(made.sshUsername, QStringLiteral("user"));

    VMMachineSpec mac = VMMachineSpec::forGuest(VMGuestOS::macOS);
    mac.architecture = VMArchitecture::x86_64QEMU;
    mac.storageBus = VMStorageBusType::nvme;
    mac.enableSecureBoot = true;
    mac.diskSizeGB = 10000;
    const auto second = VMManagerService::createMachine(mac, root.path(), {.maxAllowedCPUCount = 1});
    EXPECT_EQ(std::tuple(second.architecture, second.storageBus, second.enableSecureBoot, second.bootMode),
              std::tuple(VMArchitecture::arm64Native, VMStorageBusType::virtioBlock, false, VMBootMode::macOS));
    EXPECT_EQ(std::tuple(second.memoryGB, second.diskSizeGB), std::tuple(2, 4096));
}

TEST(VMManagerService, ACloneHasTheDisksAndNoneOfThePast) {
    Machine machine;
    auto& spec = machine.spec;
    for (int i = 0; i < 2; ++i)
        spec.extraDisks.append(Engine::createSecondaryDisk(machine.claim(), spec, QStringLiteral("Data"), 1, false));
    QFile::remove(spec.extraDiskPath(spec.extraDisks[1]));
    for (const QString& file : {spec.savedStatePath(), spec.machineIdentifierPath(), spec.efiVariableStorePath()})
        Machine::write(file, 0, "x");
    spec.snapshots.append(Engine::createSnapshot(machine.claim(), spec, {}, {}));
    spec.autoExpandDisk = false;
    spec.maxAutoExpandDiskGB = 8;
    spec.isLocked = true;
    spec.portForwards = {{.id = QUuid::createUuid(), .guestPort = 80}};
    const auto clone =
        VMManagerService::cloneMachine(machine.claim(Use::cloning), spec, QStringLiteral("Copy"), machine.root())
            .machine;
    EXPECT_EQ(Machine::contents(clone.bundlePath).keys(),
              (QStringList{QStringLiteral("Disks"), QStringLiteral("Disks/") + spec.extraDisks[0].filename,
                           QStringLiteral("disk.img"), QStringLiteral("efi-nvram.bin")}));
    EXPECT_EQ(clone.extraDisks, spec.extraDisks);
    EXPECT_TRUE(clone.snapshots.isEmpty() && clone.autoExpandDisk && !clone.isLocked);
    EXPECT_EQ(clone.maxAutoExpandDiskGB, 256);
    EXPECT_NE(clone.portForwards.value(0).id, spec.portForwards[0].id) << "a plug-in would take it for its own";
}

TEST(VMManagerService, DeletesMachinesAndNothingElse) {
    Machine machine;
    VMManagerService::deleteMachineBundle(machine.claim(Use::deleting), machine.spec);
    VMManagerService::deleteMachineBundle(machine.claim(Use::deleting), machine.spec);
    EXPECT_TRUE(QDir(machine.root()).isEmpty());
    machine.spec.bundlePath = machine.root();
    EXPECT_THROW(VMManagerService::deleteMachineBundle(machine.claim(Use::deleting), machine.spec),
                 Platform::Files::Error);
    EXPECT_TRUE(QFileInfo::exists(machine.root()));
}

TEST(VMManagerService, DeletingALinkedBundleLeavesWhatItLeadsTo) {
    const Machine machine;
    const QString elsewhere = machine.folder.filePath(QStringLiteral("Documents"));
    QDir().rename(machine.spec.bundlePath, elsewhere);
    QFile::link(elsewhere, machine.spec.bundlePath);
    const auto before = Machine::contents(elsewhere);
    VMManagerService::deleteMachineBundle(machine.claim(Use::deleting), machine.spec);
    EXPECT_FALSE(QFileInfo(machine.spec.bundlePath).isSymLink());
    EXPECT_EQ(Machine::contents(elsewhere), before);
}

TEST(VMManagerService, SweepingLeavesWhatOnlyLooksUnfinishedAndWhatAnotherComputerIsMaking) {
    const Machine machine;
    Machine::write(machine.root() + QStringLiteral("/.unfinished-thesis/text"), 0, "mine");
    Machine::write(machine.root() + u'/' + Machine::unfinished(false) + QStringLiteral("/disk.img"), 0, "half");
    const auto before = Machine::contents(machine.root());
    const QString former = machine.root() + QStringLiteral("/.unfinished-0123abcd77-AbCdEf"); // nobody's any more
    for (const QString& folder : {machine.root() + u'/' + Machine::unfinished(), former})
        Machine::write(folder + QStringLiteral("/disk.img"), 0, "half");
    QProcess::execute("touch", {"-d", "2 months ago", former});
    Engine::sweepUnrecordedFiles(machine.root(), {machine.spec});
    EXPECT_EQ(Machine::contents(machine.root()), before);
}

} // namespace
