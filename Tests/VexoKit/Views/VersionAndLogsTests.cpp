#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Views/VexoVersionAndLogsView.h"
#include "VexoKit/Views/VexoVersionBadge.h"

namespace {

struct VersionAndLogs : testing::Test {
    QTemporaryDir folder;
    ScriptedDesktop desktop;
    const VexoAppVersion version{"1.4.2", "57"};
    VexoAppLogger logger{"VexoVM", {.directory = folder.path(), .versionProvider = [this] { return version; }}};
    int closed = 0;

    VersionAndLogs() {
        installVexoLook(VexoProductPalette::deepCobalt);
        logger.debug("Poll took 12 ms", "general");
        logger.info("Machine debian-12 started", "vm");
        logger.warn("Free space is low: 18 GB", "disk");
        logger.error("Snapshot failed: the disk is full", "snapshot");
    }
    UI::View view(bool inWindow, VexoLanguage language = VexoLanguage::en) {
        VexoVersionAndLogsOptions options{
            .appName = "VexoVM", .version = version, .logger = logger, .language = language, .desktop = desktop};
        options.fallbackReleases = {{.timestamp = "2025-03-04T09:08:07Z",
                                     .app = "VexoVM",
                                     .toVersion = "1.4.2",
                                     .toBuild = 57,
                                     .summary = "Snapshots branch",
                                     .details = {"Any snapshot can start a branch"}}};
        if (inWindow) options.onClose = [this] { ++closed; };
        return VexoVersionAndLogsView(options);
    }
};

} // namespace

TEST_F(VersionAndLogs, TheLogIsFilteredCopiedRevealedAndCleared) {
    Screen screen(view(false), {760, 900});
    EXPECT_TRUE(eventually([&] { return screen.shows("Machine debian-12 started"); }));
    EXPECT_FALSE(screen.shows("VexoVM · Version & Logs")) << "inside another view it has no header";
    EXPECT_TRUE(screen.shows("v1.4.2 (57)"));
    EXPECT_TRUE(screen.shows("2025-03-04"));
    EXPECT_TRUE(screen.shows("Build 57 · patch/Changed"));

    screen.widget<QRadioButton>("ERROR")->click(); // the log says "ERROR" too
    EXPECT_TRUE(eventually([&] { return !screen.shows("Machine debian-12 started"); }));
    EXPECT_TRUE(screen.shows("Snapshot failed: the disk is full"));
    screen.click("Copy");
    EXPECT_TRUE(eventually([&] { return screen.shows("Copied"); }));
    EXPECT_TRUE(desktop.clipboard.endsWith("[ERROR] [v1.4.2#57] [snapshot] Snapshot failed: the disk is full"));
    EXPECT_FALSE(desktop.clipboard.contains("debian-12"));
    screen.click("All");
    EXPECT_TRUE(eventually([&] { return screen.shows("Poll took 12 ms"); }));

    screen.click("Send Feedback & Ideas");
    ASSERT_EQ(desktop.opened.size(), 1);
    EXPECT_TRUE(desktop.opened.first().path().endsWith("/en/feedback"));

    screen.click("Folder");
    EXPECT_EQ(desktop.revealed, QStringList(logger.currentFile));
    screen.click("Clear");
    EXPECT_TRUE(eventually([&] { return screen.shows("No runtime log entries match the filter yet."); }));
    EXPECT_FALSE(QFileInfo::exists(logger.currentFile));
    logger.info("Back again", "vm");
    screen.click("Refresh logs");
    EXPECT_TRUE(eventually([&] { return screen.shows("Back again"); }));
}

TEST_F(VersionAndLogs, InAWindowOfItsOwnItHasATitleAndClosesWithEscape) {
    Screen screen(view(true, VexoLanguage::tr), {760, 700});
    EXPECT_TRUE(screen.shows("VexoVM · Sürüm & Loglar"));
    EXPECT_TRUE(eventually([&] { return screen.shows("Machine debian-12 started"); }));
    const QRectF title = screen.find("Uygulama Çalışma Logları")->frameInWindow();
    EXPECT_LE(title.bottom(), screen.find("Kopyala")->frameInWindow().top()) << "no room for both in one line";
    if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty())
        screen.picture(folder + "/logs-tr.png");
    screen.click("Kapat");
    EXPECT_EQ(closed, 1);
}

TEST_F(VersionAndLogs, TheBadgeOpensThem) {
    Screen screen(VexoVersionBadgeButton({.appName = "VexoVM",
                                          .version = version,
                                          .logger = &logger,
                                          .language = VexoLanguage::en,
                                          .desktop = desktop}));
    EXPECT_TRUE(screen.shows("v1.4.2"));
    screen.click("v1.4.2");
    const auto window = [&]() -> UI::Root* {
        for (auto* widget : QApplication::topLevelWidgets())
            if (auto* root = dynamic_cast<UI::Root*>(widget); root && root != &screen.root && root->isVisible())
                return root;
        return nullptr;
    };
    ASSERT_TRUE(window());
    EXPECT_TRUE(eventually([&] { return UI::textWithin(window()->element()).contains("Machine debian-12 started"); }));
    EXPECT_GE(window()->width(), 720);
    EXPECT_GE(window()->height(), 560);
    if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty())
        window()->grab().save(folder + "/logs-sheet.png");
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(window(), &escape);
    screen.settle();
    EXPECT_FALSE(window());
}
