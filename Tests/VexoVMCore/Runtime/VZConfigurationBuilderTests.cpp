#include "Tests/VexoVMCore/Runtime/Machine.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Runtime/VZConfigError.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"

using namespace Platform;
using namespace Qt::StringLiterals;
using VZConfigurationBuilder::buildConfiguration;
using Caching = MachineDisk::Caching;
using Bus = MachineDisk::Bus;

TEST(Configuration, HoldsWhatTheRecordSays) {
    Machine machine;
    auto& spec = machine.spec;
    const auto file = [&](const QString& name) {
        const QString path = machine.folder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        EXPECT_TRUE(QFile(path).open(QFile::WriteOnly));
        return path;
    };
    spec.storageBus = VMStorageBusType::nvme;
    spec.diskIOProfile = VMDiskIOProfile::safe;
    const QString data = file(u"Disks/data.img"_s);
    spec.extraDisks = {{.filename = u"data.img"_s, .readOnly = true}, {.filename = u"gone.img"_s}};
    spec.nbdDisks = {{.nbdURL = u" NBDS://host/disk\n"_s}, {.nbdURL = u"http://host/disk"_s}, {.nbdURL = u"nbd"_s}};
    spec.isoInstallerPath = file(u"installer.iso"_s);
    spec.cloudInitSeedISOPath = u"/nowhere/seed.iso"_s;
    file(u"a/Work/x"_s), file(u"b/Work/x"_s);
    const QString later = machine.folder.filePath(u"b/Work"_s);
    spec.sharedFolders = {{.hostPath = machine.folder.filePath(u"a/Work"_s)},
                          {.hostPath = u"/"_s},
                          {.hostPath = later, .readOnly = true},
                          {.hostPath = u"/nowhere"_s}};
    spec.cpuCount = 1000;
    spec.memoryGB = 1 << 20;

    const MachineConfiguration built = buildConfiguration(spec, {});
    EXPECT_EQ(built.disks, (QList<MachineDisk>{{spec.diskImagePath(), Bus::nvme, Caching::writeThrough},
                                               {data, Bus::virtio, Caching::writeThrough, true},
                                               {u"NBDS://host/disk"_s},
                                               {*spec.isoInstallerPath, Bus::usb, Caching::writeBack, true}}));
    EXPECT_EQ(built.share->folders, (QList<SharedFolder>{{u"Work"_s, later, true}, {u"Share"_s, u"/"_s}}));
    EXPECT_EQ(built.processors, MachineLimits::maximumProcessors());
    EXPECT_EQ(built.memory, MachineLimits::maximumMemory());
    EXPECT_EQ(built.network->macAddress, spec.macAddress);
    EXPECT_EQ(buildConfiguration(spec, {}).identifier, built.identifier);

    spec.cloudInitSeedISOPath = file(u"seed.iso"_s);
    EXPECT_EQ(buildConfiguration(spec, {}).disks.last().bus, Bus::virtio);
    spec.guestOS = VMGuestOS::windows;
    EXPECT_EQ(buildConfiguration(spec, {}).disks.last().bus, Bus::usb);

    spec.networkMode = VMNetworkMode::isolated;
    const MachineConfiguration burner = buildConfiguration(spec, {.isBurnerSession = true});
    EXPECT_EQ(burner.disks[0].caching, Caching::unsafe);
    EXPECT_FALSE(burner.network);
}

TEST(Configuration, IsRefusedWithItsReason) {
    const Machine machine;
    const auto refusal = [&](const std::function<void(VMMachineSpec&)>& change) {
        VMMachineSpec spec = machine.spec;
        change(spec);
        try {
            buildConfiguration(spec, {});
        } catch (const VZConfigError& error) {
            return error.text();
        }
        return QString();
    };
    EXPECT_EQ(refusal([](auto& spec) { spec.bundlePath = u"/nowhere"_s; }),
              u"VM disk image does not exist at /nowhere/disk.img."_s);
    EXPECT_EQ(refusal([](auto& spec) { spec.linuxKernelPath.reset(); }),
              u"Direct Linux kernel image not found at (unset)."_s);
    EXPECT_EQ(refusal([](auto& spec) { spec.guestOS = VMGuestOS::macOS; }),
              u"macOS virtual machines require an Apple Silicon Mac."_s);
    EXPECT_EQ(refusal([](auto& spec) { spec.linuxInitrdPath = u"/nowhere"_s; }), QString());
    // A name from a stranger's archive.
    VMMachineSpec spec = machine.spec;
    spec.extraDisks = {{.filename = u"../../secret"_s}};
    EXPECT_THROW(buildConfiguration(spec, {}), Platform::Error);
}

TEST(Configuration, ShowsTheDisplayInPixels) {
    using Size = VZConfigurationBuilder::ScanoutSize;
    const struct {
        qint64 width, height;
        bool retina;
        Size expected;
    } cases[] = {{1920, 1200, true, {3840, 2400, true}}, {1280, 800, true, {2560, 1600, true}},
                 {2560, 1600, true, {2560, 1600, true}}, {1920, 1200, false, {1920, 1200, false}},
                 {640, 480, false, {800, 600, false}},   {9000, 9000, true, {3840, 2400, true}}};
    for (const auto& c : cases)
        EXPECT_EQ(VZConfigurationBuilder::resolvedScanoutPixelSize(c.width, c.height, c.retina), c.expected)
            << c.width << ' ' << c.retina;
}

TEST(SecureBoot, IsChangedAtRestOnly) {
    Machine machine;
    machine.spec.bootMode = VMBootMode::efi;
    machine.spec.enableSecureBoot = true;
    buildConfiguration(machine.spec, {});
    EXPECT_TRUE(VZConfigurationBuilder::isSecureBootEnabled(machine.spec));
    {
        const auto claim = VMMachineClaim::take(machine.spec.bundlePath, VMMachineClaim::Use::running);
        EXPECT_THROW(VZConfigurationBuilder::disableSecureBoot(machine.spec), VMMachineBusy);
    }
    VZConfigurationBuilder::disableSecureBoot(machine.spec);
    EXPECT_FALSE(VZConfigurationBuilder::isSecureBootEnabled(machine.spec));
    EXPECT_TRUE(QFile(machine.spec.savedStatePath()).open(QFile::WriteOnly));
    EXPECT_THROW(VZConfigurationBuilder::enrollDefaultSecureBoot(machine.spec), VZConfigError);
}
