#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/FakeHost.h"
#include "VexoVMCore/Emulation/FolderForGuest.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include <gtest/gtest.h>
#include <sys/stat.h>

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

TEST(QEMUCommandLine, ASharedFolderHoldsNoWayOut) {
    const QTemporaryDir host;
    const auto path = [&](const char* name) { return host.filePath(name); };
    for (const char* folder : {"shared/inner", "storage"}) QDir(host.path()).mkpath(folder);
    Platform::Files::replace(path("secret"), "the host's");
    Platform::Files::replace(path("shared/inner/note"), "for the guest");
    QFile::link(path("secret"), path("shared/inner/file"));
    QFile::link(host.path(), path("shared/folder"));
    ASSERT_EQ(::mkfifo(qPrintable(path("shared/pipe")), 0600), 0); // would never end
    auto copy = folderForGuest(path("shared"), path("storage"));
    // Once the machine runs, another guest makes a link of what was a file.
    QFile::remove(path("shared/inner/note"));
    QFile::link(path("secret"), path("shared/inner/note"));
    const QString disk = path("disk.img");
    ASSERT_TRUE(runCommand("qemu-img", {"convert", "-O", "raw", "fat:ro:" + copy->path(), disk}).ok);
    const QByteArray seen = Platform::Files::read(disk);
    EXPECT_TRUE(seen.contains("for the guest"));
    EXPECT_FALSE(seen.contains("the host's"));
    copy.reset();
    EXPECT_TRUE(QDir(path("storage")).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));

    QFile large(path("shared/large"));
    ASSERT_TRUE(large.open(QFile::WriteOnly) && large.resize(qint64(1) << 40));
    EXPECT_THROW(folderForGuest(path("shared"), path("storage")), Platform::Error);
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
