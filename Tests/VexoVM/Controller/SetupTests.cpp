// What a new machine still lacks after its creation was cut short.
#include "Platform/Virtualization/SecureBoot.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/WebServers.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace Files = Platform::Files;

namespace {

// Each test creates a machine with create(), which returns while setup may still be going on. It
// then waits with isOver() or fails() before it looks at the result. expectWhole() is for machines
// with a seed: it also demands the seed file, so tests that call it create with
// autoProvisionSeedISO.
struct Setup : testing::Test {
    Setup() { request.diskSizeGB = 8; }
    void create(const VMStudioViewModel::CreationOptions& options) {
        request.id = QUuid::createUuid(); // each is a machine of its own
        ASSERT_TRUE(studio.request(studio->createMachine(request, options))) << qPrintable(studio.error());
    }
    bool isOver() const {
        // Also true before setup has begun, so a test that has to catch setup at work waits for
        // the id or a download job first.
        return eventually([&] { return !studio->settingUpVMIDs.contains(studio.id()); });
    }
    bool fails() const {
        // The error is awaited first, since isOver() alone could pass before anything has been
        // tried.
        return eventually([&] { return !studio.error().isEmpty(); }) && isOver();
    }
    void expectWhole() const {
        EXPECT_FALSE(studio.machine().pendingSetup) << qPrintable(studio.error());
        // The images are far smaller than this, so the size shows that the disk was grown to the 8
        // GB asked for: 8 << 30 is 8589934592 bytes. The check of the first 8 bytes below shows
        // that the content came along.
        EXPECT_EQ(QFileInfo(studio.machine().diskImagePath()).size(), 8ll << 30);
        QFile disk(studio.machine().diskImagePath());
        EXPECT_TRUE(disk.open(QFile::ReadOnly) && disk.read(8) == "bootable");
        EXPECT_TRUE(QFile::exists(studio.machine().cloudInitSeedISOPath.value_or(QString())));
    }

    // Stays ahead of image, whose initializer reads studio.folder; members are initialized in the
    // order of their declaration.
    TestStudio studio;
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    const QString image = studio.folder.filePath("system.raw");
};

TEST_F(Setup, OutlastsABrokenImageAndTheStudio) {
    // The first four bytes are the magic number of a qcow2 image, but no valid header follows. The
    // file is recognized by its start and then can't be converted.
    Files::replace(image, "QFI\xfb and nothing more");
    create({.importBootDiskPath = image, .autoProvisionSeedISO = true});
    ASSERT_TRUE(fails());
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id()))) << "it would land in the firmware's shell";
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::stopped);

    // The old view model goes before the new one is built, so the two never work on the store
    // together. What the new one knows of the unfinished setup can only come from what was stored.
    studio.studio.reset();
    studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    ASSERT_TRUE(studio.machine().pendingSetup);
    // A start asked for by phone has to fail without putting a question on the desktop, so the
    // number of alerts must stay the same.
    const auto asked = studio.desktop.alerts.size();
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id(), {.by = Asker::phone})));
    EXPECT_EQ(studio.desktop.alerts.size(), asked);
    // Kept as functions so that each export begins after forgetNews(). Otherwise the error of the
    // first could pass for that of the second.
    const std::function<Operation()> copies[] = {
        [&] { return studio->disks().exportPortableArchive(studio.id()); },
        [&] { return studio->disks().exportEncryptedVaultArchive(studio.id()); },
    };
    for (const auto& copy : copies) {
        studio.forgetNews();
        EXPECT_FALSE(studio.request(copy()));
        EXPECT_TRUE(studio.error().contains("isn't set up yet")) << qPrintable(studio.error());
    }
    EXPECT_TRUE(studio.request(studio->cloneMachine(studio.id()))) << "which knows that it lacks the same";
    // The same path now holds a usable image, and finishSetup() takes it up without the machine
    // being created anew.
    Files::replace(image, "bootable");
    EXPECT_TRUE(studio.request(studio->finishSetup(studio.id()))) << qPrintable(studio.error());
    expectWhole();
}

TEST_F(Setup, WaitsForTheDownloadThatItNeeds) {
    // The 400 KiB put below take about 2 seconds at 200 KiB a second, which leaves time to act
    // while the image is still on its way.
    const Nginx server("limit_rate 200k;");
    server.put("system.raw", "bootable" + QByteArray(400 << 10, 0));
    create({.importBootDiskPath = image,
            .imageDownloadURL = server.url("system.raw").toString(),
            .autoProvisionSeedISO = true});
    ASSERT_TRUE(eventually([&] { return !studio->images().downloadJobs->isEmpty(); }));
    // Gives the machine a seed of its own while the download runs. The setup also has a seed to
    // provide, and the last check of this test shows that it doesn't replace this one.
    ASSERT_TRUE(studio.request(studio->images().buildAndAttachCloudInitISO(
        studio.id(), {.username = "dev", .password = "x", .customRunCommands = {"true"}})));
    // Succeeds although nothing boots yet: the start is noted in pendingSetup and carried out when
    // setup ends.
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id()))) << "the order is taken";
    EXPECT_TRUE(studio.status().contains("boots as soon as it is set up")) << qPrintable(studio.status());
    // Takes the noted boot back, so that expectWhole() looks at the disk of a machine at rest.
    // This has to happen while the download runs, because pendingSetup is empty once setup is
    // done.
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) { machine.pendingSetup->boot = false; });
    ASSERT_TRUE(isOver());
    expectWhole();
    EXPECT_EQ(studio.machine().cloudInit->customRunCommands, QStringList{"true"}) << "what a person set up stays";
}

// Who tries something out counts on a throw-away copy, and who takes a snapshot on going back to it.
TEST_F(Setup, LetsNobodyTakeWhatIsStillComingForTheMachine) {
    const Nginx server("limit_rate 200k;");
    server.put("system.raw", "bootable" + QByteArray(400 << 10, 0));
    create({.importBootDiskPath = image, .imageDownloadURL = server.url("system.raw").toString()});
    ASSERT_TRUE(eventually([&] { return studio->settingUpVMIDs.contains(studio.id()); }));
    const QUuid id = studio.id(),
                stack = studio.request(studio->stackManager().createStack("Lab", {}, {id}, 0))->created;
    // Two wishes go to the machine itself and two reach it through its stack, since both ways have
    // to refuse.
    const std::function<Operation()> wishes[] = {
        [&] { return studio->action(VMMachineAction::startBurner, id).run(); },
        [&] { return studio->action(VMMachineAction::quickSnapshot, id).run(); },
        [&] { return studio->stackManager().startStack(stack, {.burner = true}); },
        [&] { return studio->stackManager().snapshotStack(stack, "Monday"); },
    };
    for (const auto& wish : wishes) {
        studio.forgetNews();
        EXPECT_FALSE(studio.request(wish()));
        // A refusal may arrive as a status or as an error, so both are searched.
        const QString said = studio.status() + studio.error();
        EXPECT_TRUE(said.contains("still being set up")) << qPrintable(said);
    }
    ASSERT_TRUE(isOver());
    // Watches for a short while that the state stays stopped. A refused throw-away start must not
    // be remembered as an ordinary boot.
    EXPECT_FALSE(eventually([&] { return studio->status(id).state != VMRunState::stopped; }, 1)) << "it boots for real";
    EXPECT_TRUE(studio.machine().snapshots.isEmpty());
}

TEST_F(Setup, BootsNothingThatSomebodyHasWantedOffMeanwhile) {
    const Nginx server("limit_rate 100k;");
    VMStudioStacks& stacks = studio->stackManager();
    const auto link = [&](const QString& verb, const QUuid& id) {
        const QUrl address("vexovm://" + verb + u'/' + id.toString(QUuid::WithoutBraces));
        return studio->handleURLCommand(*VMURLCommand::parse(address));
    };
    const auto inStack = [&](const QUuid& id) {
        return studio.request(stacks.createStack("Lab", {}, {id}, 0))->created;
    };
    // The entry at each index is applied to the machine created in that round. The first does
    // nothing and serves as the control: its machine has to boot, or the silence of the others
    // would prove nothing. The last repeats the stop link, but for a machine whose setup has
    // already failed once.
    const std::function<Operation(QUuid)> ends[] = {
        [](QUuid) -> Operation { co_return {}; }, // this one boots
        [&](QUuid id) { return link("stop", id); },
        [&](QUuid id) { return link("hibernate", id); },
        [&](QUuid id) { return stacks.hibernateStack(inStack(id)); },
        [&](QUuid id) { return stacks.stopStack(inStack(id)); },
        [&](QUuid id) { return link("stop", id); },
    };
    QList<QUuid> machines;
    for (const auto& end : ends) {
        const QString file = QString::number(machines.size()) + ".raw", path = studio.folder.filePath(file);
        // With six entries this holds when five machines are in the list. That machine's file is
        // put on the server only after its download has failed, so startMachine() has to begin the
        // setup again.
        const bool isLast = machines.size() + 1 == std::size(ends); // whoever starts it waits for its image
        if (!isLast) server.put(file, QByteArray(400 << 10, 0));
        studio.forgetNews();
        create({.importBootDiskPath = path, .imageDownloadURL = server.url(file).toString()});
        machines << studio.id();
        ASSERT_TRUE(isLast ? fails() : eventually([&] { return studio->settingUpVMIDs.contains(machines.last()); }));
        if (isLast) server.put(file, QByteArray(400 << 10, 0));
        Operation start = studio->startMachine(machines.last());
        // While setup is running, the order is taken at once and the operation is ready. For the
        // last machine the start itself carries the setup on, so it's still pending here and end()
        // comes in between.
        EXPECT_EQ(start.isReady(), !isLast);
        studio.request(end(machines.last()));
        // The first five starts had succeeded as orders before anything was called off. The last
        // was still waiting, so being stopped leaves it without a result.
        EXPECT_EQ(studio.request(std::move(start)).has_value(), !isLast);
    }
    ASSERT_TRUE(eventually([&] { return studio->settingUpVMIDs.all().isEmpty(); }));
    const auto comesUp = [&](const QUuid& id) { return studio->status(id).state != VMRunState::stopped; };
    EXPECT_TRUE(eventually([&] { return comesUp(machines[0]); }));
    // One machine, the control, may be up. A second within this short watch would be one that
    // somebody had wanted off.
    EXPECT_FALSE(eventually([&] { return std::ranges::count_if(machines, comesUp) > 1; }, 1));
    await(studio->forceStop(machines[0]));
}

TEST_F(Setup, BootsAsWasOrderedLastWhateverComesBetween) {
    const Nginx server("limit_rate 50k;");
    // Waits for the machine to run, compares the way it was started, and stops it again so that
    // the next case begins with nothing running.
    const auto comesUp = [&](bool isHeadless) {
        const bool isUp = eventually([&] { return studio->status(studio.id()).state == VMRunState::running; });
        EXPECT_EQ(studio->status(studio.id()).isHeadless, isHeadless);
        await(studio->forceStop(studio.id()));
        return isUp;
    };
    // At 50 KiB a second the 400 KiB last about 8 seconds. Returning only after the first bytes
    // have been written means that the next step interrupts a transfer under way. The address is
    // compared because jobs of earlier cases may still be listed.
    const auto createSlowly = [&](const QString& file) {
        server.put(file, QByteArray(400 << 10, 0));
        create({.startImmediately = true,
                .importBootDiskPath = studio.folder.filePath(file),
                .imageDownloadURL = server.url(file).toString()});
        EXPECT_TRUE(eventually([&] {
            const QList<VMDownloadJob> jobs = *studio->images().downloadJobs;
            return !jobs.isEmpty() && jobs.first().sourceURL == server.url(file) && jobs.first().bytesWritten > 0;
        }));
    };

    // Nothing is on the server yet, so this setup fails first and the start below has to take it
    // up again.
    create({.importBootDiskPath = image, .imageDownloadURL = server.url("system.raw").toString()});
    ASSERT_TRUE(fails());
    server.put("system.raw", QByteArray(100 << 10, 0));
    const Operation waits = studio->startMachine(studio.id());
    // Withdraws the boot that the plain start asked for. The headless start after it is then the
    // last order, and the one that comesUp(true) expects to be followed.
    studio->giveUpPromisedBoot(studio.id());
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(), {.headless = true})));
    EXPECT_TRUE(studio.status().contains("boots as soon as it is set up")) << qPrintable(studio.status());
    EXPECT_TRUE(comesUp(true));

    createSlowly("replaced.raw");
    // The file picker answers with a disc in place of the image still being downloaded. The boot
    // promised by startImmediately has to outlive that change and stay a start with a window.
    studio.desktop.choices = {{image}};
    EXPECT_TRUE(studio.request(studio->pickISOForMachine(studio.id()))) << qPrintable(studio.error());
    EXPECT_TRUE(comesUp(false)) << "with the disc that took the image's place";

    createSlowly("interrupted.raw");
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(), {.headless = true})));
    // The headless order must have reached the store before the view model goes, or the next one
    // couldn't know of it.
    await(studio->work().stored());
    studio.studio.reset();
    studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    const auto goesOn = [&] {
        // Runs over a copy of the list, since resuming a job may change the list itself. The whole
        // step is repeated by eventually() until the machine counts as being set up again.
        for (const VMDownloadJob& job : QList(*studio->images().downloadJobs))
            if (job.sourceURL == server.url("interrupted.raw")) studio->images().downloader.resume(job.id);
        return studio->settingUpVMIDs.contains(studio.id());
    };
    EXPECT_TRUE(eventually(goesOn));
    EXPECT_TRUE(comesUp(true));
}

TEST_F(Setup, WaitsForTheDriveThatItsImageIsDownloadedTo) {
    const Nginx server;
    const QString drive = studio.folder.filePath("drive");
    // The folder for the image lies where a drive would be mounted. The server has no file yet, so
    // the first attempt fails.
    create({.importBootDiskPath = drive + "/Images/system.raw",
            .imageDownloadURL = server.url("system.raw").toString(),
            .autoProvisionSeedISO = true});
    ASSERT_TRUE(fails());
    server.put("system.raw", "bootable");
    // Leaves an empty folder, as a mount point looks while its drive is away.
    ASSERT_TRUE(QDir(drive).removeRecursively() && QDir().mkdir(drive));
    const auto isMountedAt = [&](const QString& place) {
        studio->updateSettings([&](VexoVMSettings& settings) { settings.storageMountPoint = place; });
    };
    // The settings now name this folder as a mount point, but no drive is mounted on it. Finishing
    // has to fail and write nothing there, as files in the folder would be covered once the drive
    // is back.
    isMountedAt(drive); // where there is none now
    EXPECT_FALSE(studio.request(studio->finishSetup(studio.id())));
    EXPECT_TRUE(QDir(drive).isEmpty()) << "the drive would hide it";
    // Without a mount point in the settings it's an ordinary folder, and the same request goes
    // through.
    isMountedAt({});
    EXPECT_TRUE(studio.request(studio->finishSetup(studio.id()))) << qPrintable(studio.error());
    expectWhole();
}

TEST_F(Setup, OffersToDownloadADamagedImageAgain) {
    const Nginx server;
    server.put("system.raw", "QFI\xfb and nothing more");
    studio.desktop.buttons = {"Download Again"};
    // Puts the good image on the server while the question is open. The first download therefore
    // gets the damaged one, and the one after the answer gets the other.
    studio.desktop.whileAsking = [&] { server.put("system.raw", "bootable"); };
    create({.importBootDiskPath = image,
            .imageDownloadURL = server.url("system.raw").toString(),
            .autoProvisionSeedISO = true});
    EXPECT_TRUE(eventually([&] { return !studio.machine().pendingSetup; })) << qPrintable(studio.error());
    expectWhole();
}

TEST_F(Setup, TakesAnotherImageInPlaceOfTheOneThatNeverCame) {
    // The address is on this computer, so the download fails without needing a network.
    create({.importBootDiskPath = image, .imageDownloadURL = "http://127.0.0.1:1/gone", .autoProvisionSeedISO = true});
    ASSERT_TRUE(fails());
    const QString other = studio.folder.filePath("other.img");
    Files::replace(other, "bootable");
    studio.desktop.choices = {{other}};
    EXPECT_TRUE(studio.request(studio->disks().importAndConvertExternalDisk(studio.id())))
        << qPrintable(studio.error());
    expectWhole();

    // Neither a file nor an address to download from, so this setup can't get its image by itself.
    create({.importBootDiskPath = "/nowhere.raw"});
    ASSERT_TRUE(fails());
    studio.desktop.choices = {{"/images/installer.iso"}};
    EXPECT_TRUE(studio.request(studio->pickISOForMachine(studio.id())));
    // The image is still missing, but with an installer disc attached the machine no longer counts
    // as unfinished.
    EXPECT_TRUE(isOver() && !studio->isUnfinished(studio.id())) << "it is installed from the disc";
}

// As other programs name their disks. Only a PC's BIOS runs the code in a boot sector.
TEST_F(Setup, GivesAMovedDiskTheFirmwareThatStartsIt) {
    const QString disk = studio.folder.filePath("Windows 7 x64.vmdk"), raw = disk + ".raw";
    // 510 filler bytes and the signature 55 aa make up one boot sector of 512 bytes, followed by 1
    // MiB of zeros. There are no partitions or EFI loader, so the sector is the only sign of how
    // the disk starts.
    Files::replace(raw, QByteArray(510, '\x90') + "\x55\xaa" + QByteArray(1 << 20, 0));
    ASSERT_TRUE(runCommand("qemu-img", {"convert", "-f", "raw", "-O", "vmdk", raw, disk}).ok);
    request.architecture = VMArchitecture::x86_64QEMU;
    // Deliberately the wrong firmware for this disk, so that the check below shows that the import
    // changed it.
    request.bootMode = VMBootMode::efi;
    create({.importBootDiskPath = disk});
    ASSERT_TRUE(eventually([&] { return !studio.machine().pendingSetup; })) << qPrintable(studio.error());
    EXPECT_TRUE(studio.machine().hasLegacyBIOS());

    // Restores the wrong firmware and adds an installer disc, to see that replacing the disk later
    // corrects the machine just as the import at creation did.
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) {
        machine.bootMode = VMBootMode::efi;
        machine.isoInstallerPath = "/images/installer.iso"; // which would start first, ready to install over the disk
    });
    studio.desktop.choices = {{disk}};
    studio.desktop.buttons = {"Replace Disk"};
    EXPECT_TRUE(studio.request(studio->disks().importAndConvertExternalDisk(studio.id())))
        << qPrintable(studio.error());
    EXPECT_TRUE(studio.machine().hasLegacyBIOS());
    EXPECT_FALSE(studio.machine().isoInstallerPath);
}

// As Debian's installer leaves it.
TEST_F(Setup, TellsTheFirmwareWhereTheLoaderOfAMovedDiskLies) {
    // Inside the script $0 is the path of the disk. The partition starts at sector 4096, and 4096
    // times 512 bytes is the 2 MiB that the mtools commands skip with @@2M. The two have to be
    // changed together. Type U marks it as an EFI system partition, and the loader lies in
    // EFI/debian rather than at the default path, so the firmware has to be told of it.
    const QString disk = studio.folder.filePath("server.img");
    ASSERT_TRUE(runCommand("sh", {"-c", R"(truncate -s 64M $0; echo 'start=4096, type=U' | /sbin/sfdisk -qX gpt $0
        mformat -i $0@@2M -T 20000 -c 1 ::; mmd -i $0@@2M ::EFI ::EFI/debian
        mcopy -i $0@@2M /usr/lib/debian-installer/images/*/arm64/text/debian-installer/arm64/grubaa64.efi ::EFI/debian)",
                                  disk})
                    .ok);
    create({.importBootDiskPath = disk});
    ASSERT_TRUE(eventually([&] { return !studio.machine().pendingSetup; })) << qPrintable(studio.error());
    QFile variables(studio.machine().efiVariableStorePath());
    ASSERT_TRUE(variables.open(QFile::ReadOnly));
    // The variable store holds the path in UTF-16, two bytes a letter, so the six letters GRUBAA
    // take 12 bytes. The length is given because the text would otherwise end at its first zero
    // byte.
    EXPECT_TRUE(variables.readAll().contains(QByteArray("G\0R\0U\0B\0A\0A\0", 12)));
    EXPECT_FALSE(Platform::SecureBoot::isEnabled(variables.fileName()));

    // A folder in the place of the variable store keeps the entry from being written. The import
    // then has to report failure.
    EXPECT_TRUE(variables.remove() && QDir().mkdir(variables.fileName()));
    studio.desktop.choices = {{disk}};
    studio.desktop.buttons = {"Replace Disk"};
    EXPECT_FALSE(studio.request(studio->disks().importAndConvertExternalDisk(studio.id())))
        << "a machine that can't start from it";
}

TEST_F(Setup, LeavesADiscThatWasAttachedWhileTheImageCame) {
    // At 20 KiB a second the 400 KiB would need about 20 seconds, so the disc is attached long
    // before the image could be there.
    const Nginx server("limit_rate 20k;");
    server.put("system.raw", QByteArray(400 << 10, 0));
    create({.importBootDiskPath = image, .imageDownloadURL = server.url("system.raw").toString()});
    ASSERT_TRUE(eventually([&] { return !studio->images().downloadJobs->isEmpty(); }));
    studio.desktop.choices = {{"/images/installer.iso"}};
    EXPECT_TRUE(studio.request(studio->pickISOForMachine(studio.id())));
    EXPECT_TRUE(isOver()) << "nobody waits for an image that isn't wanted any more";
    // Shows that setup ended because the image was given up, and not because its download had
    // finished.
    EXPECT_FALSE(studio->images().downloadJobs->first().isCompleted);
    EXPECT_EQ(studio.machine().isoInstallerPath, "/images/installer.iso");
}

} // namespace
