/*
 * Drives the port forward, shared folder and gateway views by their visible texts and checks what
 * becomes of the machine, the settings and the pages that the desktop was asked to open. The
 * fixture gives each test a fresh studio with one machine, "Web Box", that has no forwards. Clicks
 * change the studio's state and the views follow it; screen.settle() lets changes made behind the
 * screen's back arrive before it is read. Live figures are put in by hand.
 */
#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Network/VMNetworkSharesTabView.h"
#include "VexoVM/Network/VMPortForwardStudioView.h"
#include "VexoVM/Network/VMPortForwardsTabView.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QLineEdit>

namespace {

struct NetworkViews : testing::Test {
    TestStudio studio{{"Web Box"}, [](auto& state) { state.machines[0].portForwards.clear(); }};

    UI::View forwardsTab() {
        return UI::Component([this] { return VMPortForwardsTabView(*studio.studio, studio.machine()); });
    }
    UI::View sharesTab() {
        return UI::Component(
            [this] { return VMNetworkSharesTabView(*studio.studio, studio.machine(), studio->status(studio.id())); });
    }
    // The machine must have a forward already, as the first one's ID is used. The figures are set
    // at once and again after each poll, which would otherwise leave none; a second call replaces
    // the first one's subscription.
    void showFigures(PortForwardLiveMetric metric) {
        const auto show = [this, metric] {
            studio->portForwardMetrics.set(studio.id(), {{studio.machine().portForwards[0].id, metric}});
        };
        show();
        m_figures = studio->events.polled.subscribe(show); // a poll finds no forward here
    }

private:
    // Declared after the studio and so destroyed before it, since its callback uses the studio.
    Platform::Subscription m_figures;
};

TEST_F(NetworkViews, RulesAreAddedSwitchedAndDeleted) {
    Screen screen(forwardsTab(), {900, 700});
    // Nothing, a letter, one more than the highest port 65535 and a negative number: no rule comes
    // of them, and the error quotes what was typed.
    for (const char* port : {"", "80a", "65536", "-1"}) {
        screen.type("Host Port", QString::fromLatin1(port));
        screen.click("Add");
        EXPECT_TRUE(screen.shows("Configured Rules (0)")) << port;
        EXPECT_EQ(studio.error(), QStringLiteral("'%1' isn't a port.").arg(port));
    }
    screen.type("Host Port", "+22 "); // as copied
    screen.click("LAN 0.0.0.0");
    screen.click("Add");
    EXPECT_TRUE(screen.shows("0.0.0.0:22 → guest:80"));
    screen.click("Disable");
    EXPECT_FALSE(studio.machine().portForwards[0].enabled);
    // Empties the list, so that the preset's rule is number 0 below. That rule mustn't take over
    // the LAN choice made for the deleted one.
    screen.click("Delete Rule");

    const auto& preset = VMPortForwardRule::quickPresets()[0];
    screen.click(QString("+ %1 (%2→%3)").arg(preset.label).arg(preset.host).arg(preset.guest));
    ASSERT_EQ(studio.machine().portForwards.size(), 1);
    EXPECT_FALSE(studio.machine().portForwards[0].bindAllInterfaces);
}

TEST_F(NetworkViews, FiguresTickWhileOneTypes) {
    Screen screen(forwardsTab(), {900, 700});
    screen.click("Add");
    screen.type("Label", "ac");
    // The cursor now stands between a and c. If the new figures rebuilt the field, it would be
    // lost and the b wouldn't make "abc".
    screen.key(Qt::Key_Left);
    // Units are decimal: 2'500'000 bytes are shown as 2.5 MB and 1500.7 bytes a second as 1.5
    // KB/s.
    showFigures(
        {.isListening = true, .activeConnections = 3, .totalBytesTransferred = 2'500'000, .bytesPerSecond = 1500.7});
    screen.settle();
    EXPECT_TRUE(screen.shows("3 conn · 2.5 MB · 1.5 KB/s"));
    screen.type("b");
    EXPECT_EQ(screen.widget<QLineEdit>("Label")->text(), "abc");

    showFigures({.lastError = "Address already in use"});
    screen.settle();
    EXPECT_TRUE(screen.shows("Port 8080 can't be opened: Address already in use"));
    EXPECT_FALSE(screen.text().contains("conn"));
}

TEST_F(NetworkViews, OnlyTheAdapterIsLockedWhileAMachineRuns) {
    Screen screen(sharesTab(), {900, 1400});
    const QString before = studio.machine().macAddress;
    screen.click("Regenerate MAC");
    const QString regenerated = studio.machine().macAddress;
    EXPECT_NE(regenerated, before);

    studio.report(VMRunState::running);
    screen.settle();
    // The same click that changed the address of the stopped machine does nothing now, while the
    // SSH user and the network profile can still be changed.
    screen.click("Regenerate MAC");
    EXPECT_EQ(studio.machine().macAddress, regenerated);
    screen.type("SSH User", "root");
    screen.click("Slow 3G");
    EXPECT_EQ(studio.machine().sshUsername, "root");
    EXPECT_EQ(studio.machine().networkConditionProfile, VMNetworkConditionProfile::slow3G);

    studio.desktop.choices = {{"/srv/Projects"}};
    screen.click("Add Folder…");
    EXPECT_TRUE(screen.shows("Projects"));
    screen.click("Stop Sharing");
    EXPECT_TRUE(studio.machine().sharedFolders.isEmpty());
}

TEST_F(NetworkViews, TheSectionLinksToWhatIsLive) {
    studio->addPortForward({.label = "Web", .hostPort = 8080, .guestPort = 80}, studio.id());
    studio->selectedSection = VMStudioSection::portForwards;
    Screen screen(VMPortForwardStudioView(*studio.studio), {1000, 700});
    EXPECT_TRUE(screen.shows("ACTIVE") && screen.shows("localhost:8080 → guest:80"));
    // The rule counts as active before the machine runs, but a link to its page would lead nowhere
    // yet.
    EXPECT_FALSE(screen.shows("Open HTTP"));

    studio.report(VMRunState::running);
    studio->runtimeController.onGuestAddress(studio.id(), "192.168.64.9");
    showFigures({.isListening = true});
    screen.settle();
    screen.click("Open HTTP");
    screen.click("web-box.vexovm.localhost");
    EXPECT_EQ(studio.desktop.opened,
              (QList{QUrl("http://127.0.0.1:8080"), QUrl(studio->gateway().address(studio.machine()))}));

    // The listener is a temporary and gone at the end of this statement. That leaves a port that
    // was free a moment ago for the gateway to take.
    const quint16 other = Sockets::Listener().port;
    screen.type("Port", QString::number(other));
    screen.click("Apply");
    EXPECT_EQ(studio->gateway().port(), other);
    EXPECT_FALSE(screen.shows("Apply"));
    screen.click("Local Web Gateway");
    EXPECT_TRUE(screen.shows("OFF"));
    EXPECT_FALSE(screen.shows("web-box.vexovm.localhost"));
    screen.click("Edit Rules");
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::machines);
    EXPECT_EQ(*studio->selectedInspectorTab, VMInspectorTab::portForwards);
}

TEST_F(NetworkViews, OnlyWebServersOpenInTheBrowser) {
    QStringList opened;
    const auto open = [&](const QString& label, quint16 guestPort, const QUuid& id = {}) {
        // The host port is 1 throughout, so a plugin's rule can't be recognised by it, only by its
        // ID and guest port.
        const VMPortForwardRule rule{.id = id, .label = label, .hostPort = 1, .guestPort = guestPort};
        if (!studio->gateway().leadsToWebServer(rule)) return;
        await(studio->gateway().openForwardedPort(rule));
        opened << label + u' ' + studio.desktop.opened.last().scheme();
    };
    for (const auto& preset : VMPortForwardRule::quickPresets()) open(preset.label, preset.guest);
    // Both have the same port, so it is "web" in the label that counts, even inside a word.
    open("My web shop", 9999);
    open("Cobweb", 9999);

    VMInstalledPlugin plugin;
    plugin.manifest.webUIURL = "https://127.0.0.1:19090";
    plugin.manifest.portForwards = {{.hostPort = 19090, .guestPort = 9090}, {.hostPort = 18080, .guestPort = 8080}};
    plugin.state.portForwardRuleIDs = {QUuid::createUuid()};
    studio->plugins().installedPlugins = QList{plugin};
    // The manifest leads guest port 9090 to host port 19090, the port of the plugin's web page, so
    // that page's https is used. Guest port 8080 leads to 18080, which isn't the page, so "Its
    // proxy" is missing from the list below.
    open("Its page", 9090, plugin.state.portForwardRuleIDs[0]);
    open("Its proxy", 8080, plugin.state.portForwardRuleIDs[0]);
    EXPECT_EQ(opened, (QStringList{"HTTP Web http", "HTTPS https", "Dev Server http", "Home Assistant http",
                                   "My web shop http", "Cobweb http", "Its page https"}));
}

} // namespace
