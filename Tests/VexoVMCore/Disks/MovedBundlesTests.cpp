/*
 * Checks that a machine whose folder has moved is found again and that the paths in its record are
 * brought along. The fixture makes a real machine in a temporary folder but lets the record name a
 * former home; moveTo then renames the bundle into a new root. From there the tests hand record
 * and inventory to MovedBundles::find, apply the found path with follow, or let settle correct the
 * settings. The default storage root lies outside the temporary folder and is shared by the tests,
 * so the fixture removes it after each.
 */
#include "Platform/Virtualization/Memory/SavedState.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/MovedBundles.h"
#include "VexoVMCore/Disks/Snapshots.h"

namespace {

// A home with a machine whose files were moved there. The inventory still tells of the place where they were.
struct Moved : testing::Test {
    // Only the record changes here; the files stay in machine.root() until moveTo. The installer
    // and the seed lie below the former root and should follow the machine, while the kernel in
    // /boot lies outside it and should not. The inventory takes a copy, so a later change to
    // machine.spec does not reach it.
    Moved() {
        inventory.settings.vmStorageRootPath = QStringLiteral("/media/away/VMs");
        machine.spec.bundlePath = formerRoot + u'/' + name;
        machine.spec.isoInstallerPath = formerRoot + QStringLiteral("/Images/debian.iso");
        machine.spec.cloudInitSeedISOPath = machine.spec.bundlePath + QStringLiteral("/cidata-seed.iso");
        machine.spec.linuxKernelPath = QStringLiteral("/boot/vmlinuz");
        inventory.machines = {machine.spec};
    }
    ~Moved() { QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively(); }
    // The bundle has to be in machine.root() when this is called, so a test that moves twice must
    // rename it back in between.
    void moveTo(const QString& root) {
        Platform::Files::makeFolder(root);
        ASSERT_TRUE(QDir().rename(machine.root() + u'/' + name, root + u'/' + name));
        // Only the second path has a %1, which becomes the bundle's folder name; the first passes
        // through replace unchanged.
        for (const char* file : {"/Images/debian.iso", "/%1/cidata-seed.iso"})
            Machine::write(root + QString::fromLatin1(file).replace(QStringLiteral("%1"), name), 0, "x");
    }

    // Declared before name, whose initializer reads the bundle path of the finished machine.
    Machine machine;
    // A sibling of this home: with a home of /home/dev the former root is /home/former/VexoVMs.
    // Nothing creates it unless a test does.
    const QString name = QFileInfo(machine.spec.bundlePath).fileName(),
                  formerRoot = QFileInfo(Platform::Files::home()).path() + QStringLiteral("/former/VexoVMs");
    VMStore::PersistedState inventory;
};

// The first round finds the bundle in the default root although the settings name /media/away/VMs;
// the second finds it in the folder that the settings name.
TEST_F(Moved, AMachineIsFoundInTheStorageFolderOrTheHomesOwn) {
    const QString drive = machine.folder.filePath(QStringLiteral("drive"));
    for (const QString& root : {VexoVMSettings::defaultStorageRoot(), drive}) {
        SCOPED_TRACE(qPrintable(root));
        moveTo(root);
        VMStore::PersistedState found = inventory;
        if (root == drive) found.settings.vmStorageRootPath = drive;
        // A reference into the copied inventory, so that after follow the second find sees the
        // corrected path in both of its arguments and has nothing left to look for.
        VMMachineSpec& spec = found.machines[0];
        const auto path = MovedBundles::find(spec, found);
        ASSERT_TRUE(path);
        MovedBundles::follow(spec, path->path);
        EXPECT_EQ(spec.bundlePath, root + u'/' + name);
        EXPECT_EQ(spec.isoInstallerPath, root + QStringLiteral("/Images/debian.iso"));
        EXPECT_EQ(spec.cloudInitSeedISOPath, spec.bundlePath + QStringLiteral("/cidata-seed.iso"));
        EXPECT_EQ(spec.linuxKernelPath, QStringLiteral("/boot/vmlinuz"));
        EXPECT_FALSE(MovedBundles::find(spec, found));
        // Puts the bundle back where moveTo takes it from in the next round.
        ASSERT_TRUE(QDir().rename(root + u'/' + name, machine.root() + u'/' + name));
    }
}

// Both records end in the same folder name, but the second already points at the place where the
// bundle now lies. Taking it for the first as well would leave two machines writing to one disk.
TEST_F(Moved, AFolderThatAnotherRecordHasStaysItsOwn) {
    moveTo(VexoVMSettings::defaultStorageRoot());
    VMMachineSpec owner = machine.spec;
    owner.bundlePath = VexoVMSettings::defaultStorageRoot() + u'/' + name;
    inventory.machines += owner;
    EXPECT_FALSE(MovedBundles::find(machine.spec, inventory));
}

// Rolled back on Monday, moved to a bigger drive on Tuesday: its disk is as old as the snapshot.
TEST_F(Moved, AMachineThatWasRolledBackIsNoOlderCopy) {
    const QString there = VexoVMSettings::defaultStorageRoot() + u'/' + name;
    const QDateTime before = QDateTime::currentDateTimeUtc().addDays(-30);
    const auto age = [&](const QString& path) {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite) && file.setFileTime(before, QFile::FileModificationTime));
    };
    moveTo(VexoVMSettings::defaultStorageRoot());
    // Two records are at work: this one has the real place and is used for snapshots, the one in
    // the inventory keeps the former path, so that find still has something to look for.
    VMMachineSpec here = machine.spec;
    here.bundlePath = there;
    const QString memory = here.savedStatePath();
    for (const bool isHibernated : {false, true}) {
        age(here.diskImagePath());
        if (isHibernated) {
            Machine::write(here.machineIdentifierPath(), 0, "x");
            Machine::write(memory, 0, Machine::savedMemory());
            // Has to follow the ageing of the disk, whose time is noted in the memory here.
            Platform::SavedState::addDiskTimes(memory, {.disks = {{.source = here.diskImagePath()}}});
            QString text = QString::fromLatin1(Platform::Files::read(memory));
            // The lookbehind matches just the digits after the key, so the replacement changes the
            // number and leaves the key as it is.
            static const QRegularExpression now(QStringLiteral("(?<=\"memory\":)\\d+"));
            Platform::Files::replace(memory, text.replace(now, QString::number(before.toSecsSinceEpoch())).toLatin1());
            // Writing the memory gave it a new time, so it is aged last.
            for (const QString& file : {memory, here.machineIdentifierPath()}) age(file);
        }
        const auto claim = VMMachineClaim::take(there, Use::snapshot);
        here.snapshots = {Engine::createSnapshot(claim, here, {}, {})};
        inventory.machines[0].snapshots = here.snapshots;
        // Booted an hour ago, with a disk 30 days old: before the rollback that looks like an
        // older copy, after it the age is explained.
        inventory.machines[0].lastBootedAt = QDateTime::currentDateTimeUtc().addSecs(-3600);
        // A folder that isn't found counts as outdated too, so the check after the rollback also
        // demands that find returns one.
        const auto isOutdated = [&] {
            const auto found = MovedBundles::find(inventory.machines[0], inventory);
            return !found || found->isOutdated;
        };
        EXPECT_TRUE(isOutdated());
        // The result tells whether a memory came back: false in the first round, true in the
        // second.
        EXPECT_EQ(Engine::restoreSnapshot(claim, here.snapshots[0], here), isHibernated);
        EXPECT_FALSE(isOutdated());
    }
}

TEST_F(Moved, ARollbackIsDoneAlsoWhereTheDriveCantTellOfASavedMemory) {
    moveTo(VexoVMSettings::defaultStorageRoot());
    VMMachineSpec here = machine.spec;
    here.bundlePath = VexoVMSettings::defaultStorageRoot() + u'/' + name;
    const QString memory = here.savedStatePath();
    // A symbolic link to itself, which can't be opened or followed. The name is there, yet nothing
    // can be learned about the memory, and wasUsed must then neither throw nor touch the disk's
    // time.
    ASSERT_TRUE(QFile::link(memory, memory));
    const QDateTime before(QDate(2026, 1, 3), QTime(9, 15));
    QFile disk(here.diskImagePath());
    ASSERT_TRUE(disk.open(QFile::ReadWrite) && disk.setFileTime(before, QFile::FileModificationTime));
    disk.close();
    EXPECT_NO_THROW(MovedBundles::wasUsed(here));
    EXPECT_EQ(QFileInfo(disk.fileName()).lastModified(), before) << "a memory would no longer know it";
}

TEST_F(Moved, OnlyTheUsualFoldersOfAnotherHomeBecomeThisOnes) {
    inventory.settings.imagesCacheDirectory = formerRoot + QStringLiteral("/Images");
    MovedBundles::settle(inventory.settings);
    EXPECT_EQ(inventory.settings.imagesCacheDirectory, VexoVMSettings::defaultImagesCacheRoot());
    EXPECT_EQ(inventory.settings.vmStorageRootPath, QStringLiteral("/media/away/VMs")) << "that drive may come back";

    // Now the storage folder does lie in the former home, but that home is named as a mount point
    // and so counts as a drive that is away.
    inventory.settings.vmStorageRootPath = formerRoot;
    inventory.settings.storageMountPoint = QFileInfo(formerRoot).path();
    MovedBundles::settle(inventory.settings);
    EXPECT_EQ(inventory.settings.vmStorageRootPath, formerRoot) << "so may one beside the home";

    const QString place = QFileInfo(formerRoot).path(), images = formerRoot + QStringLiteral("/Images");
    Platform::Files::makeFolder(place);
    // Replaces all settings, the mount point included, so that the existing folder is the only
    // thing left that speaks for keeping the path.
    inventory.settings = {.imagesCacheDirectory = images};
    MovedBundles::settle(inventory.settings);
    EXPECT_EQ(inventory.settings.imagesCacheDirectory, images) << "also one that is mounted by hand";
    // Removes only an empty folder, so this also shows that settle put nothing there.
    EXPECT_TRUE(QDir().rmdir(place));
}

// Its record would stay with the backup, which the next one writes over.
TEST_F(Moved, ABackupInTheHomeIsNoMachineWhoseDriveIsAway) {
    const QString drive = machine.folder.filePath(QStringLiteral("drive")), root = drive + QStringLiteral("/VMs");
    moveTo(VexoVMSettings::defaultStorageRoot());
    VMMachineSpec& spec = inventory.machines[0];
    // The disk was written after this boot, so its age is no reason to ask; what changes the
    // answer below is the state of the storage folder.
    spec.lastBootedAt = QDateTime::currentDateTimeUtc().addSecs(-3600);
    spec.bundlePath = root + u'/' + name;
    // False also when nothing is found; the checks that expect true need both a folder and the
    // doubt about it.
    const auto isAsked = [&] {
        const auto found = MovedBundles::find(spec, inventory);
        return found && found->isOutdated;
    };
    inventory.settings.vmStorageRootPath = root;
    EXPECT_TRUE(isAsked());
    Platform::Files::makeFolder(root);
    EXPECT_FALSE(isAsked()) << "only the machine has gone";
    inventory.settings.storageMountPoint = drive;
    EXPECT_TRUE(isAsked()) << "that folder was made in the drive's empty place";
    inventory.settings.vmStorageRootPath = VexoVMSettings::defaultStorageRoot();
    EXPECT_FALSE(isAsked()) << "its new place was chosen";
    inventory.settings.vmStorageRootPath = root;
    spec.lastBootedAt.reset();
    EXPECT_FALSE(MovedBundles::find(spec, inventory)) << "its disk may have been imported after the backup";
}

TEST_F(Moved, AStorageFolderThatCantBeMadeGivesWayToTheUsualOne) {
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    // No folder can be made below /proc, even by root.
    const auto made = VMManagerService::createMachine(request, QStringLiteral("/proc/away"), {.maxAllowedCPUCount = 1});
    EXPECT_EQ(QFileInfo(made.bundlePath).path(), VexoVMSettings::defaultStorageRoot());
    EXPECT_TRUE(QFileInfo::exists(made.diskImagePath()));
}

// Under another user name the rest of the home has come along too.
TEST_F(Moved, WhatAMachineUsesElsewhereInTheHomeIsFoundThere) {
    const QString home = Platform::Files::home(), formerHome = QFileInfo(formerRoot).path(),
                  here = VexoVMSettings::defaultStorageRoot() + u'/' + name;
    const QString own = home + QStringLiteral("/Projects"), disc = home + QStringLiteral("/Downloads/debian.iso");
    Platform::Files::makeFolder(own);
    Machine::write(disc, 0, "x");
    VMMachineSpec before = machine.spec;
    before.isoInstallerPath = formerHome + QStringLiteral("/Downloads/debian.iso");
    before.sharedFolders = {{.hostPath = formerHome + QStringLiteral("/Projects")},
                            {.hostPath = formerHome + QStringLiteral("/gone")}};
    // Works on a fresh copy each time, so changes to before take effect at the next call and no
    // result carries over.
    const auto followed = [&] {
        VMMachineSpec spec = before;
        MovedBundles::follow(spec, here);
        return spec;
    };
    // Downloads lies outside the former storage folder, so the path is carried from home to home.
    // The folder named gone has no counterpart here and keeps its old path.
    EXPECT_EQ(followed().isoInstallerPath, disc);
    EXPECT_EQ(followed().sharedFolders[0].hostPath, own);
    EXPECT_EQ(followed().sharedFolders[1].hostPath, before.sharedFolders[1].hostPath);

    // Once the former home exists, its folders may belong to somebody else, and the same record is
    // left alone.
    Platform::Files::makeFolder(formerHome);
    EXPECT_EQ(followed().sharedFolders[0], before.sharedFolders[0]) << "it is a neighbour's";
    EXPECT_TRUE(QDir().rmdir(formerHome));
    before.bundlePath = QStringLiteral("/media/stick/VexoVMs/") + name;
    before.sharedFolders[0].hostPath = QStringLiteral("/media/stick/Projects");
    EXPECT_EQ(followed().sharedFolders[0], before.sharedFolders[0]) << "that drive may come back";
    for (const QString& made : {own, QFileInfo(disc).path()}) QDir(made).removeRecursively();
}

TEST_F(Moved, MachinesWithoutARecordAreFound) {
    const QString bundle = machine.root() + u'/' + name;
    machine.spec.bundlePath = bundle;
    // Has the ending of a bundle but no disk in it, so it must not be listed.
    Platform::Files::makeFolder(machine.root() + QStringLiteral("/empty.vexovm"));
    // Either the bundle itself or the folder around it may be chosen, with the same result.
    for (const QString& chosen : {bundle, machine.root()}) {
        EXPECT_EQ(MovedBundles::unlisted(chosen, {}), QStringList{bundle});
        EXPECT_TRUE(MovedBundles::unlisted(chosen, {machine.spec}).isEmpty());
    }
}

} // namespace
