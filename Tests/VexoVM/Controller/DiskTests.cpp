// What a disk needs beside its file.
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Firmware.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QProcess>

namespace {
namespace Files = Platform::Files;

// The disk and the hardware that starts it have to come back together. A system for UEFI would not
// start if the rollback restored the file and left the machine at the BIOS that the other disk
// needed.
TEST(Disks, ARollbackAfterAnotherDiskWasTriedBringsBackWhatStartsTheOldOne) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        state.machines[0].architecture = VMArchitecture::arm64Native;
        Files::replace(state.machines[0].diskImagePath(), "a system that starts by UEFI");
    });
    const QString disk = studio.folder.filePath("old.vmdk"), raw = disk + ".raw";
    // 510 bytes of filler and the signature 55 AA make one boot sector of 512 bytes, which marks a
    // disk that a BIOS can start. A MiB of zeros follows.
    Files::replace(raw, QByteArray(510, '\x90') + "\x55\xaa" + QByteArray(1 << 20, 0));
    ASSERT_TRUE(runCommand("qemu-img", {"convert", "-f", "raw", "-O", "vmdk", raw, disk}).ok);
    await(studio->hostIsKnown());
    const QUuid id = studio.id();
    ASSERT_TRUE(studio.request(studio->snapshots().createSnapshot(id, "Before", "")));
    // A copy from before the import. It keeps the snapshot's id and the hardware that the rollback
    // is measured by.
    const VMMachineSpec before = studio.machine();
    studio.desktop.choices = {{disk}};
    studio.desktop.buttons = {"Replace Disk"};
    ASSERT_TRUE(studio.request(studio->disks().importAndConvertExternalDisk(id))) << qPrintable(studio.error());
    ASSERT_TRUE(studio.machine().hasLegacyBIOS());

    ASSERT_TRUE(studio.request(studio->snapshots().restoreSnapshot(before.snapshots[0].id, id)));
    EXPECT_TRUE(Files::read(studio.machine().diskImagePath()).startsWith("a system"));
    EXPECT_EQ(studio.machine().hardware(), before.hardware());
}

TEST(Disks, ADriveThatIsAwayGetsNoMachineBelowItsMountPoint) {
    SmallDrive drive(40);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    TestStudio studio({}, [&](auto& state) { state.settings.vmStorageRootPath = drive.path(); });
    VMMachineSpec wanted = VMMachineSpec::forGuest(VMGuestOS::linux);
    // Gives the folder in which the new machine's bundle lies, or the error if none was made, so
    // that a failed expectation shows the reason.
    const auto make = [&] {
        const auto made = studio.request(studio->createMachine(wanted, {}));
        return made ? QFileInfo(studio->machine(made->created)->bundlePath).path() : studio.error();
    };
    EXPECT_EQ(make(), drive.path());
    ASSERT_TRUE(studio.request(studio->deleteMachine(studio.id()))); // the inventory knows of none there
    drive.pull();
    // The machine is still made, in the default folder, and the error tells why it isn't on the
    // drive.
    EXPECT_EQ(make(), VexoVMSettings::defaultStorageRoot());
    EXPECT_TRUE(studio.error().startsWith("The storage folder " + drive.path() + " can't be reached"));
    // Files written below an empty mount point would be covered as soon as the drive is mounted
    // there again. Hidden ones count too.
    EXPECT_TRUE(QDir(drive.path()).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));
    drive.plugIn(); // another one in its place, or the same after it was erased
    // The setting has outlived the fallback: with the drive back, new machines go there without
    // anybody choosing it again.
    EXPECT_EQ(make(), drive.path());
    EXPECT_TRUE(QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively());
}

TEST(Disks, OneInTheNetworkBelongsToTheMachineThatHasItInItsMemory) {
    TestStudio studio({"db", "db Clone"}, [](VMStore::PersistedState& state) {
        for (VMMachineSpec& machine : state.machines)
            machine.nbdDisks = {{.id = QUuid::createUuid(), .name = "Data", .nbdURL = "nbd://localhost/data"}};
        // The same disk in another spelling: the scheme in capitals, the loopback address for
        // localhost, NBD's standard port 10809 written out, and a space at the end. Compared as
        // plain text, the two would pass for different disks.
        state.machines[1].nbdDisks[0].nbdURL = "NBD://127.0.0.1:10809/data ";
        Files::replace(state.machines[0].savedStatePath(), "memory");
    });
    // The message has to name the machine that holds the disk, so a start that fails for another
    // reason doesn't count.
    const auto isRefused = [&] {
        return !studio.request(studio->startMachine(studio.id(1), {.headless = true})) &&
               studio.error().startsWith("'db' is using the disk nbd://localhost/data.");
    };
    EXPECT_TRUE(isRefused()) << qPrintable(studio.error());
    // The saved memory must have been noticed before the folder is renamed, since the file can't
    // be found after that and the refusal has to hold all the same.
    ASSERT_TRUE(eventually([&] { return studio->runStates.hasSavedMemory(studio.id(0)); }));
    const QString folder = studio.machine(0).bundlePath;
    ASSERT_TRUE(QDir().rename(folder, folder + ".away")); // its drive is unplugged, and comes back with the memory
    EXPECT_TRUE(isRefused()) << qPrintable(studio.error());
    ASSERT_TRUE(QDir().rename(folder + ".away", folder));
    // Only the machine with the saved memory changes to reading. That is enough for the other one
    // to start, though its own disk stays writable.
    studio->updateMachine(studio.id(0), [](VMMachineSpec& machine) { machine.nbdDisks[0].readOnly = true; });
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(1), {.headless = true}))) << qPrintable(studio.error());
    await(studio->forceStop(studio.id(1)));
}

TEST(Disks, AMachineFromAnotherKindOfComputerGetsFirmwareSettingsThatAreReadHere) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        Files::replace(state.machines[0].firmwareVariablesPath(), QByteArray(128 << 10, 'v'));
    });
    const QString settings = studio.machine().firmwareVariablesPath();
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(), {.headless = true}))) << qPrintable(studio.error());
    await(studio->forceStop(studio.id()));
    // The old settings are kept beside the new ones, with all their 131072 bytes, while a larger
    // file takes their place for the firmware used here.
    EXPECT_EQ(QFileInfo(settings + ".foreign").size(), 128 << 10);
    EXPECT_GT(QFileInfo(settings).size(), 128 << 10);
}

TEST(Disks, ACloneOfWhatNeverRanSaysHowToGetIn) {
    TestStudio studio({"web"}, [](auto& state) { state.machines[0].cloudInitSeedISOPath = "/images/seed.iso"; });
    const auto remark = [&] {
        // Clones the last machine in the list: first the original, then the clone that came of it,
        // which is why the boot time below is set on id(1).
        const auto clone = studio.request(studio->cloneMachine(studio.machine(int(studio->machines->size()) - 1).id));
        return clone ? clone->text.contains("Cloud-Init") : !studio.error().isEmpty();
    };
    EXPECT_TRUE(remark());
    studio->updateMachine(studio.id(1), [](auto& machine) { machine.lastBootedAt = QDateTime::currentDateTime(); });
    EXPECT_FALSE(remark());
}

// Starts a guest of another studio in the moment in which this one begins to work on the machine's files.
class GuestElsewhere : Platform::Reader {
public:
    GuestElsewhere(const VMStudioViewModel& studio, const QString& disk) : m_studio(studio), m_disk(disk) { follow(); }
    // qemu-io would sleep on for minutes. Waiting for its end makes sure that the disk is free
    // before the next round writes to it.
    ~GuestElsewhere() {
        m_guest.kill();
        m_guest.waitForFinished();
    }

private:
    // Looks through the news within track(), and sourceChanged() leads back here, so the guest
    // starts as soon as news of work with an action appears. That may be in the constructor
    // already, if there is such news by then.
    void follow() {
        const auto isWork = [](const VMNews& news) { return news.kind == VMNews::work && news.action; };
        const bool hasBegun = track([&] { return std::ranges::any_of(m_studio.news.all(), isWork); });
        // Later news must not start a second guest while the first has the disk.
        if (!hasBegun || m_guest.state() != QProcess::NotRunning) return;
        // Writes 1 MiB of 0x67, the letter g, and then sleeps for 600000 ms, ten minutes, with the
        // disk still open. The loop below holds up this thread until the g is in the file, so the
        // studio's work goes on only when the guest has really begun.
        m_guest.start("qemu-io", {"-f", "raw", m_disk, "-c", "write -P 0x67 0 1M", "-c", "sleep 600000"});
        while (!Files::read(m_disk).startsWith('g')) QThread::msleep(10);
    }
    void sourceChanged() override { follow(); }

    // Only a reference, so the studio has to outlive this object.
    const VMStudioViewModel& m_studio;
    const QString m_disk;
    QProcess m_guest;
};

// On a drive in the network, for instance. Its work would be gone with the disk that is replaced, and a copy would hold
// one half from before it and one from after.
TEST(Disks, WorkOnAMachineThatIsStartedElsewhereMeanwhileCountsForNothing) {
    // Four times what the guest writes, so a copy made across its start could hold both letters.
    const QByteArray content(4 << 20, 'd');
    TestStudio studio(
        {"web"}, [&](VMStore::PersistedState& state) { Files::replace(state.machines[0].diskImagePath(), content); });
    const QUuid id = studio.id();
    const QString disk = studio.machine().diskImagePath(), archive = studio.folder.filePath("web.tar.gz");
    ASSERT_TRUE(studio.request(studio->snapshots().createSnapshot(id, "Before", {})));
    const VMMachineSpec before = studio.machine();
    // Kept as functions, because an operation may begin only when its GuestElsewhere is there to
    // watch for it.
    const std::function<Operation()> operations[]{
        [&] { return studio->snapshots().restoreSnapshot(before.snapshots[0].id, id); },
        [&] { return studio->snapshots().createSnapshot(id, "Torn", {}); },
        [&] { return studio->cloneMachine(id); },
        [&] { return studio->disks().exportPortableArchive(id); },
    };
    for (const auto& operation : operations) {
        studio.desktop.targets = {archive};
        // Puts the d back at the start. With the g of the round before still there, the wait for
        // the guest would end before it had written anything.
        Files::replace(disk, content);
        const GuestElsewhere guest(*studio.studio, disk);
        EXPECT_FALSE(studio.request(operation()));
        EXPECT_EQ(studio.error(), "Another program uses this disk: " + disk);
        // The guest's work is still in place, so not even the rollback has put its own file there.
        EXPECT_TRUE(Files::read(disk).startsWith('g'));
        // News of work left from this round would start the next guest in its constructor, before
        // the operation has begun.
        studio.forgetNews();
    }
    // None of the refused operations leaves anything behind: no clone, no torn snapshot, no half
    // archive.
    EXPECT_EQ(studio->machines->size(), 1);
    EXPECT_EQ(studio.machine().snapshots, before.snapshots);
    EXPECT_FALSE(QFileInfo::exists(archive));
}

// The stick was full, or somebody has pulled it. Grown again, a guest would mount it, with zeros in its files.
TEST(Disks, OneThatWasCutOffOnItsWayIsToldOfAndUsedOnlyOnAPersonsWord) {
    TestStudio studio({"web"});
    const QUuid id = studio.id();
    const QString disk = studio.machine().diskImagePath();
    const qint64 sizeGB = studio.machine().diskSizeGB;
    ASSERT_TRUE(studio.request(studio->snapshots().createSnapshot(id, "Before", "")));
    const VMSnapshot snapshot = studio.machine().snapshots[0];
    const auto measured = [&] {
        // Emptied first, so that an entry for the machine proves a new measurement and not one
        // from before the file was resized.
        studio->cachedPrimaryDiskBytes.setAll({});
        studio->refreshDiskAndHibernationCache();
        return eventually([&] { return studio->cachedPrimaryDiskBytes.contains(id); });
    };
    // Sizes are told in units of 2^30 bytes: 2,000,000,000 / 1,073,741,824 is 1.86. The last file
    // lacks 100,000,000 bytes, or 0.09 of a unit, so it ends in .9 and shows that even a small
    // loss on a large disk is told.
    for (const auto& [size, told] : {std::pair<qint64, const char*>(0, "disk.img (0 of"),
                                     {2'000'000'000, "disk.img (1.86 of"},
                                     {(sizeGB << 30) - 100'000'000, ".9 of"}}) {
        ASSERT_TRUE(QFile::resize(disk, size) && measured());
        EXPECT_TRUE(eventually([&] { return studio.error().contains(told); })) << qPrintable(studio.error());
        // The recorded size must not follow the file down, or nothing would show any longer that a
        // part is missing.
        EXPECT_EQ(studio.machine().diskSizeGB, sizeGB);
        ASSERT_TRUE(QFile::resize(disk, sizeGB << 30) && measured()); // copied once more
        EXPECT_TRUE(eventually([&] { return studio.error().isEmpty(); })) << qPrintable(studio.error());
    }

    ASSERT_TRUE(QFile::resize(disk, 2'000'000'000) && measured());

    // Neither of these counts as a person's word, so the start is refused with the same message.
    for (const Asker by : {Asker::launch, Asker::confirmedLink}) {
        EXPECT_FALSE(studio.request(studio->startMachine(id, {.by = by})));
        EXPECT_TRUE(studio.error().contains("disk.img (1.86 of")) << qPrintable(studio.error());
    }
    studio.desktop.buttons = {"Cancel"};
    EXPECT_FALSE(studio.request(studio->disks().expandPrimaryDisk(id, 8)));
    EXPECT_EQ(QFileInfo(disk).size(), 2'000'000'000);

    // Whole again, so that what follows is about the snapshot's copy alone.
    ASSERT_TRUE(QFile::resize(disk, sizeGB << 30) && measured());

    // The copy in the snapshot can be cut off as well, and cancelling must leave the whole disk as
    // it is. The last size stays for the rollback below, which then goes ahead with a copy of 1.86
    // GiB.
    for (const int size : {0, 2'000'000'000}) {
        ASSERT_TRUE(QFile::resize(studio.machine().snapshotFilePath(snapshot.diskCloneFilename), size));
        studio.desktop.buttons = {"Cancel"};
        EXPECT_FALSE(studio.request(studio->snapshots().restoreSnapshot(snapshot.id, id)));
        EXPECT_EQ(QFileInfo(disk).size(), sizeGB << 30);
    }
    studio.desktop.buttons = {"Roll Back"};
    ASSERT_TRUE(studio.request(studio->snapshots().restoreSnapshot(snapshot.id, id))) << qPrintable(studio.error());
    EXPECT_EQ(studio.machine().diskSizeGB, sizeGB) << "what it lacks stays known";

    studio.desktop.buttons = {"Use What Is Left"};
    await(studio->confirmCutOffDisks(id, Asker::person));
    // The 1.86 GiB that are left are recorded as 2, rounded up, and the disk no longer grows by
    // itself.
    EXPECT_EQ(std::pair(studio.machine().diskSizeGB, studio.machine().autoExpandDisk), std::pair(qint64(2), false));
    await(studio->confirmCutOffDisks(id, Asker::launch)); // it is no question any more
}

TEST(Disks, WhatLacksItsLastMegabytesIsCutOffAndWhatAPersonPutThereIsWhole) {
    TestStudio studio({"web"}, [](auto& state) { QFile::resize(state.machines[0].diskImagePath(), 2ll << 30); });
    const QUuid id = studio.id();
    ASSERT_TRUE(studio.request(studio->disks().addSecondaryDisk(id, "Photos", 2)));
    ASSERT_TRUE(studio.request(studio->snapshots().createSnapshot(id, "Before", "")));
    const VMMachineSpec machine = studio.machine();
    const QString disk = machine.diskImagePath(), data = machine.extraDiskPath(machine.extraDisks[0]),
                  saved = machine.snapshotFilePath(machine.snapshots[0].diskCloneFilename);
    // Refreshes until the recorded sizes of the disk, the extra disk and the snapshot's copy equal
    // those of the files. The record uses each file's place in the bundle as its key, not the full
    // path.
    const auto isKnown = [&] {
        return eventually([&] {
            studio->refreshDiskAndHibernationCache();
            const QMap<QString, qint64> sizes = studio.machine().diskBytes;
            return std::ranges::all_of(QStringList{disk, data, saved}, [&](const QString& file) {
                return sizes.value(machine.placeInBundle(file)) == QFileInfo(file).size();
            });
        });
    };
    ASSERT_TRUE(isKnown());
    for (const QString& file : {disk, data}) {
        ASSERT_TRUE(QFile::resize(file, 2'000'000'000)); // 7 % are missing
        EXPECT_FALSE(studio.request(studio->startMachine(id, {.by = Asker::launch})));
        EXPECT_TRUE(studio.error().contains(QFileInfo(file).fileName() + " (1.86 of 2")) << qPrintable(studio.error());
        EXPECT_EQ(QFileInfo(file).size(), 2'000'000'000);
        // Made whole before the next round, so that the message there can only be about the other
        // file.
        ASSERT_TRUE(QFile::resize(file, 2ll << 30));
    }
    ASSERT_TRUE(QFile::resize(saved, 2'000'000'000));
    studio.desktop.buttons = {"Cancel"};
    EXPECT_FALSE(studio.request(studio->snapshots().restoreSnapshot(machine.snapshots[0].id, id)));
    ASSERT_TRUE(QFile::resize(saved, 2ll << 30));

    // Asked on behalf of a launch, which can't give a person's word, so it passes only if there is
    // nothing to confirm.
    const auto isWhole = [&] { return studio.passes(studio->confirmCutOffDisks(id, Asker::launch)); };
    ASSERT_TRUE(QFile::resize(disk, 2'900'000'000)); // grown by hand
    EXPECT_TRUE(isWhole() && isKnown());
    const QString other = studio.folder.filePath("other.qcow2");
    // 2300 MiB are about 2.25 GiB: less than the 2.7 GiB of the disk it replaces, and no whole
    // number of GiB. Neither may be taken for a cut, as a person has chosen this disk.
    ASSERT_TRUE(runCommand("qemu-img", {"create", "-f", "qcow2", other, "2300M"}).ok);
    studio.desktop.choices = {{other}};
    EXPECT_TRUE(studio.request(studio->disks().importAndConvertExternalDisk(id))) << qPrintable(studio.error());
    EXPECT_EQ(QFileInfo(disk).size(), 2300ll << 20);
    EXPECT_TRUE(isWhole() && isKnown());
    // Back to the snapshot's 2 GiB, so the disk shrinks once more without counting as cut off.
    EXPECT_TRUE(studio.request(studio->snapshots().restoreSnapshot(machine.snapshots[0].id, id)));
    EXPECT_TRUE(isWhole() && isKnown());
    studio->updateMachine(id, [&](auto& record) { // as an earlier version leaves it that replaces the disk
        record.diskBytes[machine.placeInBundle(disk)] = 32ll << 30;
    });
    // A record of 32 GiB beside a disk of 2 GiB raises no question, and the next refresh brings
    // the record back to the file's real size.
    EXPECT_TRUE(isWhole() && isKnown());
}

} // namespace
