/*
 * Publishes status records through a bus on a temporary folder, reads them back, and joins them
 * with the kernel's figures into a memory summary. Each kind of record has its own JSON file,
 * which write() can also produce by hand to show what a reader accepts from others. Readers are
 * given the time to measure a record's age against, so tests move the clock instead of waiting.
 * FakeHost supplies proc and sys files for the summary, one test compares with the real machine,
 * and the last formats summaries without a bus.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/FakeHost.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteAudioMixerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteFocusSessionLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMemoryLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMusicPlayerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteProcessLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteSystemMonitorLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteTaskPlannerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoVirtualMemorySummary.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include <gtest/gtest.h>

namespace {

constexpr qint64 GB = 1'000'000'000;
constexpr double noNumber = std::numeric_limits<double>::quiet_NaN();

struct LiveStatus : testing::Test {
    QTemporaryDir folder;
    VexoSuiteTelemetryBus bus{folder.path()};
    // Whole seconds, so that no fraction can be lost when the time goes through text and is
    // compared for equality.
    const QDateTime now = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch(), Qt::UTC);

    // As another application would.
    void write(const QString& name, const QString& members) {
        // The object is left open here, so members must be empty or begin with a comma.
        const QString head = QStringLiteral(R"({"timestamp":"%1","senderPID":1)").arg(Json::dateText(now));
        Platform::Files::replace(folder.filePath(name + "-live.json"), (head + members + "}").toUtf8());
    }
};

TEST_F(LiveStatus, EachRecordTravelsInItsOwnFileAndInItsRanges) {
    // These records hold values out of range on purpose. They must still be written, and come back
    // corrected: -3 steps become 1.
    bus.publishMemoryStatus(
        {.offloadProgress = VexoSuiteMemoryOffloadProgress{.totalSteps = -3, .fractionCompleted = noNumber}}, false);
    bus.publishSystemMonitorStatus({.gpuTempCelsius = 40, .socTempCelsius = 51});
    bus.publishProcessStatus({.problematicCount = 3});
    // The volume of 1.7 comes back as 1, and the channel's volume that is no number as 2. Both
    // channels play, but the muted one doesn't count as active, so there is one of each.
    bus.publishAudioMixerStatus(
        {.masterVolume = 1.7,
         .channels = {{.isPlayingAudio = true, .isMuted = true, .volume = noNumber}, {.isPlayingAudio = true}}},
        false);
    bus.publishMusicPlayerStatus({.elapsedSeconds = 30, .durationSeconds = 120, .volume = noNumber}, false);
    bus.publishFocusSessionStatus({.remainingSeconds = -1, .totalSeconds = 0}, false);
    bus.publishTaskPlannerStatus({.miniPanelFrame = VexoScreenRect::of({1, 2, -3, 4})}, false);

    EXPECT_EQ(bus.readMemoryStatus(now, 600).value().offloadProgress.value().totalSteps, 1);
    EXPECT_EQ(bus.readSystemMonitorStatus(now, 600).value().headlineTempCelsius(), 51);
    EXPECT_EQ(bus.readProcessStatus(now, 600).value().problematicCount, 3);
    const auto mixer = bus.readAudioMixerStatus(now, 600).value();
    EXPECT_EQ(std::tuple(mixer.masterVolume, mixer.channels[0].volume, mixer.activePlayingCount(), mixer.mutedCount()),
              std::tuple(1, 2, 1, 1));
    EXPECT_EQ(bus.readMusicPlayerStatus(now, 600).value().progress(), 0.25);
    // A total of 0 seconds would mean a division by zero. Such a session counts as complete.
    EXPECT_EQ(bus.readFocusSessionStatus(now, 600).value().progress(), 1);
    // The negative width becomes 0, while the position and height stay as they were.
    EXPECT_EQ(bus.readTaskPlannerStatus(now, 600).value().miniPanelFrame, (VexoScreenRect{1, 2, 0, 4}));
    EXPECT_EQ(QDir(folder.path()).entryList({"*-live.json"}).size(), 7);

    // An hour exceeds the 600 seconds allowed, so the record is withheld although its file is
    // still there.
    EXPECT_FALSE(bus.readProcessStatus(now.addSecs(3600), 600));
    bus.clearStatus(VexoSuiteApp::vexoProcesses);
    EXPECT_FALSE(bus.readProcessStatus(now, 600));
}

// A figure that can't be corrected makes the whole record unfit to write. The file published
// before stays, so readers keep 40 percent and, for the mixer, the empty list of channels.
TEST_F(LiveStatus, AFigureThatIsNotFiniteLeavesTheGoodFile) {
    bus.publishMemoryStatus({.usedPercent = 40}, false);
    bus.publishMemoryStatus({.usedPercent = noNumber}, false);
    EXPECT_EQ(bus.readMemoryStatus(now, 600).value().usedPercent, 40);
    bus.publishAudioMixerStatus({}, false);
    bus.publishAudioMixerStatus({.channels = {{.rmsLevel = std::numeric_limits<float>::infinity()}}}, false);
    EXPECT_TRUE(bus.readAudioMixerStatus(now, 600).value().channels.isEmpty());
}

TEST_F(LiveStatus, SomeAreReadLenientlyAndOthersStrictly) {
    // The score of 250 is lowered to 100, and null leaves the default in place. The allowed age of
    // 0 suffices because the record carries the very time it is read at.
    write("focustimer", R"(,"focusScorePercent":250,"sessionModeRaw":null)");
    EXPECT_EQ(bus.readFocusSessionStatus(now, 0),
              (VexoSuiteFocusSessionLiveStatus{.timestamp = now, .senderPID = 1, .focusScorePercent = 100}));
    write("taskplanner", R"(,"dailyCapacityMinutes":10)");
    EXPECT_EQ(bus.readTaskPlannerStatus(now, 0).value().dailyCapacityMinutes, 30);
    // The mixer's figures are taken as they stand, without the limit applied on publishing, but a
    // missing outputDeviceName makes the record unreadable. An empty name will do.
    write("audiomixer", R"(,"masterVolume":1.7,"outputDeviceName":"","channels":[])");
    EXPECT_EQ(bus.readAudioMixerStatus(now, 0).value().masterVolume, 1.7);
    write("audiomixer", R"(,"masterVolume":1,"channels":[])");
    EXPECT_FALSE(bus.readAudioMixerStatus(now, 0));
}

TEST_F(LiveStatus, TheSummaryJoinsTheKernelsFiguresAndTheMemoryTools) {
    const FakeHost host;
    // Used memory is what isn't available: 1000 - 400 = 600 kB. Used swap is 800 - 700 = 100 kB.
    host.write("/proc/meminfo",
               "MemTotal: 1000 kB\nMemAvailable: 400 kB\nZswap: 10 kB\nSwapTotal: 800 kB\nSwapFree: 700 kB\n");
    // The short average of "some" at 31.50 gives a warning, and the 99.00 further on must not be
    // mistaken for it.
    host.write("/proc/pressure/memory", "some avg10=31.50 avg60=1.00\nfull avg10=2.00 avg60=99.00\n");
    host.write("/proc/swaps", "Filename Type\n/dev/zram0   partition\n/dev/dm-2\tpartition\n");
    // The third figure, 4096, is the memory that zram takes up. With the 10 kB of Zswap the
    // compressed total is 10240 + 4096 = 14336 bytes.
    host.write("/sys/block/zram0/mm_stat", "  9000  3000  4096 0\n");
    // Swap on dm-2 is encrypted through the device beneath it, dm-0. zram0 lies in memory and
    // doesn't spoil the answer, while the plain partition sda2 does further down.
    host.write("/sys/class/block/dm-2/slaves/dm-0/dm/uuid", "CRYPT-LUKS2-abc");
    // Only a volume of its own counts, not a folder of that name.
    Platform::Files::makeFolder(Platform::Files::caches() + "/VexoMemory/Pools/Scratch.sparsebundle");
    Platform::Files::makeFolder(Platform::Files::caches() + "/VexoMemory/Pools/Gone.SPARSEBUNDLE");
    const QString media = host.root() + "/media/" + qEnvironmentVariable("USER");
    Platform::Files::makeFolder(media + "/Gone");
    // The link leads to the root of a volume, whereas Gone is a folder within one. So Scratch
    // alone is listed, though both have a bundle in the pool folder.
    ASSERT_TRUE(QFile::link("/", media + "/Scratch"));

    const auto alone = bus.readVirtualMemorySummary(now, host.root());
    EXPECT_EQ(std::tuple(alone.physicalUsedBytes, alone.compressedBytes, alone.swapUsedBytes),
              std::tuple(600 * 1024, 10 * 1024 + 4096, 100 * 1024));
    EXPECT_EQ(alone.pressureLevel, "warning");
    EXPECT_TRUE(alone.swapEncrypted);
    EXPECT_EQ(alone.sparseDiskNames, QStringList{"Scratch"});
    host.write("/proc/swaps", "Filename Type\n/dev/dm-2 partition\n/dev/sda2 partition\n");
    EXPECT_FALSE(bus.readVirtualMemorySummary(now, host.root()).swapEncrypted);

    // The tool's 5 bytes in use replace the kernel's figure, but the swap total stays at the
    // kernel's 800 kB, not the 1 published here.
    bus.publishMemoryStatus({.timestamp = now, .physicalUsedBytes = 5, .swapTotalBytes = 1, .frozenAppCount = 2},
                            false);
    // The tool's record counts for 18 seconds. At 19 the tool is taken as not running.
    const auto joined = bus.readVirtualMemorySummary(now.addSecs(18), host.root());
    EXPECT_EQ(
        std::tuple(joined.physicalTotalBytes, joined.physicalUsedBytes, joined.swapTotalBytes, joined.frozenAppCount),
        std::tuple(1000 * 1024, 5, 800 * 1024, 2));
    EXPECT_FALSE(bus.readVirtualMemorySummary(now.addSecs(19), host.root()).isMemoryToolRunning);
}

TEST_F(LiveStatus, TheSummaryAgreesWithFree) {
    const QStringList lines = runCommand("free", {"-b"}).output.split('\n');
    const auto total = [&](int line) { return lines.value(line).simplified().split(' ').value(1).toLongLong(); };
    const auto summary = bus.readVirtualMemorySummary(now);
    EXPECT_EQ(summary.physicalTotalBytes, total(1));
    EXPECT_EQ(summary.swapTotalBytes, total(2));
}

TEST(VirtualMemorySummary, SaysItShortlyWhateverTheFigures) {
    constexpr qint64 most = std::numeric_limits<qint64>::max();
    // Units are decimal. With nothing in use the token gives the capacity: 4 GB of swap and a pool
    // of 8 GB make 12G, without decimals from ten up. Otherwise it gives the use, where a RAM disk
    // counts in full: 4 + 0.5 = 4.5G. The badge leaves out unused swap when there is a pool.
    const struct {
        VexoVirtualMemorySummary summary;
        const char *badge, *token;
    } cases[] = {
        {{}, "", "0G"},
        {{.swapTotalBytes = 2 * GB}, "Swap 0 B / 2.00 GB", "2.0G"},
        {{.swapTotalBytes = 4 * GB, .activeDiskPoolCount = 1, .diskPoolVirtualBytes = 8 * GB}, "Pool 8.00 GB", "12G"},
        {{.swapUsedBytes = GB / 4}, "Swap 250.0 MB", "250M"},
        {{.swapUsedBytes = GB / 2, .mountedRAMDiskCount = 1, .ramDiskTotalBytes = 4 * GB},
         "RAMDisk 4.00 GB + Swap 500.0 MB",
         "4.5G"}};
    for (const auto& [summary, badge, token] : cases) {
        EXPECT_EQ(summary.compactBadgeText().toStdString(), badge);
        EXPECT_EQ(summary.compactVirtualUsedToken().toStdString(), token);
    }
    // Adding these would overflow a qint64, so the sum has to stop at the largest value and the
    // percentage at 100.
    const VexoVirtualMemorySummary absurd{.physicalTotalBytes = most, .swapUsedBytes = most, .ramDiskTotalBytes = most};
    EXPECT_EQ(absurd.totalEffectiveMemoryCapacityBytes(), most);
    EXPECT_EQ(absurd.virtualUsedPercent(), 100);
}

} // namespace
