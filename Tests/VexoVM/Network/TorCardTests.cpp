/*
 * Checks the Tor card of one machine against gateway states that are set by hand. Clicks and
 * typing go through the screen into the studio's settings and clipboard, and the card's texts are
 * read back. A change made directly in the studio needs screen.settle() before the card is read.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Network/VMTorGatewayCardView.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

TEST(TorCard, FollowsTheGatewayAndSavesBridgesOnlyWhenAsked) {
    TestStudio studio({"Box"});
    Screen screen(UI::Component([&] { return VMTorGatewayCardView(*studio.studio, studio.machine()); }), {900, 700});
    EXPECT_TRUE(screen.shows("OFF"));
    screen.click("Copy Endpoints");
    EXPECT_EQ(studio.desktop.clipboard,
              "HTTP/HTTPS Proxy: 192.168.64.1:8118\nSOCKS5 Proxy: 192.168.64.1:9150\nTor DNS: 192.168.64.1:5354");

    screen.click("Censorship-Resistant Tor Bridges (obfs4 / Snowflake)");
    screen.click("Direct Tor Relays (Standard)");
    screen.click("Custom Bridge Lines");
    screen.type("Bridge Lines", "192.0.2.1:443");
    // Picking a mode and typing lines changes only the card; the settings keep the old mode until
    // the save button is clicked.
    EXPECT_EQ(studio->settings->torBridgeMode, VMTorBridgeMode::none);
    screen.click("Save Bridge Settings");
    EXPECT_EQ(studio->settings->torBridgeLines, "192.0.2.1:443");
    EXPECT_TRUE(screen.shows("CUSTOM"));

    // A gateway that works says nothing about this machine.
    studio->tor().torGatewayStatus = {.isRunning = true, .isBootstrapped = true, .verifiedExitIP = "192.0.2.9"};
    screen.settle();
    EXPECT_TRUE(screen.shows("● TOR 192.0.2.9"));
    EXPECT_TRUE(screen.shows("The gateway runs, but 'Box' is not known to be routed through it."));

    // Another machine may have had it restarted for a country of its own.
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) { machine.torPreferredExitCountry = "de"; });
    // This replaces the whole status, so the verified address from before is gone too. The card
    // writes both country codes in capitals.
    studio->tor().torGatewayStatus = {.isRunning = true, .exitCountry = "nl"};
    screen.settle();
    EXPECT_TRUE(screen.shows("All machines share one gateway. Its exit is now in NL, not in DE."));
}

} // namespace
