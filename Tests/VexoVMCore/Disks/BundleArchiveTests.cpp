/*
 * Sends machines through exportBundleArchive and importBundleArchive and compares what arrives
 * with what left. The tests start from a Machine in a folder of its own or from Archived, which
 * adds a data disk, a snapshot and secrets. The archive lies in that folder but outside root(), so
 * root() can be compared before and after an import. Some tests unpack, edit or build archives
 * with the shell's tar, which holds the format against another program. They share drivesAreFAT,
 * which counts for the whole process and has to be reset after use.
 */
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Json.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include <QProcess>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <sys/vfs.h>

static bool drivesAreFAT = false;

// In place of the C library's.
extern "C" int statfs(const char* path, struct statfs* drive) noexcept {
    const int result = int(::syscall(SYS_statfs, path, drive));
    // Only the type is replaced, so the space and block sizes stay those of the real drive.
    if (drivesAreFAT) drive->f_type = MSDOS_SUPER_MAGIC;
    return result;
}

namespace {

// A shell line in a folder, for tools that users have too.
QString shell(const QString& folder, const QString& line) {
    QProcess process;
    process.setWorkingDirectory(folder);
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(QStringLiteral("/bin/sh"), {QStringLiteral("-ec"), line});
    process.waitForFinished(-1);
    const QString output = QString::fromUtf8(process.readAll());
    EXPECT_EQ(process.exitCode(), 0) << qPrintable(output);
    return output;
}

// A machine with things that an export must carry, change or leave behind. The snapshot is made
// after the data disk and the saved memory, so that it can cover both; the host's paths, the
// password and the files that hold it come afterwards.
struct Archived : Machine {
    Archived() {
        spec.extraDisks.append(Engine::createSecondaryDisk(claim(), spec, QStringLiteral("Data"), 64, false));
        // 70000 bytes at an odd place far inside a 64 GB disk: an import that lost the hole before
        // them, or rounded its length, would put them elsewhere.
        write(spec.extraDiskPath(spec.extraDisks[0]), 40000 * MiB + 5, QByteArray(70000, 'd'));
        write(spec.savedStatePath(), 0, savedMemory());
        write(spec.bundlePath + QStringLiteral("/çalışma.txt"), 0, "notes");
        spec.snapshots.append(Engine::createSnapshot(claim(), spec, QStringLiteral("First"), {}));
        spec.snapshots[0].usedAPFSClone = true;
        spec.activeSnapshotID = spec.snapshots[0].id;
        spec.sharedFolders.append({.hostPath = QStringLiteral("/home/ada/Class 7b")});
        spec.isoInstallerPath = spec.linuxKernelPath = QStringLiteral("/home/ada/Downloads/a.iso");
        spec.cloudInit = VMCloudInitConfig{.password = QStringLiteral("s3cret")};
        // Files that stay behind, each with the password in it, so none of them may turn up in the
        // copy.
        for (const char* name : {"cidata-seed.iso", "BurnerSessions/x/disk.img", "CACHEDIR.TAG"})
            write(spec.bundlePath + u'/' + QLatin1StringView(name), 0, "s3cret");
        wasStored();
    }
    QString archive() const { return folder.filePath(QStringLiteral("a.vexovm.tar.gz")); }
    void save() const { Engine::exportBundleArchive(claim(Use::exporting), spec, archive()); }
    // Gives the text of the refusal, or an empty one if the import went through. Either way root()
    // must look as before, so a successful import fails here too. Errors of other kinds than
    // Platform::Error pass on to the test.
    QString problemOfImport() const {
        const auto before = contents(root());
        QString text;
        try {
            Engine::importBundleArchive(archive(), root());
        } catch (const Platform::Error& error) {
            text = error.text();
        }
        EXPECT_EQ(contents(root()), before) << qPrintable(text);
        return text;
    }
};

VMMachineSpec arrived(const Machine& machine) {
    const QString archive = machine.folder.filePath("a.vexovm.tar.gz");
    Engine::exportBundleArchive(machine.claim(), machine.spec, archive);
    return Engine::importBundleArchive(archive, machine.root()).machine;
}

TEST(BundleArchive, BringsEveryByteToAMachineOfItsOwn) {
    const Archived machine;
    machine.save();
    EXPECT_LT(QFileInfo(machine.archive()).size(), 100'000);
    const auto imported = Engine::importBundleArchive(machine.archive(), machine.root()).machine;

    auto sent = Machine::contents(machine.spec.bundlePath);
    for (const QString& name : sent.keys())
        if (name.startsWith(QStringLiteral("BurnerSessions")) || name == QStringLiteral("cidata-seed.iso") ||
            name == QStringLiteral("CACHEDIR.TAG"))
            sent.remove(name);
    EXPECT_EQ(Machine::contents(imported.bundlePath), sent);
    const QByteArray record = Platform::Files::read(imported.bundlePath + QStringLiteral("/vexovm-manifest.json"));
    for (const QByteArray& stays : {QByteArray("s3cret"), QByteArray("/home/ada"), machine.folder.path().toUtf8()})
        EXPECT_FALSE(record.contains(stays)) << stays.constData();
    EXPECT_LT(Engine::actualAllocatedBytes(imported.extraDiskPath(imported.extraDisks[0])), Machine::MiB);

    EXPECT_EQ(imported.name, QStringLiteral("Dev (Imported)"));
    EXPECT_TRUE(QFileInfo(imported.bundlePath).fileName().startsWith(QStringLiteral("dev-")));
    EXPECT_NE(imported.id, machine.spec.id);
    // The snapshot as it should arrive: equal in all but the clone flag, which the import clears,
    // and the data disks, which are taken from the import itself and so are not compared.
    VMSnapshot unpacked = machine.spec.snapshots[0];
    unpacked.usedAPFSClone = false;
    unpacked.dataDisks = imported.snapshots[0].dataDisks; // which are other files now
    EXPECT_EQ(imported.snapshots, QList{unpacked});
    EXPECT_FALSE(imported.activeSnapshotID || imported.cloudInit || !imported.sharedFolders.isEmpty());
    // The data disk hasn't changed since the snapshot, as the copy can tell too.
    EXPECT_TRUE(Engine::restoreSnapshot(VMMachineClaim::take(imported.bundlePath, Use::snapshot), imported.snapshots[0],
                                        imported));
}

// A snapshot's memory may be for a newer QEMU than that of the computer which makes the archive.
TEST(BundleArchive, KeepsAMemoryThatAnotherComputerCanRun) {
    for (const bool hasDiskChanged : {false, true}) {
        const Archived machine;
        const auto memoryOf = [](const VMMachineSpec& spec) {
            return spec.snapshotFilePath(*spec.snapshots[0].savedStateCloneFilename);
        };
        Machine::write(memoryOf(machine.spec), 0, Machine::savedMemory("99.0.0"));
        // Written after the snapshot, so the data disk no longer matches the one that the memory
        // knew. Restoring must then give false, and true where nothing was changed.
        if (hasDiskChanged) Machine::write(machine.spec.extraDiskPath(machine.spec.extraDisks[0]), 0, "changed");
        machine.save();
        const auto there = Engine::importBundleArchive(machine.archive(), machine.root()).machine;
        Machine::write(memoryOf(there), 0, Machine::savedMemory()); // its QEMU is that one
        const auto claim = VMMachineClaim::take(there.bundlePath, Use::snapshot);
        EXPECT_EQ(Engine::restoreSnapshot(claim, there.snapshots[0], there), !hasDiskChanged);
    }
}

// Its owner believes that it still goes through Tor.
TEST(BundleArchive, TellsThatItsMachineGoesOnlineWithoutTor) {
    for (const bool wasRouted : {false, true}) {
        Machine machine;
        machine.spec.autoRouteThroughTorOnBoot = wasRouted;
        const QString archive = machine.folder.filePath(QStringLiteral("a.vexovm.tar.gz"));
        Engine::exportBundleArchive(machine.claim(), machine.spec, archive);
        const auto imported = Engine::importBundleArchive(archive, machine.root());
        EXPECT_FALSE(imported.machine.autoRouteThroughTorOnBoot);
        EXPECT_EQ(imported.remarks.filter(QStringLiteral("Tor")).size(), wasRouted);
    }
}

// Its disks are others where its address is another computer's, and its memory knows them.
TEST(BundleArchive, NetworkDisksComeAlongUnlessTheirHostServedThem) {
    Machine machine;
    // The first two addresses lead to other hosts. The remaining nine are spellings of this one:
    // localhost in other letters, with a dot at its end or as a parent domain, addresses that
    // begin with 127, the unspecified ones, their IPv6 forms, and 2130706433, which is 127 * 2^24
    // + 1 and so 127.0.0.1.
    for (const char* address : {"nbd://nas.example/data", "nbds://192.0.2.7:10809/data", "nbd://localhost/a",
                                " NBD://LocalHost.:1/a", "nbd://vm.localhost", "nbd://127.0.0.2", "nbd://2130706433",
                                "nbd://0.0.0.0", "nbd://[::1]/a", "nbd://[::]", "nbd://[::ffff:127.0.0.1]"})
        machine.spec.nbdDisks.append({.id = QUuid::createUuid(), .nbdURL = QString::fromLatin1(address)});
    Machine::write(machine.spec.savedStatePath(), 0, Machine::savedMemory());
    const QString archive = machine.folder.filePath(QStringLiteral("a.vexovm.tar.gz"));
    Engine::exportBundleArchive(machine.claim(), machine.spec, archive);
    const auto imported = Engine::importBundleArchive(archive, machine.root());
    EXPECT_EQ(imported.machine.nbdDisks, machine.spec.nbdDisks.first(2));
    EXPECT_EQ(imported.remarks.size(), 9) << "each that is left out is named";
    EXPECT_TRUE(imported.machine.notes.contains(u"nbd://127.0.0.2"));
    EXPECT_FALSE(imported.machine.hasHibernatedState());
}

TEST(BundleArchive, ADiskOnAnotherDriveTravelsToo) {
    const Machine machine;
    const auto before = Machine::contents(machine.spec.bundlePath)[QStringLiteral("disk.img")];
    const QString elsewhere = machine.folder.filePath(QStringLiteral("elsewhere")), archive = elsewhere + u'2';
    QFile::rename(machine.spec.diskImagePath(), elsewhere);
    // disk.img is now a link to a file outside the bundle. The archive has to hold what the link
    // leads to, since imports refuse links and the file itself stays behind.
    QFile::link(elsewhere, machine.spec.diskImagePath());
    Engine::exportBundleArchive(machine.claim(), machine.spec, archive);
    const auto imported = Engine::importBundleArchive(archive, machine.root()).machine;
    EXPECT_EQ(Machine::contents(imported.bundlePath)[QStringLiteral("disk.img")], before);
    const VMSnapshot snapshot = Engine::createSnapshot(machine.claim(), machine.spec, {}, {});
    Machine::write(elsewhere, 0, "changed");
    Engine::restoreSnapshot(machine.claim(), snapshot, machine.spec);
    // Restoring has to go through the link as well: the file elsewhere begins with "a" again, not
    // with the "c" of "changed".
    EXPECT_EQ(Machine::read(elsewhere, 0, 1), QByteArray("a"));
    QFile::remove(elsewhere);
    EXPECT_THROW(Engine::exportBundleArchive(machine.claim(), machine.spec, archive), VMDiskError);
}

TEST(BundleArchive, IsOneThatTarReadsAndWrites) {
    const Machine machine;
    const QString archive = machine.folder.filePath(QStringLiteral("a.vexovm.tar.gz"));
    const auto sent = Machine::contents(machine.spec.bundlePath);
    Engine::exportBundleArchive(machine.claim(), machine.spec, archive);
    // Tests both directions: tar unpacks the archive, then packs the folder anew with sparse
    // entries (-S) and names that begin with ./. The record is removed in between, so the import
    // has to work from the files alone.
    shell(machine.folder.path(),
          QStringLiteral("mkdir out; tar -xzf a.vexovm.tar.gz -C out; cd out; mv dev-* Old.vexovm; "
                         "rm Old.vexovm/vexovm-manifest.json; tar -czSf ../a.vexovm.tar.gz ./Old.vexovm"));
    EXPECT_EQ(Machine::contents(machine.folder.filePath(QStringLiteral("out/Old.vexovm"))), sent);
    const auto imported = Engine::importBundleArchive(archive, machine.root()).machine;
    EXPECT_EQ(Machine::contents(imported.bundlePath), sent);
    // Without a record the name comes from the folder, Old.vexovm, and the rest is filled in; the
    // disk size of 4 fits the image, which is 4 GiB long.
    EXPECT_EQ(imported.name, QStringLiteral("Old"));
    EXPECT_EQ(std::tuple(imported.guestOS, imported.cpuCount, imported.diskSizeGB), std::tuple(VMGuestOS::linux, 4, 4));
}

TEST(BundleArchive, WhatAnotherVersionHasWrittenCostsNothingElse) {
    const Archived machine;
    // Exports, unpacks, runs a sed command over the record and packs again, so that the edit is
    // what sets the record apart from an exported one. Removing out at the end lets this run more
    // than once on the same machine.
    const auto archiveWith = [&](const char* edit) {
        machine.save();
        shell(machine.folder.path(),
              QStringLiteral("mkdir out; tar -xzf a.vexovm.tar.gz -C out; sed -i '%1' out/*/vexovm-manifest.json; "
                             "tar -czSf a.vexovm.tar.gz -C out $(ls out); rm -r out")
                  .arg(QLatin1StringView(edit)));
    };
    archiveWith("s/virtioBlock/ufs/");
    const auto imported = Engine::importBundleArchive(machine.archive(), machine.root()).machine;
    EXPECT_EQ(std::tuple(imported.extraDisks, imported.snapshots.size()), std::tuple(machine.spec.extraDisks, 1));
    EXPECT_TRUE(imported.notes.contains(u"storageBus: \"ufs\"")) << qPrintable(imported.notes);

    // The disks may be somebody's only backup.
    for (const auto& [edit, name, lost] :
         {std::tuple("s/\"linux\"/\"haiku\"/; /cpuCount/d", "Dev (Imported)", 2), {"1s/{/[/", "dev-", 5}}) {
        // The first edit spoils two fields, with an unknown guest and no processor count, and the
        // rest of the record still counts. The second turns the first { into [, which makes the
        // whole record unreadable, so the name comes from the folder and five things are lost.
        archiveWith(edit);
        const auto damaged = Engine::importBundleArchive(machine.archive(), machine.root());
        EXPECT_EQ(Machine::read(damaged.machine.diskImagePath(), 0, 1), "a");
        EXPECT_TRUE(damaged.machine.name.startsWith(QLatin1StringView(name))) << qPrintable(damaged.machine.name);
        EXPECT_EQ(damaged.machine.guestOS, VMGuestOS::linux);
        EXPECT_EQ(damaged.machine.extraDisks.value(0).filename, machine.spec.extraDisks[0].filename);
        // The first remark lists what was lost, split by commas: one comma means 2 things, four
        // mean 5.
        EXPECT_EQ(damaged.remarks.value(0).count(u',') + 1, lost) << qPrintable(damaged.remarks.join(u'\n'));
        EXPECT_TRUE(damaged.isGuessed && damaged.machine.notes.contains(u"guestOS"));
    }
}

TEST(BundleArchive, TextsThatNobodyCanReadCostNothingElse) { // each search would stand still over them
    // Both cases hold about 2 million characters, once in the notes and once as 20 tags of 100000.
    // Only the oversized part may go: the short tag survives beside the long notes, and the short
    // notes beside the long tags.
    for (const auto& [notes, tags] : {std::pair(QString(2'000'000, u'é'), QStringList("dev")),
                                      {"Log in as dev.", QStringList(20, QString(100'000, u'é'))}}) {
        Machine machine;
        machine.spec.notes = notes;
        machine.spec.tags = tags;
        const VMMachineSpec there = arrived(machine);
        EXPECT_EQ(there.extraDisks, machine.spec.extraDisks);
        EXPECT_EQ(there.notes.startsWith("Log in as dev."), notes.size() < 100);
        EXPECT_EQ(there.tags, tags.size() == 1 ? tags : QStringList());
        EXPECT_LT(there.notes.size(), 1000);
    }
}

TEST(BundleArchive, NamesThatNobodyCouldTypeAreShortened) { // a question about such a snapshot took minutes
    const Archived machine;
    VMMachineSpec spec = machine.spec;
    const QString endless(7'000'000, u'D');
    spec.snapshots[0].name = endless;
    spec.nbdDisks.append({.id = QUuid::createUuid(), .name = endless, .nbdURL = "nbd://nas.example/data"});
    Engine::exportBundleArchive(machine.claim(Use::exporting), spec, machine.archive());
    const VMMachineSpec there = Engine::importBundleArchive(machine.archive(), machine.root()).machine;
    EXPECT_EQ(there.extraDisks, spec.extraDisks);
    EXPECT_EQ(there.snapshots[0].diskCloneFilename, spec.snapshots[0].diskCloneFilename);
    EXPECT_TRUE(endless.startsWith(there.snapshots[0].name) && endless.startsWith(there.nbdDisks[0].name));
    EXPECT_LT(there.snapshots[0].name.size() + there.nbdDisks[0].name.size(), 100'000);
}

TEST(BundleArchive, HostileOnesLeaveNoTrace) {
    const struct {
        const char *make, *problem;
    } cases[] = {
        {"ln -s /etc x.vexovm/link", "Security check blocked symlink/special archive entry: lrwxrwxrwx"},
        {"ln x.vexovm/disk.img x.vexovm/link", "Security check blocked symlink/special archive entry: "},
        {"mkfifo x.vexovm/pipe", "Security check blocked symlink/special archive entry: p"},
        {"set -- -P --transform 's,^x.vexovm/disk,../up,'", "Security check blocked unsafe archive path: ../up.img"},
        {"set -- -P --transform 's,^x.vexovm/disk,/tmp/up,'",
         "Security check blocked unsafe archive path: /tmp/up.img"},
        {"mv x.vexovm other; set -- other", "No VM bundle directory found inside archive."},
        {"rm -r x.vexovm; set -- -T /dev/null", "Archive is empty."},
    };
    for (const auto& c : cases) {
        const Machine machine;
        // The line in make runs before tar and may set arguments that stand before x.vexovm. With
        // "mv x.vexovm other; set -- other" the folder is gone, so tar packs other alone. -P keeps
        // tar from stripping ../ or / from names, and -T /dev/null gives it no names at all, hence
        // an empty archive.
        shell(machine.folder.path(),
              QStringLiteral("mkdir x.vexovm; echo hello >x.vexovm/disk.img; %1; [ ! -e x.vexovm ] || set -- \"$@\" "
                             "x.vexovm; tar -czf a.vexovm.tar.gz \"$@\"")
                  .arg(QLatin1StringView(c.make)));
        const auto before = Machine::contents(machine.folder.path());
        try {
            Engine::importBundleArchive(machine.folder.filePath(QStringLiteral("a.vexovm.tar.gz")), machine.root());
            ADD_FAILURE() << c.make;
        } catch (const VMDiskError& error) {
            EXPECT_TRUE(
                error.text().startsWith(QStringLiteral("Disk image operation failed: ") + QLatin1StringView(c.problem)))
                << qPrintable(error.text());
        }
        EXPECT_EQ(Machine::contents(machine.folder.path()), before);
    }
}

TEST(BundleArchive, ARecordMayNotNameFilesElsewhere) {
    Archived machine;
    machine.spec.snapshots[0].nvramCloneFilename = QStringLiteral("../../other.vexovm/disk.img");
    // The path is written in the record, and the export lets it pass, so the import must check the
    // names it finds there and not only those of the archive's entries.
    machine.save();
    EXPECT_TRUE(machine.problemOfImport().contains(QStringLiteral("Security check blocked unsafe archive path")));
}

TEST(BundleArchive, DamagedOnesAreRefusedWhereverTheyEnd) {
    Archived machine;
    QByteArray noise(3 * Machine::MiB, Qt::Uninitialized); // several blocks of the compression
    QRandomGenerator(1).generate(reinterpret_cast<quint32*>(noise.data()),
                                 reinterpret_cast<quint32*>(noise.data() + noise.size()));
    Machine::write(machine.spec.diskImagePath(), 0, noise);
    machine.save();
    const QByteArray whole = Platform::Files::read(machine.archive());
    QList<qsizetype> cuts{0, 1, whole.size() / 2, whole.size() - 1};
    // Each later block starts with these bytes of a gzip header. A cut just before one leaves only
    // complete gzip streams, so decompression alone reports no error and the import has to notice
    // that the end of the archive is missing.
    for (qsizetype member = 0; (member = whole.indexOf(QByteArray("\x1f\x8b\x08\0\0\0\0\0", 8), member + 1)) > 0;)
        cuts.append(member);
    EXPECT_GE(cuts.size(), 7);
    for (qsizetype cut : cuts) {
        Platform::Files::replace(machine.archive(), whole.left(cut));
        EXPECT_NE(machine.problemOfImport(), QString()) << cut << " of " << whole.size();
    }
    QByteArray changed = whole;
    // A single flipped bit keeps the length, so a check of the size alone would not find it.
    changed[whole.size() / 2] = char(changed[whole.size() / 2] ^ 1);
    Platform::Files::replace(machine.archive(), changed);
    EXPECT_NE(machine.problemOfImport(), QString());
}

TEST(BundleArchive, AFailedExportKeepsTheEarlierArchive) {
    const Archived machine;
    machine.save();
    const auto before = Machine::contents(machine.folder.path());
    std::stop_source stop;
    const VMDiskWork work{stop.get_token(), [&](qint64, qint64) { stop.request_stop(); }};
    EXPECT_THROW(Engine::exportBundleArchive(machine.claim(), machine.spec, machine.archive(), work),
                 VMDiskWorkStopped);
    EXPECT_EQ(Machine::contents(machine.folder.path()), before);

    const QByteArray earlier = Platform::Files::read(machine.archive());
    QFile::remove(machine.spec.diskImagePath());
    EXPECT_THROW(machine.save(), VMDiskError);
    EXPECT_EQ(Platform::Files::read(machine.archive()), earlier);
}

TEST(BundleArchive, NoCopyLeavesOutADiskWhoseDriveHasFailed) {
    const Archived machine;
    machine.save();
    const QByteArray earlier = Platform::Files::read(machine.archive());
    const QByteArray disks = QFile::encodeName(machine.spec.extraDisksDirectory());
    // Mounts a file system that nobody serves over the folder of the data disks. Closing the
    // descriptor below ends its connection, after which accesses fail at once; if it stayed open,
    // they would wait for an answer. The export and the clone must report that failure and not
    // take the folder for an empty one.
    Platform::Descriptor drive(::open("/dev/fuse", O_RDWR | O_CLOEXEC));
    const QByteArray options = "fd=" + QByteArray::number(drive.get()) + ",rootmode=40000,user_id=0,group_id=0";
    if (::mount("failing", disks.constData(), "fuse", 0, options.constData()) != 0)
        GTEST_SKIP() << "only root can mount one";
    drive = {};
    EXPECT_THROW(machine.save(), Platform::Files::Error);
    EXPECT_THROW(VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("Copy"), machine.root()),
                 Platform::Files::Error);
    ::umount2(disks.constData(), MNT_DETACH);
    EXPECT_EQ(Platform::Files::read(machine.archive()), earlier);
}

TEST(BundleArchive, TwoExportsIntoOneFileDontReplaceEachOther) {
    const Archived machine, other;
    // A second way to the same folder, so the two exports name one file by different paths, and
    // comparing the paths as text would not find the clash.
    const QString otherWay = machine.folder.filePath(QStringLiteral("link"));
    ASSERT_TRUE(QFile::link(machine.folder.path(), otherWay));
    int refused = 0;
    const VMDiskWork work{.progress = [&](qint64, qint64) {
        // Only the first progress call tries the other export. refused goes on counting calls, so
        // it also proves that there was one.
        if (refused++) return;
        EXPECT_THROW(Engine::exportBundleArchive(other.claim(), other.spec, otherWay + "/a.vexovm.tar.gz"),
                     Platform::Error);
    }};
    Engine::exportBundleArchive(machine.claim(), machine.spec, machine.archive(), work);
    EXPECT_GT(refused, 0);
    // Once the first export is done, the same file has to be free again.
    Engine::exportBundleArchive(other.claim(), other.spec, machine.archive());
}

TEST(BundleArchive, AMachineLeavesADriveThatTakesNothingMore) {
    const Archived machine;
    // A folder in the place of the record can't be overwritten as a file, whatever the rights of
    // the user. The export has to take the record from the spec it is given.
    ASSERT_TRUE(QDir(machine.spec.bundlePath).mkdir(QStringLiteral("vexovm-manifest.json"))); // stops root too
    machine.save();
    EXPECT_EQ(Engine::importBundleArchive(machine.archive(), machine.root()).machine.extraDisks,
              machine.spec.extraDisks);
}

TEST(BundleArchive, WhatLiesAroundTheMachineIsPassedOver) {
    // Each line packs x.vexovm with something that isn't part of the machine: a file or a hidden
    // folder whose name ends alike, a folder .unrecorded-disk.img inside it, or zeros that dd
    // appends after the compressed data, up to a multiple of 400 KiB.
    for (const char* make :
         {"echo fork >._x.vexovm; tar -czf a.tgz ._x.vexovm x.vexovm",
          "mkdir .old.vexovm; tar -czf a.tgz .old.vexovm x.vexovm",
          "echo note >a.vexovm; tar -czf a.tgz a.vexovm x.vexovm",
          "mkdir x.vexovm/.unrecorded-disk.img; touch x.vexovm/.unrecorded-disk.img/x; tar -czf a.tgz x.vexovm",
          "tar -cz x.vexovm | dd of=a.tgz bs=400k conv=sync iflag=fullblock"}) {
        const Machine machine;
        const QString archive = machine.folder.filePath(QStringLiteral("a.tgz"));
        shell(machine.folder.path(), QStringLiteral("mkdir x.vexovm; echo hello >x.vexovm/disk.img; ") + make);
        const auto imported = Engine::importBundleArchive(archive, machine.root()).machine;
        EXPECT_EQ(Machine::contents(imported.bundlePath).keys(), QStringList{"disk.img"}) << make;
        Engine::exportBundleArchive(VMMachineClaim::take(imported.bundlePath, Use::exporting), imported, archive);
        EXPECT_EQ(Platform::Files::read(Engine::importBundleArchive(archive, machine.root()).machine.diskImagePath()),
                  "hello\n")
            << make;
    }
}

TEST(BundleArchive, OneWithoutADiskIsNoMachine) {
    const Archived machine;
    // Packed with tar, because an export without disk.img would fail before there was an archive.
    shell(machine.root(), QStringLiteral("tar -czSf ../a.vexovm.tar.gz --exclude disk.img *.vexovm"));
    EXPECT_TRUE(machine.problemOfImport().startsWith(u"Virtual disk image not found at dev-"));
}

TEST(BundleArchive, IsMeasuredBeforeItGoesToADriveOfSmallFiles) {
    const Machine machine;
    const QString target = machine.folder.filePath(QStringLiteral("dev.vexovm.tar.gz"));
    // Asks whether the archive may become larger than limit on the drive of target. The limit
    // counts only while statfs reports FAT: 1 MiB is then too little and 8 MiB is enough.
    const auto outgrows = [&](qint64 limit) {
        return Engine::mayOutgrowDrive(machine.spec, target, limit).has_value();
    };
    EXPECT_FALSE(outgrows(Machine::MiB));
    drivesAreFAT = true;
    EXPECT_TRUE(outgrows(Machine::MiB));
    EXPECT_FALSE(outgrows(8 * Machine::MiB));
    // Later tests in this process would otherwise see FAT drives too.
    drivesAreFAT = false;
}

} // namespace
