#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

namespace {

TEST(Polling, LooksAtTheHost) {
    TestStudio studio({"web"});
    ASSERT_TRUE(eventually([&] { return studio->hostCapabilities->hostPhysicalMemoryBytes > 0; }));
    const auto samples = [&] { return studio->ramUsageHistory->size(); };
    const auto atFirst = samples();
    await(studio->poll());
    EXPECT_EQ(samples(), atFirst); // nobody looks, and nothing runs
    studio->selectedSection = VMStudioSection::dashboard;
    EXPECT_TRUE(eventually([&] { return samples() > atFirst; })) << "at once, not with the next look";
    for (int i = 0; i < 70; ++i) await(studio->poll());
    EXPECT_EQ(samples(), 60);
    EXPECT_GT(studio->ramUsageHistory->last(), 0);
    EXPECT_LT(studio->ramUsageHistory->last(), 1);
}

TEST(Polling, TravelModeIsASetting) {
    TestStudio studio;
    studio.request(studio->setTravelMode(true));
    EXPECT_TRUE(studio->settings->travelModeEnabled);
    EXPECT_TRUE(eventually([&] { return studio.status().startsWith("Travel Mode ON"); }));
    studio.request(studio->setTravelMode(false));
    EXPECT_TRUE(studio.status().startsWith("Travel Mode OFF"));
    studio->cleanupBackgroundServicesBeforeExit();
    EXPECT_FALSE(VMStore(studio.folder.filePath("App")).load().settings.travelModeEnabled);
}

TEST(Commands, AnOpenedArchiveBecomesAMachine) {
    TestStudio studio({"web"});
    const QString vault = studio.folder.filePath("web.vexovm.enc"),
                  archive = studio.folder.filePath("web.vexovm.tar.gz");
    {
        const auto claim = VMMachineClaim::take(studio.machine().bundlePath, VMMachineClaim::Use::exporting);
        DiskAndAPFSSnapshotEngine::exportBundleArchive(claim, studio.machine(), archive);
        VMSecurityVaultEngine::exportEncryptedBundle(claim, studio.machine(), vault, "open sesame");
    }
    studio->openFiles({archive});
    ASSERT_TRUE(eventually([&] { return studio->machines->size() == 2; })) << qPrintable(studio.error());
    EXPECT_EQ(*studio->selectedMachineID, studio.id(0));
    studio.desktop.buttons = {"Decrypt & Import", "Decrypt & Import"};
    studio.desktop.fieldText = "wrong";
    studio->openFiles({vault});
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    studio.desktop.fieldText = "open sesame";
    studio->openFiles({vault});
    ASSERT_TRUE(eventually([&] { return studio->machines->size() == 3; })) << qPrintable(studio.error());
    EXPECT_TRUE(eventually([&] { return !*studio->isBusy; }));
}

TEST(Commands, ABackupComesBackUnderWhateverNameItWasSaved) {
    TestStudio studio({"web"});
    const QString vault = studio.folder.filePath("monday.enc"), archive = studio.folder.filePath("monday.gz");
    studio.desktop.targets = {vault, archive};
    studio.desktop.choices = {{vault}, {archive}, {vault}};
    studio.desktop.buttons = {"Encrypt & Export", "Decrypt & Import"};
    studio.desktop.fieldText = "open sesame";
    await(studio->exportEncryptedVaultArchive(studio.id()));
    await(studio->exportPortableArchive(studio.id()));
    await(studio->pickAndImportEncryptedVaultArchive());
    await(studio->pickAndImportPortableArchive());
    EXPECT_EQ(studio->machines->size(), 3);
    EXPECT_FALSE(studio.request(studio->pickAndImportPortableArchive()));
    EXPECT_TRUE(studio.error().contains("Invalid tar.gz archive")) << qPrintable(studio.error());
}

TEST(Commands, LinksAndFilesBecomeOperations) {
    TestStudio studio({"web", "db"});
    const auto follow = [&](const char* link) {
        studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl(QString::fromLatin1(link)))));
    };
    follow("vexovm://rename/db?to=store");
    EXPECT_EQ(studio.machine(1).name, "store");
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    follow("vexovm://start/nobody");
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    follow("vexovm://snapshot/web?label=Point%201");
    follow("vexovm://snapshot/web?label=Point%2010");
    follow("vexovm://branch/web?snapshot=point%201");
    EXPECT_EQ(studio.machine().name, "web [Point 1]");
    follow("vexovm://templates");
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::templates);
    studio->openFiles({"/tmp/Debian.ISO", "/tmp/readme.txt"});
    EXPECT_TRUE(*studio->isCreationSheetPresented);
    EXPECT_EQ(*studio->pendingISOPathForCreation, "/tmp/Debian.ISO");
    EXPECT_EQ(studio.error(), "");
    follow("vexovm://import?path=/tmp/Install%20Disc.bin");
    EXPECT_EQ(*studio->pendingISOPathForCreation, "/tmp/Install Disc.bin");
    follow("vexovm://tor/off");
    EXPECT_EQ(studio.status(), "VexoVM Tor Gateway stopped.");
}

} // namespace
