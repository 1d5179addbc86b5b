#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Keyring.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "Tests/VexoVMCore/Images/TestTartImage.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Images/VMCloudInitAndISOLabView.h"
#include "VexoVM/Images/VMTemplatesCatalogView.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QPlainTextEdit>

namespace {

// A process connects to the session's bus once, so the keyring is there before the first studio.
class WithKeyring : public testing::Environment {
    void SetUp() override { m_keyring.emplace().start(); }
    void TearDown() override { m_keyring.reset(); }
    std::optional<Keyring> m_keyring;
};
const auto* const withKeyring = testing::AddGlobalTestEnvironment(new WithKeyring);

struct Section {
    Section(UI::View (*view)(VMStudioViewModel&), const QStringList& machines = {})
        : studio(machines)
        , screen((installVexoLook(VexoProductPalette::deepCobalt), view(*studio.studio).background(UI::Ground())),
                 {1100, 1400}) {}
    ~Section() { screen.root.dismantle(); }
    bool comesToShow(const QString& text) {
        return screen.waitFor([&] { return screen.text().contains(text); });
    }

    // Into the folder that PICTURES names, to be looked at.
    void takePictures(const QString& name) {
        const QString folder = qEnvironmentVariable("PICTURES");
        if (folder.isEmpty()) return;
        for (const auto& [language, width] : {std::pair(VexoLanguage::tr, 760), std::pair(VexoLanguage::en, 1100)}) {
            VexoLanguage::setCurrent(language);
            screen.root.resize(width, 1400);
            screen.settle();
            screen.picture(QString("%1/%2-%3.png").arg(folder, name).arg(width));
        }
    }

    TestStudio studio;
    Screen screen;
};

} // namespace

TEST(TemplatesSection, PausesADownloadAndPullsAMachine) {
    const Nginx server(R"(location /os.iso { if ($http_range = "") { set $limit_rate 10k; } })");
    server.put("os.iso", randomFileContents(2 << 20));
    Section section(VMTemplatesCatalogView);
    auto& [studio, screen] = section;
    VMStudioImages& images = studio->images();
    await(studio->hostIsKnown());
    for (const bool isARM64 : {true, false}) {
        studio->hostCapabilities.change([&](HostVirtualizationCapabilities& host) { host.isAppleSilicon = isARM64; });
        screen.settle();
        screen.click("Create VM");
        EXPECT_EQ((*studio->creationTemplate)->id, isARM64 ? "ubuntu-2404-arm64" : "ubuntu-2404-amd64");
    }

    studio.request(images.startInAppISODownload({.name = "Some OS", .directISOURL = server.url("os.iso").toString()}));
    ASSERT_TRUE(screen.waitFor([&] { return images.downloadJobs->first().bytesWritten > 0; }));
    screen.click("Pause");
    EXPECT_TRUE(screen.shows("PAUSED"));

    screen.type("Image reference", TestTartImage(randomFileContents(3 << 20)).publish(server));
    screen.click("Inspect");
    ASSERT_TRUE(section.comesToShow("3 × application/vnd.cirruslabs.tart.disk.v2"));
    section.takePictures("templates");
    screen.type("Machine name", "Pulled");
    screen.click("Pull as VM");
    ASSERT_TRUE(screen.waitFor([&] { return !studio->machines->isEmpty(); }));
    EXPECT_EQ(studio.machine().name, "Pulled");

    screen.click("Resume");
    ASSERT_TRUE(section.comesToShow("DONE"));
    screen.click("Create VM");
    EXPECT_EQ(*studio->pendingISOPathForCreation, studio.folder.filePath("Images/os.iso"));
}

TEST(SeedLab, BuildsForTheChosenMachineAndKeepsThePasswords) {
    Section section(VMCloudInitAndISOLabView, {"First", "Web Server"});
    auto& [studio, screen] = section;
    ASSERT_TRUE(section.comesToShow("Target machine"));
    const auto password = [&] { return screen.widget<QLineEdit>("Linux guests"); };
    EXPECT_EQ(password()->echoMode(), QLineEdit::Password);
    screen.click("Show");
    EXPECT_EQ(password()->displayText(), FirstBootPasswords::load().linuxGuests);
    screen.type("Linux guests", "chosen");
    screen.click("Save");
    ASSERT_TRUE(screen.waitFor([&] { return studio.status().startsWith("Saved"); }));
    EXPECT_EQ(FirstBootPasswords::load(), (FirstBootPasswords{"chosen", FirstBootPasswords::load().windowsGuests}));

    studio->selectedMachineID = studio.id(1);
    screen.settle();
    screen.type("User name", "dev");
    screen.type("Extra packages", "vim,  jq tmux");
    screen.click("Build & Attach Cloud-Init ISO");
    ASSERT_TRUE(section.comesToShow("cidata-seed.iso"));
    EXPECT_FALSE(studio.machine(0).cloudInit);
    EXPECT_EQ(studio.machine(1).sshUsername, "dev");
    EXPECT_EQ(studio.machine(1).cloudInit->hostname, "web-server");
    EXPECT_EQ(studio.machine(1).cloudInit->extraPackages, (QStringList{"vim", "jq", "tmux"}));
    section.takePictures("lab");

    screen.click("Skip the TPM and Secure Boot checks");
    screen.click("Build & Attach Unattend ISO");
    ASSERT_TRUE(section.comesToShow("unattend-win11.iso"));
    ASSERT_TRUE(screen.waitFor([&] { return studio.status().contains("OEMDRV"); }));
    EXPECT_FALSE(studio.status().contains("bypassed")) << qPrintable(studio.status());
    screen.click("Detach");
    EXPECT_TRUE(section.comesToShow("No seed disc is attached."));
}

// As when the keyring is unlocked while somebody types.
TEST(SeedLab, AFormWithOneEditFollowsWhateverElseIsStored) {
    Section section(VMCloudInitAndISOLabView, {"First"});
    auto& [studio, screen] = section;
    ASSERT_TRUE(section.comesToShow("Target machine"));
    auto& login = studio->images().firstBootLogin;
    login = VMStudioImages::FirstBootLogin{{.areKept = false, .whyNotKept = "locked"}, {}};
    screen.settle();
    screen.type("Linux guests", "mine");
    screen.type("Extra packages", "vim");
    login = VMStudioImages::FirstBootLogin{{"theirs", "kept"}, "ssh-ed25519 AAAA"};
    screen.settle();
    const auto text = [&](const QString& field) { return screen.widget<QLineEdit>(field)->text(); };
    EXPECT_EQ(text("Linux guests"), "mine");
    EXPECT_EQ(text("Windows guests"), "kept");
    EXPECT_EQ(text("Extra packages"), "vim");
    EXPECT_EQ(screen.widget<QPlainTextEdit>("SSH public key")->toPlainText(), "ssh-ed25519 AAAA");
}
