/*
 * Publishes tiles, status files and hover notices through a bus that keeps its state as files in a
 * temporary folder, then checks what comes back. Reading takes the time and the greatest age as
 * arguments, so a fixed clock decides which tiles are fresh. Some tests put files into the folder
 * by hand to see which ones the bus accepts. Notices to peers arrive later, so that test waits for
 * them, while the choice of a drop target is plain geometry on rectangles.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Eventually.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include <gtest/gtest.h>

using namespace Platform;
using App = VexoSuiteApp;
using Tile = VexoLiveActivityTile;

namespace {

class VexoSuiteTelemetryBusTest : public testing::Test {
protected:
    // Gives the metrics in the order in which the bus returns the tiles, so one comparison checks
    // both selection and sorting.
    QStringList read(double maxAge = 10) {
        QStringList names;
        for (const auto& tile : bus.readLiveTiles(now, maxAge)) names.append(tile.primaryMetric);
        return names;
    }
    const QDateTime now = QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC);
    // Stands before the bus, which takes its path on construction and is destroyed before the
    // folder is.
    QTemporaryDir folder;
    VexoSuiteTelemetryBus bus{folder.path()};
};

TEST_F(VexoSuiteTelemetryBusTest, TilesAreReadByPriorityWhileTheyAreFresh) {
    EXPECT_EQ(read(), QStringList());
    bus.publishLiveTile({.app = App::vexoVM, .timestamp = now, .primaryMetric = "low", .priority = 28}, false);
    // Exactly ten seconds old, the limit that read() sets, and still fresh; the tile of 11 seconds
    // below is not.
    bus.publishLiveTile(
        {.app = App::vexoMusic, .timestamp = now.addSecs(-10), .primaryMetric = "older", .priority = 74}, false);
    // A time ahead of the clock is accepted too. With equal priority 74 the later timestamp comes
    // first.
    bus.publishLiveTile({.app = App::vexoFocus, .timestamp = now.addSecs(10), .primaryMetric = "newer", .priority = 74},
                        false);
    bus.publishLiveTile({.app = App::vexoMixer, .timestamp = now.addSecs(-11), .primaryMetric = "stale"}, false);
    // No living process has PID 0 here, so the tile is dropped. PID 1 runs but belongs to another
    // user, and its tile must stay.
    bus.publishLiveTile({.app = App::vexoNotes, .timestamp = now, .senderPID = 0, .primaryMetric = "dead"}, false);
    bus.publishLiveTile({.app = App::vexoFiles, .timestamp = now, .senderPID = 1, .primaryMetric = "other user's"},
                        false);
    EXPECT_EQ(read(), QStringList({"newer", "older", "low", "other user's"}));
    // No age compares as within NaN, so nothing is fresh.
    EXPECT_EQ(read(std::nan("")), QStringList());
    bus.clearLiveTile(App::vexoFocus);
    EXPECT_EQ(read(), QStringList({"older", "low", "other user's"}));
}

TEST_F(VexoSuiteTelemetryBusTest, ProgressAndSymbolAreMadeSound) {
    const struct { double given, written; } cases[] = {{-0.5, 0}, {1.5, 1}, {std::nan(""), 0}, {0.25, 0.25}};
    for (const auto& [given, written] : cases) {
        // Publishing again for the same application replaces its tile, so the count stays at one
        // through all rounds. No symbol is given, and the application's own is filled in.
        bus.publishLiveTile({.app = App::vexoMusic, .timestamp = now, .progress = given}, false);
        const auto tiles = bus.readLiveTiles(now, 10);
        ASSERT_EQ(tiles.size(), 1);
        EXPECT_EQ(tiles[0].progress, written);
        EXPECT_EQ(tiles[0].symbolName, App(App::vexoMusic).symbolName());
    }
}

TEST_F(VexoSuiteTelemetryBusTest, OnlyWholeTileFilesCount) {
    bus.publishLiveTile({.timestamp = now, .primaryMetric = "good"}, false);
    EXPECT_EQ(read().size(), 1);
    const QString tiles = folder.path() + "/LiveTiles/";
    // The read() above has waited for the publishing, so the file is there by now.
    const QByteArray good = Files::read(tiles + "vexovm.json");
    EXPECT_FALSE(good.contains("progress"));
    Files::replace(tiles + "other.JSON", good);
    Files::replace(tiles + "a.json.bak", good);
    Files::replace(tiles + ".hidden.json", good);
    // Works on a copy, as replace() changes the array in place and the good bytes are needed again
    // below.
    Files::replace(tiles + "tone.json", QByteArray(good).replace("neutral", "Neutral"));
    Files::replace(tiles + "torn.json", good.left(40));
    // Two of the six files count. They hold the same tile, so entries are not merged by
    // application.
    EXPECT_EQ(read(), QStringList({"good", "good"}));
}

TEST_F(VexoSuiteTelemetryBusTest, StatusFilesBelongToTheirApplications) {
    const QString status = folder.filePath("memorytool-live.json");
    Files::replace(status, "{}");
    bus.clearStatus(App::vexoVM);
    bus.clearStatus(App::vexoMusic);
    read(); // after what was asked for before
    EXPECT_TRUE(QFile::exists(status));
    bus.clearStatus(App::vexoMemory);
    // Lets the clearing finish before the file is looked for.
    read();
    EXPECT_FALSE(QFile::exists(status));
}

TEST_F(VexoSuiteTelemetryBusTest, PeersHearOfChangesAndHovering) {
    int updates = 0;
    QStringList hovered;
    const auto a = VexoSuiteTelemetryBus::observeTelemetryUpdates([&] { ++updates; });
    const auto b = VexoSuiteTelemetryBus::observeFocusDockHover(
        [&](std::optional<QString> target) { hovered.append(target.value_or("-")); });
    // Only the second call, with true, sends a notice, hence one update for two tiles.
    bus.publishLiveTile({.timestamp = now}, false);
    bus.publishLiveTile({.timestamp = now}, true);
    for (const char* target : {"mini", "Mini", "studio"})
        VexoSuiteTelemetryBus::postFocusDockHoverTarget(QString::fromUtf8(target));
    VexoSuiteTelemetryBus::postFocusDockHoverTarget({});
    EXPECT_TRUE(eventually([&] { return hovered.size() == 4 && updates == 1; }));
    // "Mini" in the wrong case reaches the observer as no target, just like the empty one posted
    // last.
    EXPECT_EQ(hovered, QStringList({"mini", "-", "studio", "-"}));
}

TEST(VexoSuiteTelemetryBus, TheDropTargetIsTheSurfaceBeneath) {
    const QRectF dragged(0, 0, 100, 100);
    const auto at = [](double x, double y, double width = 100) { return QRectF(x, y, width, 100); };
    // At x = 78 the overlap is 22 of 100 units wide and suffices; at 79 it is 21 and does not. The
    // surface one unit wide is wholly covered yet not chosen, so its own share does not count.
    // Where both overlap equally, mini wins.
    const struct {
        std::optional<QRectF> mini, studio;
        std::optional<QString> target;
    } cases[] = {
        {at(78, 0), {}, "mini"},          {at(79, 0), {}, {}},      {at(79, 0), at(40, 40), "studio"},
        {at(40, 40), at(40, 40), "mini"}, {at(50, 0, 1), {}, {}},   {{}, {}, {}},
        {at(200, 0), at(300, 0), {}},     {at(-50, 0), {}, "mini"},
    };
    for (const auto& [mini, studio, target] : cases)
        EXPECT_EQ(VexoSuiteTelemetryBus::detectDockDropTarget(dragged, mini, studio), target);
}

} // namespace
