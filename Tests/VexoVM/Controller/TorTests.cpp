#include "Platform/Foundation/Files.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/Support/TorNetwork.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Tor/TorPrograms.h"
#include <QCoroTimer>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using Routing = TorRouting::State;

TEST(Tor, WhatCannotBeRoutedIsSaid) {
    TestStudio studio({"Box", "Island"}, [](auto& state) { state.machines[1].networkMode = VMNetworkMode::isolated; });
    VMStudioTor& tor = studio->tor();
    EXPECT_FALSE(studio.request(tor.routeVMThroughTor(studio.id(1))));
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("can't reach the Tor gateway"));
    EXPECT_FALSE(studio.request(tor.verifyTorGatewayExitIP()));
    EXPECT_EQ(studio.error(), "Start VexoVM Tor Gateway first.");

    EXPECT_TRUE(studio.request(tor.copyTorEnableCommand(studio.id())));
    EXPECT_TRUE(studio.desktop.clipboard.contains(R"(GW="192.168.64.1"; SP="9150"; HP="8118"; DP="5353"; KS="1")"));
    EXPECT_EQ(tor.routing(studio.id()).state, Routing::direct);

    if (TorPrograms::locateTorBinary()) return; // the rest is for a host without it
    studio.desktop.buttons = {"Copy `sudo apt install tor tor-geoipdb`"};
    EXPECT_FALSE(studio.request(tor.routeVMThroughTor(studio.id())));
    EXPECT_EQ(studio.desktop.clipboard, "sudo apt install tor tor-geoipdb");
    EXPECT_EQ(studio.error(), "");
}

struct TorGuest : testing::Test {
    void SetUp() override {
        const SshGuest& guest = SshGuest::arm64(); // made outside, where there is a network
        if (!TorNetwork::enter()) return;
        studio.emplace(QStringList{"Box"}, [&](auto& state) {
            guest.installLight(state.machines[0]);
            state.machines[0].headlessByDefault = true;
            state.machines[0].autoReclaimSSDOnShutdown = false;
        });
        id = studio->id();
    }
    VMStudioTor& tor() { return (*studio)->tor(); }
    std::string says(Operation operation) {
        try {
            return await((*studio)->requested(std::move(operation)), 600s).text.toStdString();
        } catch (const std::exception& error) {
            return std::string("failed: ") + error.what();
        }
    }
    std::string inGuest(const QString& line, const QByteArray& input = {}) {
        const auto result = await((*studio)->guests().runInGuest(id, {line, input, {}, 300s}), 600s);
        return result.standardOutput.trimmed().toStdString();
    }
    bool becomes(Routing state) {
        return eventually([&] { return tor().routing(id).state == state; }, 400);
    }
    // Each way out that works, and who the far end took it for.
    std::string waysOut() {
        return inGuest("bash", R"(
            for url in https://check.torproject.org http://198.51.100.7 'http://[2001:db8::7]'; do
                curl --noproxy '*' -sm 30 $url | grep -o 'true\|false'
            done | xargs -r echo web
            RES_OPTIONS='timeout:5 attempts:1' getent ahostsv4 example.test | awk 'NR == 1 { print "dns", $1 }'
            { echo udp >&3 && timeout 5 head -c 4 <&3; } 3<>/dev/udp/198.51.100.7/7
            sudo busybox ping -c 1 -W 5 198.51.100.7 >/dev/null && echo ping
        )");
    }
    const std::string direct = "web false false false\ndns 198.51.100.8\nudp\nping",
                      throughTor = "web true true\ndns 198.51.100.7";

    std::optional<TestStudio> studio;
    QUuid id;
};

TEST_F(TorGuest, NothingPassesBesideTorWhileItIsCalledRouted) {
    if (!studio) return;
    VMStudioViewModel& model = *studio->studio;
    ASSERT_THAT(says(tor().startTorGateway()), HasSubstr("starting on 127.0.0.1"));
    says(model.startMachine(id));
    inGuest("sudo mkdir -p /etc/ssl/certs; sudo tee /etc/ssl/certs/ca-certificates.crt; mkdir Desktop; sync",
            Platform::Files::read(TorNetwork::file("certificate.pem")));
    ASSERT_EQ(waysOut(), direct);
    // A connection from before, which speaks again once it is told to.
    inGuest("cat >older; setsid -f bash older >older.log 2>&1; until [ -s older.log ]; do sleep 1; done", R"(
        exec 3<>/dev/tcp/198.51.100.7/7; echo before >&3; head -1 <&3
        until [ -e go ]; do sleep 1; done
        (echo after >&3; timeout 5 head -1 <&3) 2>/dev/null; echo end)");

    for (int time = 0; time < 2; ++time) ASSERT_EQ(says(tor().routeVMThroughTor(id)), "'Box' is routed through Tor.");
    EXPECT_EQ(waysOut(), throughTor);
    EXPECT_EQ(inGuest("touch go; until grep -q end older.log; do sleep 1; done; xargs <older.log"), "before end");
    EXPECT_EQ(inGuest("sudo iptables -t nat -S OUTPUT | grep -c VEXOVM; grep -c ^all_proxy /etc/environment"), "1\n1");
    EXPECT_EQ(inGuest(". /etc/profile.d/vexovm-tor.sh; curl -sm 30 http://a.test https://check.torproject.org | grep "
                      "-o true | xargs"),
              "true true");
    EXPECT_EQ(says(tor().verifyGuestTorIP(id)), "'Box' comes out of Tor at 127.0.0.99");

    // Tor knows its circuits by its login.
    const QByteArray cookie =
        Platform::Files::read(VMTorGatewayEngine::defaultStorageRootURL() + "/control_auth_cookie");
    const QString circuits =
        runCommand("bash",
                   {"-c", "exec 3<>/dev/tcp/127.0.0.1/9151; printf '%s\r\n' 'AUTHENTICATE " +
                              QString::fromLatin1(cookie.toHex()) + "' 'GETINFO circuit-status' QUIT >&3; cat <&3"})
            .output;
    EXPECT_THAT(qPrintable(circuits), HasSubstr(qPrintable("SOCKS_USERNAME=\"vm-" + id.toString(QUuid::Id128))));

    // The agent goes on talking to the host, and brings the scripts.
    ASSERT_THAT(says(model.guests().mountWindowsGuestToolsISO(id)), HasSubstr("Agent is active"));
    EXPECT_THAT(says(tor().dropTorScriptsToVM(id)), HasSubstr("Sent Enable/Disable"));
    ASSERT_TRUE(eventually([&] { return model.guests().guestDropBridge.pendingItems(id).isEmpty(); }));

    says(tor().stopTorGateway());
    EXPECT_EQ(tor().routing(id).state, Routing::cutOff);
    EXPECT_EQ(waysOut(), "");
    says(tor().startTorGateway());
    ASSERT_TRUE(becomes(Routing::routed));

    // A reset without a word of farewell.
    inGuest("sync; sudo setsid -f sh -c 'sleep 1; echo b >/proc/sysrq-trigger' >/dev/null 2>&1");
    ASSERT_TRUE(becomes(Routing::pending));
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());
    EXPECT_EQ(waysOut(), throughTor);

    ASSERT_THAT(says(model.hibernateMachine(id)), testing::Not(HasSubstr("failed")));
    says(tor().stopTorGateway());
    EXPECT_FALSE(tor().isRouted(id));
    says(model.startMachine(id));
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());

    inGuest("bash Desktop/Disable-VexoVM-Tor.sh");
    ASSERT_TRUE(becomes(Routing::failed));
    EXPECT_THAT(says(tor().verifyGuestTorIP(id)), HasSubstr("is NOT routed"));

    model.updateSettings([](VexoVMSettings& settings) { settings.torKillSwitchEnabled = false; });
    ASSERT_EQ(says(tor().routeVMThroughTor(id)), "'Box' is routed through Tor.");
    EXPECT_EQ(waysOut(), throughTor + "\nudp\nping");
    EXPECT_EQ(says(tor().disableTorRoutingOnVM(id)), "'Box' reaches the internet directly again.");
    EXPECT_EQ(tor().routing(id).state, Routing::direct);
    EXPECT_EQ(waysOut(), direct);
    inGuest("sync");

    // At boot, here of a burner run.
    says(model.forceStop(id));
    says(tor().stopTorGateway());
    model.updateMachine(id, [](VMMachineSpec& machine) { machine.autoRouteThroughTorOnBoot = true; });
    ASSERT_THAT(says(model.startMachine(id, {.burner = true})), testing::Not(HasSubstr("failed")));
    EXPECT_EQ(tor().routing(id).state, Routing::pending);
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());

    inGuest("sudo rm /etc/sudoers.d/vexo");
    EXPECT_THAT(says(tor().routeVMThroughTor(id)), HasSubstr("is NOT routed through Tor."));
    EXPECT_EQ(tor().routing(id).state, Routing::failed);
    says(model.forceStop(id));
    EXPECT_EQ(tor().routing(id).state, Routing::direct);
    await(QCoro::sleepFor(3s)); // the machine's tasks end at their next wait; until then they count as leaks
}

} // namespace
