#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/HostMemory.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/Memory/SavedState.h"
#include "Tests/Support/FailingLook.h"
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
    spec.extraDisks = {{.filename = u"data.img"_s, .readOnly = true}, {.name = u"Gone"_s, .filename = u"gone.img"_s}};
    spec.nbdDisks = {{.nbdURL = u" NBDS://host/disk\n"_s}, {.nbdURL = u"http://host/disk"_s}, {.nbdURL = u"nbd"_s}};
    spec.isoInstallerPath = file(u"installer.iso"_s);
    spec.cloudInitSeedISOPath = u"/nowhere/seed.iso"_s;
    file(u"a/Work/x"_s), file(u"b/Work/x"_s);
    const QString first = machine.folder.filePath(u"a/Work"_s), later = machine.folder.filePath(u"b/Work"_s);
    spec.sharedFolders = {
        {.hostPath = first}, {.hostPath = u"/"_s}, {.hostPath = later, .readOnly = true}, {.hostPath = u"/nowhere"_s}};
    spec.cpuCount = 1000;
    spec.memoryGB = 1 << 20;

    const MachineConfiguration built = buildConfiguration(spec, {});
    EXPECT_EQ(built.disks, (QList<MachineDisk>{{spec.diskImagePath(), Bus::nvme, Caching::writeThrough},
                                               {data, Bus::virtio, Caching::writeThrough, true},
                                               {u"NBDS://host/disk"_s},
                                               {*spec.isoInstallerPath, Bus::usb, Caching::writeBack, true}}));
    // One that is away is given too: its drive may come later.
    EXPECT_EQ(
        built.share->folders,
        (QList<SharedFolder>{
            {u"Work"_s, first}, {u"Share"_s, u"/"_s}, {u"Work_2"_s, later, true}, {u"nowhere"_s, u"/nowhere"_s}}));
    EXPECT_EQ(VZConfigurationBuilder::dropAbsentDisks(spec), (QStringList{u"Gone"_s, u"seed.iso"_s}));
    EXPECT_EQ(built.processors, MachineLimits::maximumProcessors());
    EXPECT_LE(built.memory, qint64(HostMemory::installed()) - (qint64(2) << 30)) << "the host needs the rest";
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
    for (const SharedFolder& folder : burner.share->folders) EXPECT_TRUE(folder.readOnly);
}

// Windows would want to be activated again, and the guest's boot entries and keys would be gone.
TEST(Configuration, KeepsTheIdentityAndTheFirmwaresSettingsWhereTheDriveCantTellOfThem) {
    Machine machine(VMArchitecture::x86_64QEMU);
    machine.spec.bootMode = VMBootMode::efi;
    machine.spec.enableSecureBoot = true;
    for (const QString& path : {machine.spec.machineIdentifierPath(), machine.spec.firmwareVariablesPath()}) {
        buildConfiguration(machine.spec, {});
        const QByteArray before = Files::read(path) + "unlike a new one";
        Files::replace(path, before);
        const FailingLook look(path);
        EXPECT_THROW(buildConfiguration(machine.spec, {}), Files::Error);
        EXPECT_EQ(Files::read(path), before);
    }
    const FailingLook look(machine.spec.firmwareVariablesPath());
    EXPECT_THROW(Firmware::makeVariables(machine.spec.firmwareVariablesPath(), GuestArchitecture::x86_64),
                 Files::Error);
}

// Changes every plain field of a machine's record and looks whether its saved memory would still fit.
struct HardwareTrial {
    const VMMachineSpec& machine;
    QMap<QString, bool> matters = {};

    static QStringList hardwareOf(const VMMachineSpec& machine, const SavedState& saved) {
        VZConfigurationBuilder::Run run;
        if (machine.enableSerialConsole) run.serialConsole = SerialConsole{};
        return MachineArguments(saved.asSaved(buildConfiguration(machine, run)), {}).hardware();
    }
    template<class T> void field(const char* key, T VMMachineSpec::*member, auto&&...) {
        QList<T> others;
        if constexpr (std::is_enum_v<T>)
            others = allCases<T>();
        else if constexpr (std::is_arithmetic_v<T>)
            others = {T(!(machine.*member)), T(machine.*member + 1)};
        if (others.isEmpty()) return;
        const SavedState saved = SavedState::describe(buildConfiguration(machine, {}));
        bool& found = matters[QString::fromLatin1(key)];
        for (const T& other : others) {
            VMMachineSpec changed = machine;
            changed.*member = other;
            if (changed.guestOS == VMGuestOS::macOS || changed.hasLegacyBIOS()) continue; // of no concern here
            found |= hardwareOf(changed, saved) != hardwareOf(machine, saved);
        }
        EXPECT_LE(found, VMMachineSpec::isHardware(member)) << key << " isn't listed, though a memory depends on it";
    }
    template<class T> void required(const char* key, T VMMachineSpec::*member) { field(key, member); }
    void then(auto&&) {}
};

TEST(SavedMemory, DependsOnTheHardwareThatIsListedAndOnNothingElse) {
    QMap<QString, bool> matters;
    for (const auto architecture : {VMArchitecture::arm64Native, VMArchitecture::x86_64QEMU}) {
        Machine machine(architecture);
        machine.spec.bootMode = VMBootMode::efi;
        machine.spec.cpuCount = machine.spec.memoryGB = 2;
        HardwareTrial trial{machine.spec};
        VMMachineSpec::fields(trial);
        for (const auto& [key, found] : trial.matters.asKeyValueRange()) matters[key] |= found;
    }
    const QJsonObject listed = VMMachineSpec().hardware();
    for (const QString& key : listed.keys()) EXPECT_TRUE(matters.value(key)) << qPrintable(key) << " is of no matter";
}

// What an installed guest knows its disks and its network by, and what an installer has drivers for.
TEST(Configuration, GivesAPCWhatItsGuestKnows) {
    Machine machine(VMArchitecture::x86_64QEMU);
    auto& spec = machine.spec;
    const QString disc = machine.folder.filePath(u"disc.iso"_s), letters = machine.folder.filePath(u"Letters"_s);
    Files::replace(disc, QByteArray(32769, 0) + "CD001");
    QDir().mkpath(letters);
    spec.isoInstallerPath = disc;
    spec.sharedFolders = {{.hostPath = letters}};
    spec.storageBus = VMStorageBusType::nvme; // older records may say so, and had VirtIO
    MachineConfiguration built = buildConfiguration(spec, {});
    EXPECT_EQ(built.architecture, GuestArchitecture::x86_64);
    EXPECT_EQ(built.disks[0].bus, Bus::virtio);
    EXPECT_EQ(built.disks[1].bus, Bus::sata);
    EXPECT_TRUE(built.kernel->commandLine.contains("console=ttyS0"_L1)) << built.kernel->commandLine.toStdString();
    EXPECT_TRUE(built.network->isVirtIO && built.share);

    spec.guestOS = VMGuestOS::windows;
    spec.bootMode = VMBootMode::efi;
    spec.storageBus = VMStorageBusType::sata;
    built = buildConfiguration(spec, {});
    EXPECT_EQ(QFileInfo(built.firmwareVariables).fileName(), u"qemu-edk2-vars.fd"_s);
    EXPECT_EQ(built.disks[0].bus, Bus::sata);
    EXPECT_TRUE(built.isWindows);
    EXPECT_FALSE(built.network->isVirtIO || built.share || built.hasBIOS);
    EXPECT_TRUE(VZConfigurationBuilder::canSaveMemory(spec));
    const MachineArguments arguments(built, {});
    EXPECT_TRUE(arguments.all().contains(u"ICH9-LPC.disable_s3=1"_s)) << "a guest that sleeps answers nobody";
    EXPECT_TRUE(arguments.hardware().filter(u"disable_s3"_s).isEmpty()) << "older memories lack it";

    spec.bootMode = VMBootMode::studioBIOS;
    EXPECT_TRUE(buildConfiguration(spec, {}).hasBIOS);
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
              u"macOS virtual machines require an Apple Silicon Mac with macOS."_s);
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

class SecureBoot : public testing::TestWithParam<VMArchitecture> {};
INSTANTIATE_TEST_SUITE_P(Machine, SecureBoot, testing::Values(VMArchitecture::arm64Native, VMArchitecture::x86_64QEMU));

TEST_P(SecureBoot, IsChangedAtRestOnly) {
    Machine machine(GetParam());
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
