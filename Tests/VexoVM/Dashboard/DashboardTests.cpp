#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Dashboard/HostCapabilityRows.h"
#include "VexoVM/Dashboard/VMDashboardOverviewView.h"
#include "VexoVM/Dashboard/VMHostInspectorView.h"
#include "VexoVM/Dashboard/VMMemoryTelemetryCard.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

struct Section {
    Section(UI::View (*view)(VMStudioViewModel&), const QStringList& names)
        : studio(names)
        , screen((installVexoLook(VexoProductPalette::deepCobalt), view(*studio.studio)), {1000, 900}) {
        eventually([this] { return studio->hostCapabilities->hostPhysicalMemoryBytes > 0; });
        screen.settle();
    }
    ~Section() { screen.root.dismantle(); }

    TestStudio studio;
    Screen screen;
};

} // namespace

TEST(Dashboard, FollowsTheMachinesAndLeadsToThem) {
    Section section(VMDashboardOverviewView, {"web", "db"});
    auto& [studio, screen] = section;
    EXPECT_TRUE(screen.shows("0 / 2") && screen.shows("4c · 4 GB RAM · 32 GB VirtIO · 0 snaps · 0 fwd"));
    EXPECT_FALSE(screen.shows("Display"));

    studio.report(VMRunState::paused, 0);
    studio.report(VMRunState::starting, 1);
    screen.settle();
    EXPECT_TRUE(screen.shows("2 / 2") && screen.shows("8 GB"));
    EXPECT_TRUE(screen.shows("Display") && screen.shows("Hibernate RAM State"));
    EXPECT_FALSE(screen.widget("Boot")->isEnabled()) << "it is on its way up already";

    studio->selectedSection = VMStudioSection::dashboard;
    screen.click("db");
    EXPECT_EQ(*studio->selectedMachineID, studio.id(1));
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::machines);
}

TEST(Dashboard, CountsUsedAndTotalMemoryInOneUnit) {
    Section section(VMDashboardOverviewView, {});
    section.studio->hostCapabilities.change([](HostVirtualizationCapabilities& host) {
        host.hostMemoryUsedBytes = 31ull << 30;
        host.hostPhysicalMemoryBytes = 32ull << 30;
    });
    section.screen.settle();
    EXPECT_TRUE(section.screen.shows("31.0 GB / 32.0 GB (96%)"));
}

TEST(Dashboard, TellsHowToAllowBridgesUntilTheyAre) {
    Section section(VMHostInspectorView, {});
    const auto show = [&](const QString& command) {
        section.studio->hostCapabilities.change([&](auto& host) { host.allowBridges = command; });
        section.screen.settle();
        return section.screen.text().contains("QEMU lacks the right to use this computer's bridges");
    };
    EXPECT_TRUE(show("sudo allow"));
    EXPECT_FALSE(show({}));
}

TEST(Dashboard, TheGraphStaysWithinItsFrame) {
    EXPECT_EQ(memoryGraphLine({0.5, 0.02, 1.3, qQNaN()}, {300, 100}),
              QPolygonF({{0, 50}, {100, 95}, {200, 0}, {300, 95}}));
}

TEST(HostInspector, AHostWithNothingGetsNoTickForAnAbility) {
    QStringList ticked;
    for (const auto& row : hostCapabilityRows({.storageFreeBytes = 10'000'000'000}, {}))
        if (row.ok) ticked += row.label;
    EXPECT_EQ(ticked, (QStringList{"Host CPU Topology", "Memory"}));
}

TEST(HostInspector, SharesAMountedDriveWithTheSelectedMachine) {
    Section section(VMHostInspectorView, {"web"});
    auto& [studio, screen] = section;
    Platform::blockingPool().waitForDone(); // the studio's own look at the bus
    screen.settle();
    studio->connectedUSBDevices = QList<HostUSBDeviceInfo>{
        {.id = "1", .name = "Mouse"}, {.id = "2", .name = "Stick", .mountedVolumePath = studio.folder.path()}};
    screen.settle();
    screen.click("Hot-Mount in 'web'");
    ASSERT_TRUE(screen.waitFor([&] { return !section.studio.machine().sharedFolders.isEmpty(); }));
    EXPECT_EQ(studio.machine().sharedFolders[0].hostPath, studio.folder.path());
}
