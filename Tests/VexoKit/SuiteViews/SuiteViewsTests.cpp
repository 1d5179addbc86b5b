/*
 * Shows the suite's strip, card and banner on a test screen and checks which texts appear and what
 * clicks do. Tools are stood in for by small shell scripts in the home's bin folder, and what they
 * print comes back through the feedback callback. Published values feed some of the views, so
 * assigning to them makes the screen draw anew. Looking for tools and running them takes time,
 * which is why those checks wait.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Platform/UI/Screen.h"
#include "VexoKit/Suite/VexoSuiteCommandBus.h"
#include "VexoKit/SuiteViews/VexoOffloadProgressBanner.h"
#include "VexoKit/SuiteViews/VexoSuiteQuickActionsStrip.h"
#include "VexoKit/SuiteViews/VexoVirtualMemoryBadgeView.h"

namespace {

struct SuiteViews : testing::Test {
    const QString bin = Platform::Files::home() + "/.local/bin/";
    QStringList feedback;
    const VexoSuiteFeedback tell = [this](const QString& line) { feedback << line; };

    // The script needs the owner's execute bit to be started. An empty one is enough where a tool
    // must merely be there.
    void install(const QString& name, const QByteArray& script) {
        Platform::Files::makeFolder(bin);
        Platform::Files::replace(bin + name, "#!/bin/sh\n" + script, Platform::Files::privateFile | QFile::ExeOwner);
    }
    // Removes the folder with all that is in it, so that the tools of one test are not found by
    // the next.
    ~SuiteViews() override { QDir(bin).removeRecursively(); }
};

TEST_F(SuiteViews, ChipsStandForTheToolsThatAreThereAndRunThem) {
    // Prints its arguments inside a JSON object; the feedback below holds only the summary taken
    // out of it.
    install("vexomemory-cli", R"(echo "{\"summary\": \"ran $*\"}")");
    install("VexoProcesses", "");
    Screen screen(VexoSuiteQuickActionsStrip({.currentApp = VexoSuiteApp::vexoVM,
                                              .processStatus = VexoSuiteProcessLiveStatus{.problematicCount = 3},
                                              .onFeedback = tell}),
                  {1200, 60});
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Problems (3)"); }));
    EXPECT_FALSE(screen.shows("Thaw") || screen.shows("Live Gauges"));
    for (const char* chip : {"Smart Offload", "Problems (3)", "Disk Lab"}) {
        // Each click waits for its own line before the next, which fixes the order of the joined
        // text.
        const qsizetype before = feedback.size();
        screen.click(chip);
        ASSERT_TRUE(screen.waitFor([&] { return feedback.size() > before; }));
    }
    // Disk Lab has a chip because the command line tool is there, but it needs the application,
    // which is not installed.
    EXPECT_EQ(feedback.join('|').toStdString(),
              "ran offload --json|Showing problematic processes|VexoMemory is not installed");
    // The click on Problems has also left a command for the other application to pick up.
    EXPECT_EQ(VexoSuiteCommandBus::shared()
                  .peekPendingCommand(VexoSuiteApp::vexoProcesses, QDateTime::currentDateTimeUtc(), 600)
                  .value()
                  .kind,
              VexoSuiteCommandKind::processesProblems);
}

TEST_F(SuiteViews, AToolInstalledLaterGetsItsChipsWithTheNextFigures) {
    install("VexoProcesses", "");
    // Outlives the screen, whose component reads it by reference.
    Platform::Published<VexoVirtualMemorySummary> memory;
    Screen screen(UI::Component([&] {
                      return VexoSuiteQuickActionsStrip({.currentApp = VexoSuiteApp::vexoVM, .vmSummary = *memory});
                  }),
                  {1200, 60});
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Problems"); }));
    install("vexomemory-cli", "");
    // The component reads this value, so the assignment builds the strip again, and the tool
    // installed just before is found.
    memory = {.physicalUsedBytes = 1};
    EXPECT_TRUE(screen.waitFor([&] { return screen.shows("Smart Offload"); }));
}

TEST_F(SuiteViews, TheCardOffersWhatTheMemoryToolCanDoInItsOwnLanguage) {
    // Plain text instead of JSON: the whole line becomes the feedback.
    install("vexomemory-cli", "echo \"ran $*\"");
    Screen screen(VexoVirtualMemoryGaugeCard({.physicalTotalBytes = 8, .physicalUsedBytes = 1, .frozenAppCount = 3},
                                             {VexoLanguage::tr, Qt::cyan, VexoSuiteApp::vexoVM, tell}));
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Uyandır (3)"); }));
    // 1 of 8 is 12.5 percent, shown rounded up to 13.
    EXPECT_TRUE(screen.shows("1 B / 8 B (13%)") && screen.shows("HAZIR"));
    EXPECT_FALSE(screen.shows("Disk Lab"));
    screen.click("Uyandır (3)");
    EXPECT_TRUE(screen.waitFor([&] { return feedback == QStringList{"ran thaw --all --json"}; }));
}

TEST_F(SuiteViews, OnlyAFinishedOffloadGetsTheSeal) {
    Platform::Published<VexoSuiteMemoryOffloadProgress> progress(
        {.isRunning = true, .stepIndex = 3, .totalSteps = 4, .fractionCompleted = 0.125});
    Screen screen(UI::Component([&] {
        // The banner does not end the run itself. Its callback changes the published value, and
        // the redrawn banner finds a run that neither goes on nor is completed: "Stopped".
        return VexoOffloadProgressBanner(
            *progress, {.onCancel = [&] { progress.change([](auto& run) { run.isRunning = false; }); }});
    }));
    EXPECT_TRUE(screen.shows("STEP 3/4") && screen.shows("13%"));
    screen.click("Cancel");
    EXPECT_TRUE(screen.shows("Stopped"));
    EXPECT_FALSE(screen.shows("Finished") || screen.shows("Cancel"));
    // A fraction far beyond 1 must still be shown as 100%.
    progress = {.isCompletedSummary = true, .fractionCompleted = 1e300};
    screen.settle();
    EXPECT_TRUE(screen.shows("Finished") && screen.shows("DONE") && screen.shows("100%"));
}

} // namespace
