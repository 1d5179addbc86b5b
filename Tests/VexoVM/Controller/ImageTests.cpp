/*
 * Fetches images from local Nginx servers, pulls Tart images, takes checksums and builds
 * first-boot seeds, then looks at the files, the machines and the messages that result. Downloads
 * go on after their request has returned, so their outcome is awaited with eventually(). Much of
 * it concerns two things that overlap: a second pull, a newer checksum, a studio that ends
 * halfway, or a seed for a machine with a saved memory. Folders outside the studio's own are
 * removed by the test that caused them.
 */
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "Tests/VexoVMCore/Images/TestTartImage.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"

namespace Files = Platform::Files;

TEST(Images, ATemplateIsDownloadedIntoTheImagesFolderOrOpensItsPage) {
    const Nginx server;
    server.put("images/guest-arm64.iso", "an installer");
    TestStudio studio;
    VMStudioImages& images = studio->images();
    VMTemplateItem item{.name = "Guest", .officialDownloadURL = "https://guest.example/get"};
    // Without a direct address there is nothing to fetch, so the official page is opened.
    studio.request(images.startInAppISODownload(item));
    EXPECT_EQ(studio.desktop.opened, QList{QUrl(item.officialDownloadURL)});

    // The official page is still set, so this also shows that the direct address goes first.
    item.directISOURL = server.url("images/guest-arm64.iso").toString();
    studio.request(images.startInAppISODownload(item));
    ASSERT_TRUE(eventually([&] { return !images.cachedImages->isEmpty(); }));
    EXPECT_EQ(Files::read(studio.folder.filePath("Images/guest-arm64.iso")), "an installer");
    EXPECT_EQ(images.downloadJobs->size(), 1);
    EXPECT_EQ(studio.status(), "Downloaded guest-arm64.iso cleanly!");
    // The same name again: the new content has to replace the old file. The test waits for the
    // content, since the file is there from the start.
    server.put("images/guest-arm64.iso", "a newer one");
    studio.request(images.startInAppISODownload(item));
    EXPECT_TRUE(
        eventually([&] { return Files::read(studio.folder.filePath("Images/guest-arm64.iso")) == "a newer one"; }));

    // The server has no such file. The failure has to be told, and the status must not go on
    // saying that it downloads.
    item.directISOURL = server.url("images/gone.iso").toString();
    studio.request(images.startInAppISODownload(item));
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    EXPECT_TRUE(eventually([&] { return !studio.status().startsWith("Downloading"); })) << "it has ended";
}

TEST(Images, ADriveThatIsAwayGetsNoneBelowItsMountPoint) {
    SmallDrive drive(40);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const Nginx server;
    server.put("images/os.iso", "an installer");
    const QString chosen = drive.path() + "/Images", usual = VexoVMSettings::defaultImagesCacheRoot();
    TestStudio studio({}, [&](auto& state) { state.settings.imagesCacheDirectory = chosen; });
    // The studio has made the folder while the drive was there. Pulling it before that would test
    // a folder that had not existed yet.
    ASSERT_TRUE(eventually([&] { return QFileInfo::exists(chosen); }));
    drive.pull();
    studio.request(
        studio->images().startInAppISODownload({.name = "OS", .directISOURL = server.url("images/os.iso").toString()}));
    EXPECT_TRUE(eventually([&] { return studio.status() == "Downloaded os.iso cleanly!"; }));
    EXPECT_TRUE(QFileInfo::exists(usual + "/os.iso"));
    EXPECT_TRUE(studio.error().startsWith("The storage folder " + chosen + " can't be reached")) << "it lies elsewhere";
    // The mount point stays behind as a plain empty folder on the disk below. Making the path anew
    // would succeed there and hide the file once the drive is back.
    EXPECT_TRUE(QDir(drive.path()).isEmpty());
    Platform::blockingPool().waitForDone(); // the images are being listed, which makes their folder
    // The usual folder isn't inside the studio's, so it has to be removed here, after the wait
    // that keeps it from being made again.
    EXPECT_TRUE(QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively());
}

// Desktops take away the place of a drive that is unplugged, and nobody else can make it.
TEST(Images, AFolderThatCantBeMadeGivesWayToTheUsualOne) {
    const Nginx server;
    server.put("images/os.iso", "an installer");
    const QString usual = VexoVMSettings::defaultImagesCacheRoot();
    // Nobody, not even root, can make a folder in /proc, so this needs no mount and runs for each
    // user.
    TestStudio studio({}, [](auto& state) { state.settings.imagesCacheDirectory = "/proc/stick/Images"; });
    studio.request(
        studio->images().startInAppISODownload({.name = "OS", .directISOURL = server.url("images/os.iso").toString()}));
    EXPECT_TRUE(eventually([&] { return QFileInfo::exists(usual + "/os.iso"); }));
    EXPECT_TRUE(studio.error().startsWith("The storage folder /proc/stick/Images can't be reached"));
    Platform::blockingPool().waitForDone(); // the images are being listed, which makes their folder
    EXPECT_TRUE(QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively());
}

TEST(Images, AnOlderChecksumDoesNotOverwriteANewerOne) {
    TestStudio studio;
    const QString slow = studio.folder.filePath("slow.iso"), quick = studio.folder.filePath("quick.iso");
    QFile large(slow);
    // 1 << 30 is 1 GiB. Resizing makes it a hole that takes hardly any room but still has to be
    // read and hashed in full.
    ASSERT_TRUE(large.open(QFile::WriteOnly) && large.resize(1 << 30));
    Files::replace(quick, "abc");
    // One choice for each dialog, in order: the older request gets the large file, the newer one
    // the small.
    studio.desktop.choices = {{slow}, {quick}};
    Operation older = studio->images().computeSHA256ForPickedImage();
    studio.request(studio->images().computeSHA256ForPickedImage());
    // The newer one has been awaited already. When the older ends after it, both the name and the
    // sum must still be those of quick.iso.
    await(std::move(older));
    EXPECT_EQ(*studio->images().verifiedSHA256Path, "quick.iso");
    EXPECT_EQ(*studio->images().verifiedSHA256Result,
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Images, ANewPullEndsTheOldOneAndKeepsItsOwnProgress) {
    const Nginx slow("limit_rate 20k;"), quick;
    // The contents are random, so they don't compress. At 20k a second 4 MiB take some 205 seconds
    // over one connection, long enough to act while it is under way.
    const QString endless = TestTartImage(randomFileContents(4 << 20), 4 << 20).publish(slow);
    TestStudio studio({"Old"});
    VMStudioImages& images = studio->images();
    // Some bytes must have arrived. A pull that is merely registered would not prove that a
    // transfer was interrupted.
    const auto isUnderWay = [&] { return *images.activeTartPull && (*images.activeTartPull)->bytesDownloaded > 0; };
    Operation first = images.pullTartOCIImage(endless);
    ASSERT_TRUE(eventually(isUnderWay));
    // No answer is laid out, so the question whether to give up the running pull isn't agreed to
    // and the new one is refused.
    for (const Asker by : {Asker::person, Asker::confirmedLink})
        EXPECT_FALSE(studio.request(images.pullTartOCIImage(endless, {}, false, by)));
    EXPECT_TRUE(isUnderWay()) << "nobody has given it up";
    studio.desktop.buttons = {"Give Up"};
    Operation second = images.pullTartOCIImage(endless);
    studio.request(std::move(first));
    EXPECT_EQ(studio.status(), "Cancelled Tart OCI VM pull.");
    // The end of the first pull must not clear the progress, which belongs to the second by now.
    EXPECT_TRUE(*images.activeTartPull);
    images.cancelTartOCIPull();
    // Awaited directly, so that the exception of a cancelled pull reaches the test.
    EXPECT_THROW(await(std::move(second)), Declined);

    const QString link = "vexovm://pull?name=Pulled&ref=" + TestTartImage("disk").publish(quick);
    studio.desktop.buttons = {"Download"};
    studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl(link))));
    EXPECT_EQ(studio.status(), "Pulled ready-to-boot Tart VM 'Pulled'! Default Tart SSH/login: admin / admin.");
    EXPECT_EQ(studio->selectedMachine()->name, "Pulled");
    EXPECT_TRUE(studio->selectedMachine()->cameByLink);
    // "Old" and "Pulled": the cancelled pulls have left no machine behind.
    EXPECT_EQ(studio.store.load().machines.size(), 2);
    EXPECT_FALSE(*images.activeTartPull);

    // The studio may end in the middle of one, and asks before.
    studio->request(images.pullTartOCIImage(endless));
    ASSERT_TRUE(eventually(isUnderWay));
    EXPECT_EQ(studio->work().inProgress().size(), 1);
    // The reference images dangles from here on, as it belonged to the view model.
    studio.studio.reset();
    // Hidden folders are counted too, so an unfinished bundle can't go unnoticed. Two must remain,
    // and the third is cleaned up after the studio has gone, hence the wait.
    const auto bundles = [&] {
        return QDir(studio.folder.filePath("VMs")).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot);
    };
    EXPECT_TRUE(eventually([&] { return bundles().size() == 2; }));
}

TEST(Images, ANewMachineGetsTheSeedOfItsSystem) {
    // System, boot mode, file name of the expected seed and expected user. Windows gets a seed
    // with EFI but none with legacy BIOS, and BSD gets none. Where Windows does get one,
    // "Administrator" becomes "Admin"; Linux keeps the name.
    const std::tuple<VMGuestOS, VMBootMode, QString, QString> guests[] = {
        {VMGuestOS::windows, VMBootMode::legacyBIOS, "", "Administrator"},
        {VMGuestOS::bsd, VMBootMode::efi, "", "Administrator"},
        {VMGuestOS::windows, VMBootMode::efi, "unattend-win11.iso", "Admin"},
        {VMGuestOS::linux, VMBootMode::efi, "cidata-seed.iso", "Administrator"}};
    TestStudio studio;
    for (const auto& [system, bootMode, seed, user] : guests) {
        VMMachineSpec request = VMMachineSpec::forGuest(system);
        request.architecture = VMArchitecture::x86_64QEMU;
        request.bootMode = bootMode;
        request.sshUsername = "Administrator";
        studio.request(studio->createMachine(request, {}));
        // Succeeds for a system without a seed as well; the path is then left unset.
        ASSERT_TRUE(studio.request(studio->images().buildFirstBootSeed(studio.id())));
        EXPECT_EQ(QFileInfo(studio.machine().cloudInitSeedISOPath.value_or("")).fileName(), seed);
        EXPECT_EQ(studio.machine().sshUsername, user);
    }
    // This is the Linux machine, the last of the table. Its password isn't written into the
    // specification, even though the keyring couldn't take it.
    EXPECT_EQ(studio.machine().cloudInit->password, "");
    EXPECT_TRUE(studio.error().startsWith("The keyring can't keep the password")); // there is none here
}

TEST(Images, AMachineWhoseSeedFailsIsNotStarted) {
    TestStudio studio;
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    request.sshUsername = "two words";
    // The start depends on the seed: a user name with a space makes the seed fail, and the machine
    // must then stay stopped although an immediate start was asked for.
    studio.request(studio->createMachine(request, {.startImmediately = true, .autoProvisionSeedISO = true}));
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    EXPECT_EQ(studio.error(), "'two words' isn't a user name that Linux accepts.");
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::stopped);
}

TEST(Images, ASeedLeavesASavedMemoryAlone) {
    TestStudio studio({"Box"});
    const auto build = [&](const QString& user) {
        return studio
            .request(studio->images().buildAndAttachCloudInitISO(studio.id(), {.username = user, .password = "x"}))
            .has_value();
    };
    Files::replace(studio.machine().savedStatePath(), "memory");
    // A refused name must leave no seed attached.
    EXPECT_FALSE(build("no name"));
    EXPECT_FALSE(studio.machine().cloudInitSeedISOPath);
    // Unlike growing a disk, this needs no question. The memory is kept, and the message says that
    // the guest sees the seed after a shutdown and a new start.
    EXPECT_TRUE(build("dev"));
    EXPECT_TRUE(studio.status().endsWith("has been shut down and started again.")) << qPrintable(studio.status());
    EXPECT_TRUE(studio.machine().hasHibernatedState() && studio.desktop.alerts.isEmpty());

    // A running machine may be given a seed too, and the user name in its specification follows.
    studio.report(VMRunState::running);
    EXPECT_TRUE(build("other"));
    EXPECT_EQ(studio.machine().sshUsername, "other");
}
