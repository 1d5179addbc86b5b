#include "Platform/Foundation/Files.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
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
    EXPECT_TRUE(eventually([&] { return *studio->selectedMachineID == studio.id(0); }));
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
    await(studio->disks().exportEncryptedVaultArchive(studio.id()));
    await(studio->disks().exportPortableArchive(studio.id()));
    await(studio->disks().pickAndImportEncryptedVaultArchive());
    await(studio->disks().pickAndImportPortableArchive());
    EXPECT_EQ(studio->machines->size(), 3);
    EXPECT_FALSE(studio.request(studio->disks().pickAndImportPortableArchive()));
    EXPECT_TRUE(studio.error().contains("Invalid tar.gz archive")) << qPrintable(studio.error());
}

TEST(Commands, LinksAndFilesBecomeOperations) {
    TestStudio studio({"web", "db"});
    const auto follow = [&](const char* link) {
        studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl(QString::fromLatin1(link)))));
    };
    studio.desktop.buttons = QStringList(4, "Rename");
    follow("vexovm://rename/db?to=store");
    EXPECT_EQ(studio.machine(1).name, "store");
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    follow("vexovm://rename/store?to=%C4%B0zmir");
    follow("vexovm://rename/izmir?to=I%C5%9F%C4%B1k"); // as a keyboard without these letters types them
    follow("vexovm://rename/isik?to=store");
    EXPECT_EQ(studio.machine(1).name, "store");
    studio.desktop.buttons = {"Rename", "Rename"};
    follow("vexovm://rename/store?to=my%0Aold%E2%80%AEstore%1B");
    EXPECT_EQ(studio.machine(1).name, "my oldstore");
    follow("vexovm://rename/my?to=store");
    follow("vexovm://start/nobody");
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    studio->isStudioWindowInFront = [] { return true; };
    studio->selectedSection = VMStudioSection::snapshots;
    follow("vexovm://optimize/web"); // a script's, while somebody works in the window
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::snapshots);
    studio->isStudioWindowInFront = {};
    follow("vexovm://snapshot/web?label=Point%201");
    follow("vexovm://snapshot/web?label=Point%2010");
    follow("vexovm://branch/web?snapshot=point%201");
    EXPECT_EQ(studio.machine().name, "web [Point 1]");
    follow("vexovm://templates");
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::templates);
    const QString disc = studio.folder.filePath("Install Disc.ISO"), unusual = studio.folder.filePath("disc.bin");
    for (const QString& file : {disc, unusual}) Platform::Files::replace(file, "an installer");
    studio->openFiles({disc, "/tmp/readme.txt"});
    EXPECT_TRUE(eventually([&] { return *studio->isCreationSheetPresented; }));
    EXPECT_EQ(*studio->pendingISOPathForCreation, disc);
    EXPECT_EQ(studio.error(), "");
    studio->isCreationSheetPresented = false;
    follow(qPrintable("vexovm://import?path=" + unusual));
    EXPECT_EQ(*studio->pendingISOPathForCreation, unusual);
    follow("vexovm://tor/off");
    EXPECT_EQ(studio.status(), "VexoVM Tor Gateway stopped.");
}

// A web page, also one of a guest's, can follow links until one does what it wants.
TEST(Commands, ALinkThatGivesSomethingAwayAsksFirst) {
    TestStudio studio({"web"});
    const QString secrets = studio.folder.filePath("secrets"), harmless = studio.folder.filePath("photo.jpg");
    const QString archive = studio.folder.filePath("trap.tar.gz"), disc = studio.folder.filePath("trap.iso");
    for (const QString& file : {secrets, archive, disc}) Platform::Files::replace(file, "x");
    QFile::link(studio.folder.path(), harmless);
    ASSERT_TRUE(studio.request(studio->plugins().installCatalogPlugin("own-script")));
    const auto follow = [&](const QString& link) {
        const auto before = studio.desktop.alerts.size();
        EXPECT_FALSE(studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl(link)))));
        return studio.desktop.alerts.size() == before + 1 ? studio.desktop.alerts.last() : Platform::Alert();
    };
    const struct {
        QString link, named;
    } cases[] = {
        {"vexovm://drop/web?path=" + secrets, secrets},
        {"vexovm://drop/web?path=" + harmless, QFileInfo(studio.folder.path()).canonicalFilePath()},
        {"vexovm://pull?ref=stranger.example/trap:1", "stranger.example/trap:1"},
        {"vexovm://import?path=" + archive, archive},
        {"vexovm://tor/direct?vm=web", "'web'"},
        {"vexovm://rename/web?to=bank", "bank"},
        {"vexovm://tools/web", "'web'"},
        {"vexovm://plugin-start/own-script", "'Your Own Script'"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(qPrintable(c.link));
        const Platform::Alert alert = follow(c.link);
        EXPECT_TRUE((alert.message + alert.information).contains(c.named)) << qPrintable(alert.information);
        ASSERT_EQ(alert.buttons.size(), 2);
        EXPECT_TRUE(alert.buttons.last().cancels && alert.buttons.last().isDefault);
    }
    EXPECT_EQ(studio->machines->size(), 1);

    EXPECT_TRUE(studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl("vexovm://import?path=" + disc)))));
    EXPECT_EQ(*studio->pendingISOPathForCreation, disc) << "only opens the sheet";
    const QString other = studio.folder.filePath("other.iso");
    Platform::Files::replace(other, "x");
    EXPECT_TRUE(follow("vexovm://import?path=" + other).information.contains(other)) << "into somebody's choices";
    EXPECT_EQ(*studio->pendingISOPathForCreation, disc);

    const auto asked = studio.desktop.alerts.size();
    std::vector<Operation> next;
    studio.desktop.whileAsking = [&] { // the page's next links
        for (const auto& c : cases) next.push_back(studio->handleURLCommand(*VMURLCommand::parse(QUrl(c.link))));
    };
    follow(cases[2].link);
    for (Operation& operation : next) EXPECT_FALSE(studio.request(std::move(operation)));
    EXPECT_EQ(studio.desktop.alerts.size(), asked + 1) << "one no answers them all";
    follow("vexovm://import?path=/nowhere.iso"); // about what isn't there, nobody is asked
    EXPECT_EQ(studio.desktop.alerts.size(), asked + 1);
    EXPECT_EQ(studio.machine().name, "web");
}

// A file manager sends each file by a link of its own.
TEST(Commands, LinksThatComeTogetherAreAskedAboutOneAfterTheOther) {
    TestStudio studio({"web"});
    const auto follow = [&](const char* link) {
        return studio->handleURLCommand(*VMURLCommand::parse(QUrl(QString::fromLatin1(link))));
    };
    std::optional<Operation> second;
    studio.desktop.whileAsking = [&] {
        if (second) return;
        second = follow("vexovm://rename/web?to=two");
        EXPECT_EQ(studio.desktop.alerts.size(), 1);
    };
    studio.desktop.buttons = {"Rename", "Rename"};
    EXPECT_TRUE(studio.request(follow("vexovm://rename/web?to=one")));
    ASSERT_TRUE(second && studio.request(std::move(*second)));
    EXPECT_EQ(studio.desktop.alerts.size(), 2);
    EXPECT_EQ(studio.machine().name, "two");
}

TEST(Commands, AVaultThatALinkBringsAsksForItsPasswordOnly) {
    TestStudio studio({"web"});
    const QString vault = studio.folder.filePath("web.vexovm.enc");
    studio.desktop.targets = {vault};
    studio.desktop.fieldText = "open sesame";
    studio.desktop.buttons = {"Encrypt & Export"};
    ASSERT_TRUE(studio.request(studio->disks().exportEncryptedVaultArchive(studio.id())));
    auto command = *VMURLCommand::parse(QUrl("vexovm://import?path=" + vault));
    for (const bool isConfirmed : {false, true}) {
        studio.desktop.alerts.clear();
        studio.desktop.buttons = {"Decrypt & Import"};
        command.isConfirmed = isConfirmed;
        EXPECT_TRUE(studio.request(studio->handleURLCommand(command))) << qPrintable(studio.error());
        ASSERT_EQ(studio.desktop.alerts.size(), 1);
        EXPECT_EQ(studio.desktop.alerts[0].information.contains("A link or another program"), !isConfirmed);
        EXPECT_EQ(studio.machine().cameByLink, !isConfirmed);
    }
}

// Each has its own password, though the question stands at one place in the program.
TEST(Commands, TwoVaultsOpenedTogetherAskForBothPasswords) {
    TestStudio studio;
    const QString first = studio.folder.filePath("a.vexovm.enc"), second = studio.folder.filePath("b.vexovm.enc");
    for (const QString& file : {first, second}) Platform::Files::replace(file, "secret");
    studio.desktop.whileAsking = [&] {
        studio.desktop.whileAsking = {};
        studio->request(studio->openFile(second));
        EXPECT_TRUE(eventually([&] { return studio.desktop.alerts.size() == 2; }));
        EXPECT_TRUE(studio.desktop.alerts[0].stands());
    };
    studio.request(studio->openFile(first));
}

TEST(Commands, AMachineThatCameByALinkAsksAtItsFirstStart) {
    TestStudio studio({"web"});
    const QString archive = studio.folder.filePath("web.tar.gz");
    {
        VMMachineSpec machine = studio.machine();
        machine.portForwards = {{.id = QUuid::createUuid(), .hostPort = 8080, .guestPort = 80}};
        const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::exporting);
        DiskAndAPFSSnapshotEngine::exportBundleArchive(claim, machine, archive);
    }
    studio.desktop.buttons = {"Import"};
    studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl("vexovm://import?path=" + archive))));
    ASSERT_TRUE(eventually([&] { return studio->machines->size() == 2; })) << qPrintable(studio.error());
    EXPECT_TRUE(eventually([&] { return studio.status().startsWith("Imported portable VM"); }));
    const QUuid id = studio.id(0);
    const auto start = [&](VMStudioViewModel::StartOptions options) {
        return studio.request(studio->startMachine(id, options));
    };
    const auto asked = studio.desktop.alerts.size();
    EXPECT_FALSE(start({}));
    EXPECT_TRUE(studio.desktop.alerts.last().message.contains("for the first time"));
    EXPECT_FALSE(start({.by = Asker::phone}));
    EXPECT_TRUE(studio.error().contains("came by a link"));
    EXPECT_EQ(studio.desktop.alerts.size(), asked + 1);
    await(studio->cloneMachine(id));
    EXPECT_TRUE(studio->machines->first().cameByLink); // or a second link would go around the question

    studio.desktop.buttons = {"Start"};
    start({.headless = true, .by = Asker::link}); // it has no system to boot
    EXPECT_TRUE(studio.desktop.alerts.last().information.contains("A link or another program asks"));
    EXPECT_FALSE(studio->machine(id)->cameByLink);
    await(studio->forceStop(id));
}

} // namespace
