/*
 * Checks how machines, settings and other records are read from JSON and written back, and the
 * values worked out from them. Many tests go through machine(), which adds a few keys to a minimal
 * record and parses it. Another part walks through the fields() of the records inside the stored
 * state, without any values, and compares the keys with a list in the checkout. The remaining
 * tests cover limits, file names, shared folders, dates and small calculations.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include "Tests/Support/Checkout.h"
#include "VexoVMCore/Machines/HostPowerTelemetry.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMDownloadJob.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMSmartGuardInterval.h"
#include "VexoVMCore/Machines/VMStackSpec.h"
#include "VexoVMCore/Machines/VMStore.h"
#include "VexoVMCore/Machines/VexoVMSettings.h"
#include <QRegularExpression>
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

namespace {

// The extra text begins with a comma. A key that it repeats replaces the earlier value, so a test
// can change "guestOS" or set a required key to null.
VMMachineSpec machine(const char* more = "") {
    return Json::read<VMMachineSpec>(
        QByteArray(R"({"id":"6f9619ff-8b86-d011-b42d-00c04fc964ff","name":"m","guestOS":"linux","cpuCount":2,
                       "memoryGB":2,"diskSizeGB":64,"bundlePath":"/vms/m")") +
        more + "}");
}

TEST(MachineSpec, SevenKeysMakeAMachine) {
    // A null counts as a missing key and an unknown key is passed over.
    const auto spec = machine(R"(,"guestOS":"windows","bootMode":null,"unknown":1)");
    VMMachineSpec expected;
    expected.id = QUuid(u"6f9619ff-8b86-d011-b42d-00c04fc964ff"_s);
    expected.name = u"m"_s;
    expected.guestOS = VMGuestOS::windows;
    expected.distroLabel = u"Windows 11 / 10 / Server"_s;
    expected.cpuCount = expected.memoryGB = 2;
    expected.diskSizeGB = 64;
    expected.bundlePath = u"/vms/m"_s;
    // The address and the time are made anew when the record lacks them, so they are copied here
    // and checked by their form below.
    expected.macAddress = spec.macAddress;
    expected.createdAt = spec.createdAt;
    EXPECT_EQ(spec, expected);
    EXPECT_TRUE(QRegularExpression(u"^52:54(:[0-9a-f]{2}){4}$"_s).match(spec.macAddress).hasMatch());
    EXPECT_LE(qAbs(spec.createdAt.secsTo(QDateTime::currentDateTimeUtc())), 5);
    EXPECT_EQ(Json::read<VMMachineSpec>(Json::write(spec)), spec);

    EXPECT_EQ(machine(R"(,"guestOS":"macOS")").bootMode, VMBootMode::macOS);
    // The null replaces the good value, so each round lacks exactly one required key.
    for (const char* key : {"id", "name", "guestOS", "cpuCount", "memoryGB", "diskSizeGB", "bundlePath"})
        EXPECT_THROW(machine((QByteArray(",\"") + key + "\":null").constData()), Json::Error) << key;
}

TEST(MachineSpec, StoredValuesStayAsTheyAre) {
    // Reading leaves odd values alone, such as no processors or an empty label; bringing them
    // within limits is left to normalize().
    const auto spec = machine(R"(,"guestOS":"macOS","architecture":"x86_64QEMU","cpuCount":0,"distroLabel":"",
                                  "sshUsername":"","maxAutoSnapshots":-1)");
    EXPECT_EQ(spec.architecture, VMArchitecture::x86_64QEMU);
    EXPECT_EQ(spec.cpuCount, 0);
    EXPECT_EQ(spec.distroLabel, QString());
    EXPECT_EQ(spec.sshUsername, QString());
    EXPECT_EQ(spec.maxAutoSnapshots, -1);

    // The limit for growth is an exception and is adjusted on reading: it is not below the disk's
    // own size, so 100 becomes 300 for a disk of 300, and a wish for 9000 ends at 4096. A disk of
    // 5000 already exceeds that and keeps 5000.
    const struct {
        const char* json;
        qint64 limit;
    } cases[] = {{R"(,"diskSizeGB":5000)", 5000},
                 {R"(,"diskSizeGB":300,"maxAutoExpandDiskGB":100)", 300},
                 {R"(,"maxAutoExpandDiskGB":9000)", 4096},
                 {"", 256}};
    for (const auto& c : cases) EXPECT_EQ(machine(c.json).maxAutoExpandDiskGB, c.limit) << c.json;
}

TEST(MachineSpec, NewMachinesAreBroughtWithinLimits) {
    auto spec = VMMachineSpec::forGuest(VMGuestOS::other);
    EXPECT_EQ(std::tuple(spec.cpuCount, spec.memoryGB, spec.diskSizeGB), std::tuple(2, 2, 16));
    spec.guestOS = VMGuestOS::macOS;
    // A macOS guest can't have this processor, so normalize() has to change it back.
    spec.architecture = VMArchitecture::x86_64QEMU;
    spec.distroLabel.clear();
    spec.cpuCount = spec.memoryGB = spec.diskSizeGB = spec.displayWidth = spec.displayHeight = 0;
    spec.maxAutoExpandDiskGB = 100'000;
    spec.maxAutoSnapshots = spec.smartGuardIntervalMinutes = spec.smartGuardMaxSnapshots = -3;
    spec.normalize();
    EXPECT_EQ(spec.architecture, VMArchitecture::arm64Native);
    EXPECT_EQ(spec.distroLabel, u"macOS (Apple Silicon)"_s);
    EXPECT_EQ(std::tuple(spec.cpuCount, spec.memoryGB, spec.diskSizeGB), std::tuple(1, 1, 4));
    EXPECT_EQ(std::tuple(spec.displayWidth, spec.displayHeight), std::tuple(800, 600));
    EXPECT_EQ(spec.maxAutoExpandDiskGB, 4096);
    // An interval of 0 is allowed, while the two counts of snapshots begin at 1.
    EXPECT_EQ(std::tuple(spec.maxAutoSnapshots, spec.smartGuardIntervalMinutes, spec.smartGuardMaxSnapshots),
              std::tuple(1, 0, 1));
}

TEST(MachineSpec, AWindowsPCThatShouldStartAKernelHasABIOSAndKeepsItsFile) {
    auto spec = machine(R"(,"guestOS":"windows","architecture":"x86_64QEMU","bootMode":"directLinuxKernel")");
    // The kernel start is replaced in the record that was read, yet hardware() still gives the
    // stored value, so writing doesn't lose it.
    EXPECT_EQ(spec.bootMode, VMBootMode::studioBIOS);
    const QJsonObject hardware = spec.hardware();
    EXPECT_EQ(hardware[u"bootMode"], u"directLinuxKernel"_s);
    spec.bootMode = VMBootMode::efi;
    spec.setHardware(hardware); // as a snapshot brings it back
    EXPECT_EQ(spec.bootMode, VMBootMode::studioBIOS);
    // The same keys with a Linux guest keep the kernel start.
    EXPECT_EQ(machine(R"(,"architecture":"x86_64QEMU","bootMode":"directLinuxKernel")").bootMode,
              VMBootMode::directLinuxKernel);
}

TEST(MachineSpec, SizesSaturate) {
    // The large values are the greatest signed 64-bit number, which overflows when turned into
    // bytes. The width is 2^32 + 800, which would look like an ordinary 800 if it were cut to 32
    // bits.
    const auto huge = machine(R"(,"memoryGB":9223372036854775807,"diskSizeGB":9223372036854775807,
                                 "displayWidth":4294968096,"smartGuardIntervalMinutes":9223372036854775807)");
    // 2^44 bytes are 16 TiB, so a huge value stays huge and doesn't wrap round to something small.
    EXPECT_GE(huge.memoryBytes(), quint64(1) << 44);
    EXPECT_GE(huge.diskSizeBytes(), qint64(1) << 44);
    // Whoever adds a thousand machines up, doubles a display or sets a timer needs no check of their own.
    EXPECT_LT(qMax(huge.memoryGB, huge.diskSizeGB), (std::numeric_limits<qint64>::max() >> 30) / 1000);
    EXPECT_LT(huge.displayWidth, std::numeric_limits<int>::max() / 2);
    // A timer counts milliseconds in an int, which has room for 35791 minutes.
    EXPECT_LT(huge.smartGuardIntervalMinutes, std::numeric_limits<int>::max() / 60'000);
    const auto tiny = machine(R"(,"memoryGB":-5,"diskSizeGB":-9223372036854775000)");
    // Below the least size, memory counts as 1 GiB and a disk as 4 GiB.
    EXPECT_EQ(tiny.memoryBytes(), quint64(1) << 30);
    EXPECT_EQ(tiny.diskSizeBytes(), qint64(4) << 30);
}

TEST(MachineSpec, FileNamesOfStrangersStayInTheirFolder) {
    auto spec = machine();
    EXPECT_EQ(spec.extraDiskPath({.filename = u"extra-1.img"_s}), u"/vms/m/Disks/extra-1.img"_s);
    EXPECT_EQ(spec.snapshotFilePath(u"snap-disk.img"_s), u"/vms/m/Snapshots/snap-disk.img"_s);
    // Just a plain file name is accepted. An empty name, dots or a slash would point at the folder
    // itself or out of it.
    for (const QString& name : {u""_s, u"."_s, u".."_s, u"../disk.img"_s, u"/etc/passwd"_s, u"a/b"_s})
        EXPECT_THROW(spec.snapshotFilePath(name), Platform::Files::Error) << name.toStdString();
}

TEST(MachineSpec, Tags) {
    // Space and empty parts are dropped. "dev" equals "Dev" here, and the first spelling stays.
    EXPECT_EQ(VMMachineSpec::parseTags(u" Dev, dev ;;Prod,\n"_s), QStringList({u"Dev"_s, u"Prod"_s}));
    EXPECT_EQ(VMMachineSpec::parseTags(u" ;, "_s), QStringList());
}

// Collects the keys of a record and of those in it, such as "machines.snapshots.name".
template<class T> void expectEveryMemberIsStored(const QString& place, QStringList& keys);
// Stands in for a reader or writer when it is passed to fields(). It needs no record, as the
// member pointers serve just to tell the type.
struct RecordsInside {
    QString place;
    QStringList& keys;
    template<class T, class M> void field(const char* key, M T::*, auto&&...) {
        keys << place + QLatin1StringView(key);
        // The new place is a string of its own, so it stays valid while the call adds to keys.
        expectEveryMemberIsStored<M>(keys.last() + u'.', keys);
    }
    template<class T, class M> void required(const char* key, M T::*member) { field(key, member); }
    // There is no record whose values could be adjusted after reading.
    void then(auto&&) {}
};
template<class T> void expectEveryMemberIsStored(const QString& place, QStringList& keys) {
    // A container adds nothing to the place, so a list "machines" of records with a "name" gives
    // "machines.name". A plain value ends the descent. A record that contained its own type would
    // make this go on without end.
    if constexpr (requires { typename Json::Detail::Kind<T>::Inner; }) {
        expectEveryMemberIsStored<typename Json::Detail::Kind<T>::Inner>(place, keys);
    } else if constexpr (Json::Record<T>) {
        const bool isWhole = Json::Detail::listsEveryMember<T>();
        EXPECT_TRUE(isWhole) << typeid(T).name() << " has a member without its line in fields()";
        RecordsInside inside{place, keys};
        T::fields(inside);
    }
}

TEST(Records, EveryMemberIsStoredUnderItsKeyForEver) {
    QStringList keys;
    expectEveryMemberIsStored<VMStore::PersistedState>({}, keys);
    const QByteArray list = Platform::Files::read(inCheckout(u"Tests/VexoVMCore/Machines/EveryStoredKey.txt"_s));
    // One key on each line; empty lines are skipped.
    const QStringList known = QString::fromUtf8(list).split(u'\n', Qt::SkipEmptyParts);
    // Checked both ways: a listed key that is gone means a renamed or removed member, and a new
    // key has to be listed so that its later loss is noticed.
    for (const QString& key : known)
        EXPECT_TRUE(keys.contains(key)) << key.toStdString() << ": what people have stored there would be lost";
    for (const QString& key : std::as_const(keys))
        EXPECT_TRUE(known.contains(key)) << "add " << key.toStdString() << " to EveryStoredKey.txt";
}

TEST(Records, NestedRecordsNeedTheirKeys) {
    const QByteArray snapshot = R"({"id":"6F9619FF-8B86-D011-B42D-00C04FC964FF","parentSnapshotID":null,"name":"s",
        "notes":"","createdAt":"2026-01-31T09:30:00Z","diskCloneFilename":"d","usedAPFSClone":true,
        "logicalDiskBytes":1})";
    const auto read = Json::read<VMSnapshot>(snapshot);
    EXPECT_FALSE(read.includesLiveRAMState());
    // Eight keys went in, so a member that was not given is written as well.
    EXPECT_EQ(Json::encode(read).toObject().size(), 9);
    // Renaming the key takes a required one away, and the unknown one in its place doesn't make up
    // for it.
    EXPECT_THROW(Json::read<VMSnapshot>(QByteArray(snapshot).replace("usedAPFSClone", "used")), Json::Error);

    const QByteArray rule = R"({"id":"6F9619FF-8B86-D011-B42D-00C04FC964FF","label":"l","hostPort":0,"guestPort":80,
        "bindAllInterfaces":false,"enabled":true})";
    EXPECT_EQ(Json::read<VMPortForwardRule>(rule).guestPort, 80);
    // "80" occurs once in the text, so just the guest's port changes. Numbers outside 16 bits,
    // fractions and strings are refused, not rounded or converted.
    for (const char* port : {"70000", "-1", "80.5", "\"80\""})
        EXPECT_THROW(Json::read<VMPortForwardRule>(QByteArray(rule).replace("80", port)), Json::Error) << port;
}

TEST(Records, ASharedFolderIsNamedAfterItsLastPart) {
    for (const QString& path : {u"/home/u/My Projects"_s, u"/home/u/My Projects/"_s})
        EXPECT_EQ(VMSharedFolder{.hostPath = path}.folderName(), u"My Projects"_s);
}

// A guest's nightly job copies to /mnt/VexoShare/Work, and the person stops sharing that folder.
TEST(Records, ASharedFolderKeepsTheNameThatTheGuestKnows) {
    QList<VMSharedFolder> folders;
    for (const char* path : {"/home/u/Work", "/archive/Work", "/old/Work"})
        folders.append({.id = QUuid::createUuid(), .hostPath = path});
    // Counted anew, the other two would become Work and Work_2, and the guest's job would write
    // into /archive/Work.
    stopSharing(folders, folders[0].id);
    EXPECT_EQ(namesInGuest(folders), (QStringList{u"Work_2"_s, u"Work_3"_s}));
    folders.append({.id = QUuid::createUuid(), .hostPath = u"/new/Work_2"_s});
    folders.append({.id = QUuid::createUuid(), .hostPath = u"/home/u/Work"_s});
    // The new Work_2 meets a name in use and gets a further number. "Work" is free again, so the
    // folder added last can have it.
    EXPECT_EQ(namesInGuest(folders), (QStringList{u"Work_2"_s, u"Work_3"_s, u"Work_2_2"_s, u"Work"_s}));
}

TEST(Records, DatesOutsideTheCalendarDontSpoilTheFile) {
    VMStackSpec stack; // createdAt was never set
    EXPECT_NO_THROW(Json::read<VMStackSpec>(Json::write(stack)));
    // In UTC the first falls into the year 10000, at 13:59:59 on 1 January, and the second into
    // the day before year 1. What is written for them must still be readable, or one odd date
    // would make the whole file useless.
    for (const char* date : {"9999-12-31T23:59:59-14:00", "0001-01-01T00:00:00+14:00"}) {
        const auto spec = machine((QByteArray(",\"createdAt\":\"") + date + "\"").constData());
        EXPECT_NO_THROW(Json::read<VMMachineSpec>(Json::write(spec))) << date;
    }
}

TEST(Settings, AnEmptyObjectGivesTheDefaults) {
    const auto settings = Json::read<VexoVMSettings>("{\"torSocksPort\":null}");
    EXPECT_EQ(settings, VexoVMSettings());
    EXPECT_EQ(settings.imagesCacheDirectory, QDir::homePath() + u"/VexoVMs/Images"_s);
    EXPECT_EQ(settings.aiConfig.endpointURL, u"http://127.0.0.1:11434/api/chat"_s);
    // A value that is present but wrong is an error; the default is for a key that is missing or
    // null. Names of cases have to match in upper and lower case too.
    for (const char* json : {R"({"localDomainGatewayPort":70000})", R"({"hideDockIcon":"yes"})",
                             R"({"torBridgeMode":"Obfs4"})", R"({"aiConfig":{"provider":"openAI"}})"})
        EXPECT_THROW(Json::read<VexoVMSettings>(json), Json::Error) << json;
}

// Two machines that write to one disk ruin it.
TEST(NetworkDisks, AreOneHoweverTheirAddressIsWritten) {
    // Case, surrounding space, a final slash, the default port 10809 and the choice of nbd or nbds
    // make no difference, and localhost equals ::1. Another export, port or host is another disk.
    const std::tuple<QString, QString, bool> cases[] = {
        {u"nbd://nas"_s, u" NBDS://NAS:10809/"_s, true},    {u"nbd://nas/a"_s, u"nbd://nas/b"_s, false},
        {u"nbd://localhost/a"_s, u"nbd://[::1]/a"_s, true}, {u"nbd://nas/a"_s, u"nbd://nas:10810/a"_s, false},
        {u"nbd://nas/a"_s, u"nbd://localhost/a"_s, false},
    };
    for (const auto& [one, another, isSame] : cases)
        EXPECT_EQ(VMNetworkBlockDisk{.nbdURL = one}.isSameAs({.nbdURL = another}), isSame) << one.toStdString();
}

TEST(Facts, FollowTheOrderOfTheirCases) {
    // Samples from the tables of facts, so a row that has slipped against its case shows up here.
    EXPECT_EQ(facts(VMGuestOS::android).preferredArchitecture, VMArchitecture::x86_64QEMU);
    EXPECT_EQ(facts(VMGuestOS::other).defaultDiskSizeGB, 16);
    EXPECT_EQ(facts(VMNetworkConditionProfile::satellite).oneWayLatencyMs, 300);
    EXPECT_EQ(smartGuardInterval(1440), VMSmartGuardInterval::daily);
    // 1440 minutes are a day. There is no case for half a day, and the nearest one is not taken
    // instead.
    EXPECT_EQ(smartGuardInterval(720), std::nullopt);
    EXPECT_EQ(Platform::rawValue(VMGuestOS::linux), u"linux"_s);
    EXPECT_EQ(Platform::allCases<VMGuestOS>().size(), 6);
}

TEST(Host, DerivedValues) {
    HostVirtualizationCapabilities host{.hostCPUCount = 10, .performanceCoreCount = 4, .efficiencyCoreCount = 6};
    EXPECT_EQ(host.coreTopologyLabel(), u"10c (4P+6E)"_s);
    host.efficiencyCoreCount = 0;
    EXPECT_EQ(host.coreTopologyLabel(), u"10c"_s);
    // Three quarters of the memory, rounded down, but at least 2: 18 gives 13.5 and so 13, while 2
    // would give 1.
    const std::pair<quint64, qint64> recommended[] = {{16, 12}, {18, 13}, {2, 2}, {3, 2}};
    for (const auto& [memory, expected] : recommended) {
        // The 5 extra bytes stand for memory that is no whole number of GB; they must not change
        // the result.
        host.hostPhysicalMemoryBytes = (memory << 30) + 5;
        EXPECT_EQ(host.recommendedMaxMemoryGB(), expected) << memory;
    }
    EXPECT_EQ(HostPowerTelemetry(true, 140, false, false).batteryPercent, 100);
    // More bytes than announced count as complete, and an unknown total, given as -1, counts as no
    // progress rather than a negative fraction.
    EXPECT_EQ((VMDownloadJob{.bytesWritten = 300, .totalBytes = 200}.fractionCompleted()), 1);
    EXPECT_EQ((VMDownloadJob{.bytesWritten = 300, .totalBytes = -1}.fractionCompleted()), 0);
}

} // namespace
