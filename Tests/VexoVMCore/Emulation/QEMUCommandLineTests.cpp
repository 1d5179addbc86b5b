#include "Platform/Foundation/Files.h"
#include "Tests/Support/FakeHost.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include <gtest/gtest.h>

namespace {

using Engine = QEMUEmulationEngine;

VMMachineSpec machine() {
    VMMachineSpec machine;
    machine.id = QUuid::createUuid();
    machine.name = "Old, but = good";
    machine.guestOS = VMGuestOS::linux;
    machine.cpuCount = 2;
    machine.memoryGB = 4;
    machine.macAddress = "52:54:00:12:34:56";
    machine.bundlePath = "/vms/a,b";
    machine.enableAudio = false;
    return machine;
}

// What follows an option, each time that it is there.
QStringList values(const QStringList& arguments, const QString& option) {
    QStringList found;
    for (qsizetype i = 0; i + 1 < arguments.size(); ++i)
        if (arguments[i] == option) found += arguments[i + 1];
    return found;
}

TEST(QEMUCommandLine, SizesStayWithinWhatQEMUTakes) {
    const struct {
        qint64 processors, memoryGB;
        VMGuestOS guest;
        VMBootMode boot;
        QString smp, m;
    } cases[] = {{0, 0, VMGuestOS::linux, VMBootMode::efi, "1", "512"},
                 {12, 4, VMGuestOS::linux, VMBootMode::efi, "8", "4096"},
                 {2, 0, VMGuestOS::other, VMBootMode::legacyBIOS, "2", "256"},
                 {2, 0, VMGuestOS::other, VMBootMode::efi, "2", "512"}};
    for (const auto& test : cases) {
        VMMachineSpec spec = machine();
        spec.cpuCount = test.processors;
        spec.memoryGB = test.memoryGB;
        spec.guestOS = test.guest;
        spec.bootMode = test.boot;
        const QStringList arguments = Engine::buildArguments(spec, {});
        EXPECT_EQ(values(arguments, "-smp"), QStringList{test.smp});
        EXPECT_EQ(values(arguments, "-m"), QStringList{test.m});
    }
}

TEST(QEMUCommandLine, FirmwareNeedsUEFIAndItsCode) {
    VMMachineSpec spec = machine();
    const auto flash = [&](const Engine::CommandLineOptions& options) {
        return values(Engine::buildArguments(spec, options), "-drive").filter("pflash");
    };
    EXPECT_EQ(flash({.ovmfCodePath = "/f/code", .ovmfVarsPath = "/v,1/vars"}),
              (QStringList{"if=pflash,format=raw,readonly=on,file=/f/code", "if=pflash,format=raw,file=/v,,1/vars"}));
    EXPECT_EQ(flash({.ovmfCodePath = "/f/code"}).size(), 1);
    EXPECT_EQ(flash({.ovmfVarsPath = "/v/vars"}).size(), 0);
    spec.bootMode = VMBootMode::legacyBIOS;
    EXPECT_EQ(flash({.ovmfCodePath = "/f/code", .ovmfVarsPath = "/v/vars"}).size(), 0);
}

TEST(QEMUCommandLine, ACloudImageFindsItsSeedWithoutADiscDrive) {
    VMMachineSpec spec = machine();
    const auto attached = [&](const QString& path) {
        spec.cloudInitSeedISOPath = path;
        return values(Engine::buildArguments(spec, {}), "-drive").filter(path).join(u' ');
    };
    EXPECT_EQ(attached("/b/cidata-seed.iso"), "file=/b/cidata-seed.iso,format=raw,readonly=on,if=virtio");
    EXPECT_TRUE(attached("/b/unattend-win11.iso").contains("media=cdrom"));
}

TEST(QEMUCommandLine, NetworkFollowsTheRecord) {
    VMMachineSpec spec = machine();
    spec.networkMode = VMNetworkMode::bridged;
    EXPECT_EQ(values(Engine::buildArguments(spec, {.sharedNetwork = "dhcpstart=10.0.2.20"}), "-netdev"),
              QStringList{"user,id=vexonet0,dhcpstart=10.0.2.20"});
    spec.networkMode = VMNetworkMode::isolated;
    const QStringList arguments = Engine::buildArguments(spec, {});
    EXPECT_EQ(values(arguments, "-nic"), QStringList{"none"});
    EXPECT_FALSE(arguments.contains("-netdev"));
}

TEST(QEMUCommandLine, OnlyTheFirstFolderThatExistsIsShared) {
    const QTemporaryDir folder;
    VMMachineSpec spec = machine();
    spec.sharedFolders = {{.hostPath = "/nowhere"}, {.hostPath = folder.path()}, {.hostPath = "/"}};
    const auto shared = [&] { return values(Engine::buildArguments(spec, {}), "-drive").filter("fat:"); };
    EXPECT_EQ(shared(), QStringList{"file=fat:ro:" + folder.path() + ",format=raw,media=disk,snapshot=on,if=ide"});
    spec.sharedFolders = {{.hostPath = "/nowhere"}};
    EXPECT_TRUE(shared().isEmpty());
}

TEST(QEMUCommandLine, AStrangersRecordCantReachOtherFiles) {
    VMMachineSpec spec = machine();
    spec.extraDisks = {{.filename = "../../../etc/shadow"}};
    EXPECT_THROW(Engine::buildArguments(spec, {}), Platform::Files::Error);
}

TEST(QEMUFirmware, TheFirstFolderWithTheCodeDecides) {
    const FakeHost host;
    EXPECT_EQ(Engine::locateOVMFFirmware(host.root()), std::nullopt);
    const auto found = [&] { return Engine::locateOVMFFirmware(host.root()).value(); };
    host.write("/usr/share/OVMF/OVMF_CODE_4M.fd", "x");
    host.write("/usr/share/OVMF/OVMF_VARS_4M.fd", "x");
    EXPECT_EQ(found().varsTemplatePath, host.root() + "/usr/share/OVMF/OVMF_VARS_4M.fd");
    host.write("/usr/local/share/qemu/edk2-x86_64-code.fd", "x");
    EXPECT_EQ(found(), (Engine::Firmware{host.root() + "/usr/local/share/qemu/edk2-x86_64-code.fd", {}}));
}

} // namespace
