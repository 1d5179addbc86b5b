#include "Platform/Foundation/Files.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/Support/TorNetwork.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Tor/TorControlPort.h"
#include "VexoVMCore/Tor/TorPrograms.h"
#include <csignal>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using Routing = TorRouting::State;

TEST(Tor, WhatCannotBeRoutedIsSaid) {
    TestStudio studio({"Box", "Island"}, [](auto& state) { state.machines[1].networkMode = VMNetworkMode::isolated; });
    VMStudioTor& tor = studio->tor();
    EXPECT_FALSE(studio.request(tor.routeVMThroughTor(studio.id(1))));
    EXPECT_THAT(qPrintable(studio.error()), HasSubstr("can't reach the Tor gateway"));
    EXPECT_FALSE(studio.request(tor.verifyTorGatewayExitIP()));
    EXPECT_EQ(studio.error(), "Start VexoVM Tor Gateway first.");

    EXPECT_TRUE(studio.request(tor.copyTorEnableCommand(studio.id())));
    EXPECT_TRUE(studio.desktop.clipboard.contains(R"(GW="192.168.64.1"; SP="9150"; HP="8118"; DP="5354"; KS="1")"));
    EXPECT_EQ(tor.routing(studio.id()).state, Routing::direct);

    if (TorPrograms::locateTorBinary()) return; // the rest is for a host without it
    studio.desktop.buttons = {"Copy `sudo apt install tor tor-geoipdb`"};
    EXPECT_FALSE(studio.request(tor.routeVMThroughTor(studio.id())));
    EXPECT_EQ(studio.desktop.clipboard, "sudo apt install tor tor-geoipdb");
    EXPECT_EQ(studio.error(), "");

    const QByteArray path = qgetenv("PATH"); // a distribution without apt has no such command
    qputenv("PATH", "/nowhere");
    EXPECT_FALSE(studio.request(tor.routeVMThroughTor(studio.id())));
    qputenv("PATH", path);
    EXPECT_EQ(studio.desktop.alerts.last().information,
              "There is no apt on this computer. Install what Debian calls:\n\ntor tor-geoipdb (Debian)");
    EXPECT_EQ(studio.desktop.clipboardChanges, 2);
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
    VMStudioViewModel& model() { return *studio->studio; }
    VMStudioTor& tor() { return model().tor(); }
    std::string says(Operation operation) {
        try {
            return await(model().requested(std::move(operation)), 600s).text.toStdString();
        } catch (const std::exception& error) {
            return std::string("failed: ") + error.what();
        }
    }
    std::string inGuest(const QString& line, const QByteArray& input = {}) {
        const auto result = await(model().guests().runInGuest(id, {line, input}), 600s);
        return result.standardOutput.trimmed().toStdString();
    }
    bool becomes(Routing state) {
        return eventually([&] { return tor().routing(id).state == state; }, 400);
    }
    bool warns(const QString& words) {
        return eventually([&] { return studio->error().contains(words); }, 400);
    }
    // Each way out that works, and who the far end took it for. Those that don't take their time side by side.
    std::string waysOut() {
        return inGuest("bash | sort", R"(
            export RES_OPTIONS='timeout:5 attempts:1'
            curl --noproxy '*' -sm 30 https://check.torproject.org http://198.51.100.7 'http://[2001:db8::7]' |
                grep -o 'true\|false' | xargs -r echo web &
            getent ahostsv4 example.test | awk 'NR == 1 { print "dns", $1 }' &
            { echo udp >&3 && timeout 5 head -c 4 <&3; } 3<>/dev/udp/198.51.100.7/7 &
            timeout 10 bash -c '{ echo names by TLS >&3 && head -1 <&3; } 3<>/dev/tcp/192.168.64.1/853' &
            sudo busybox ping -c 1 -W 5 198.51.100.7 >/dev/null && echo ping
            wait
        )");
    }
    const std::string direct = "dns 198.51.100.8\nnames by TLS\nping\nudp\nweb false false false",
                      throughTor = "dns 198.51.100.7\nweb true true";

    void isRoutedWhenAsked();
    void keepsItsAgentAndItsOwnCircuits();
    void isCutOffWithoutTor();
    void staysRoutedThroughHibernationAndReset();
    void forgetsTorWhenItShutsDown();
    void losesItsRules();
    void refuses();

    std::optional<TestStudio> studio;
    QUuid id;
};

void TorGuest::isRoutedWhenAsked() {
    ASSERT_THAT(says(tor().startTorGateway()), HasSubstr("starting on 127.0.0.1"));
    ASSERT_THAT(says(model().startMachine(id)), Not(HasSubstr("failed")));
    ASSERT_TRUE(await(model().guests().answersWithin(id, 300s), 600s));
    inGuest("sudo mkdir -p /etc/ssl/certs; sudo tee /etc/ssl/certs/ca-certificates.crt; mkdir Desktop",
            Platform::Files::read(TorNetwork::file("certificate.pem")));
    ASSERT_EQ(waysOut(), direct);
    // A connection from before, which speaks again once it is told to.
    inGuest("cat >older; setsid -f bash older >older.log 2>&1; until [ -s older.log ]; do sleep 0.2; done", R"(
        exec 3<>/dev/tcp/198.51.100.7/7; echo before >&3; head -1 <&3
        until [ -e go ]; do sleep 1; done
        (echo after >&3; timeout 5 head -1 <&3) 2>/dev/null; echo end)");

    // What earlier versions left in the guests that they routed.
    inGuest("sudo bash", R"(
        printf '# VexoVM-Tor-Proxy\nall_proxy="socks5h://vm-0:vexovm@192.168.64.1:9150"\n# End-VexoVM-Tor-Proxy\n' >>/etc/environment
        touch /etc/profile.d/vexovm-tor.sh /etc/apt/apt.conf.d/99vexovm-tor
        echo 'redsocks { port = 9150; type = socks5; login = "vm-0"; password = "vexovm"; }' >/etc/redsocks.conf)");

    ASSERT_TRUE(eventually([&] { return tor().torGatewayStatus->isBootstrapped; }, 400));
    ASSERT_EQ(says(tor().routeVMThroughTor(id)), "'Box' is routed through Tor.");
    EXPECT_EQ(inGuest("touch go; until grep -q end older.log; do sleep 0.2; done; xargs <older.log;"
                      "sudo iptables -I OUTPUT -j ACCEPT"), // as a firewall of the guest's own would
              "before end");
    EXPECT_EQ(waysOut(), throughTor);
}

void TorGuest::keepsItsAgentAndItsOwnCircuits() {
    const QByteArray cookie =
        Platform::Files::read(VMTorGatewayEngine::defaultStorageRootURL() + "/control_auth_cookie");
    const QString circuits =
        runCommand("bash",
                   {"-c", "exec 3<>/dev/tcp/127.0.0.1/9151; printf '%s\r\n' 'AUTHENTICATE " +
                              QString::fromLatin1(cookie.toHex()) + "' 'GETINFO circuit-status' QUIT >&3; cat <&3"})
            .output;
    EXPECT_THAT(qPrintable(circuits), testing::ContainsRegex("SOCKS_USERNAME=\"vm-[0-9a-f]{32}\""));

    ASSERT_THAT(says(model().guests().mountWindowsGuestToolsISO(id)), HasSubstr("Agent is active"));
    EXPECT_THAT(says(tor().dropTorScriptsToVM(id)), HasSubstr("Sent Enable/Disable"));
    ASSERT_TRUE(eventually([&] { return model().guests().guestDropBridge.pendingItems(id).isEmpty(); }));
}

void TorGuest::isCutOffWithoutTor() {
    ASSERT_TRUE(becomes(Routing::routed));
    EXPECT_EQ(says(tor().verifyGuestTorIP(id)), "'Box' comes out of Tor at 127.0.0.99");
    await(tor().stopTorGateway()); // with no news of its own, as when Tor dies
    EXPECT_FALSE(tor().isRouted(id));
    EXPECT_TRUE(eventually([&] { return !studio->status().startsWith("'Box' comes out of Tor"); }));
    ASSERT_TRUE(becomes(Routing::cutOff));

    inGuest("sudo pkill -STOP -f 'rules-stan[d]'"); // a watch that hangs vouches for nothing
    EXPECT_EQ(waysOut(), "");
    ASSERT_TRUE(becomes(Routing::pending));
    EXPECT_EQ(says(tor().followLink("route", "Nobody", Asker::person)), "failed: ") << "but the gateway starts";
    inGuest("sudo pkill -CONT -f 'rules-stan[d]'");
    ASSERT_TRUE(becomes(Routing::routed));

    const QString cookie = VMTorGatewayEngine::defaultStorageRootURL() + "/control_auth_cookie";
    ::kill(askTorControlPort(9151, cookie, "GETINFO process/pid").section(u'=', 1).toInt(), SIGKILL);
    ASSERT_TRUE(warns("is being started again"));
    ASSERT_TRUE(becomes(Routing::routed));

    // One that can't start is tried again, for as long as a guest is cut off.
    const QString program = "/usr/local/bin/tor", away = program + "-away";
    ASSERT_TRUE(QFile::rename(program, away) && QFile::link("/bin/false", program));
    ::kill(askTorControlPort(9151, cookie, "GETINFO process/pid").section(u'=', 1).toInt(), SIGKILL);
    ASSERT_TRUE(eventually([&] { return tor().torGatewayStatus->lastError.value_or("").contains("code 1"); }));
    ASSERT_TRUE(QFile::remove(program) && QFile::rename(away, program));
    ASSERT_TRUE(eventually([&] { return await(model().poll()), QThread::msleep(200), tor().isRouted(id); }, 400));
}

void TorGuest::staysRoutedThroughHibernationAndReset() {
    says(tor().stopTorGateway());
    await(model().shutdownAllForTermination(true), 600s);
    EXPECT_THAT(qPrintable(studio->error()), Not(HasSubstr("NOT routed"))) << "It sleeps behind its rules.";
    studio->studio.reset();
    studio->studio = std::make_unique<VMStudioViewModel>(studio->store, studio->desktop);
    ASSERT_THAT(says(model().startMachine(id)), Not(HasSubstr("failed")));
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());
    EXPECT_EQ(inGuest("sudo iptables -t nat -S OUTPUT | grep -c VEXOVM"), "1");

    std::optional<bool> wasRoutedAtReset;
    const auto listening =
        model().events.guestWasReset.subscribe([&](const QUuid&) { wasRoutedAtReset = tor().isRouted(id); });
    inGuest("sync; sudo setsid -f sh -c 'sleep 1; echo b >/proc/sysrq-trigger' >/dev/null 2>&1");
    ASSERT_TRUE(warns("goes out directly"));
    EXPECT_EQ(wasRoutedAtReset, false);
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());
    EXPECT_EQ(waysOut(), throughTor);
}

void TorGuest::forgetsTorWhenItShutsDown() {
    says(model().gracefulShutdown(id));
    ASSERT_TRUE(eventually([&] { return model().status(id).state == VMRunState::stopped; }, 400));
    ASSERT_THAT(says(model().startMachine(id)), Not(HasSubstr("failed")));
    ASSERT_TRUE(await(model().guests().answersWithin(id, 300s), 600s));
    EXPECT_EQ(tor().routing(id).state, Routing::direct);
    EXPECT_EQ(waysOut(), direct);
    // The disk, and so a clone's too, knows nothing of it.
    EXPECT_EQ(inGuest("sudo find /etc -name '*vexovm-tor*'; sudo grep -rilE 'vexovm-tor|\"vm-' /etc"), "");
    ASSERT_EQ(says(tor().routeVMThroughTor(id)), "'Box' is routed through Tor.");
}

void TorGuest::losesItsRules() {
    model().news.closeIf([](const VMNews&) { return true; });
    model().updateSettings([](VexoVMSettings& settings) { settings.torKillSwitchEnabled = false; });
    inGuest("sudo iptables -t mangle -F VEXOVM_TOR_KS"); // its hook stays
    ASSERT_TRUE(warns("goes out directly"));
    ASSERT_TRUE(becomes(Routing::routed)) << qPrintable(studio->error());
    EXPECT_THAT(qPrintable(tor().routing(id).problem), HasSubstr("UDP and ping go out directly"));
    EXPECT_EQ(waysOut(), "dns 198.51.100.7\nping\nudp\nweb true true");

    inGuest("bash Desktop/Disable-VexoVM-Tor.sh");
    ASSERT_TRUE(warns("switched off inside the guest"));
    EXPECT_EQ(waysOut(), direct);
    says(tor().routeVMThroughTor(id));
    EXPECT_TRUE(tor().isRouted(id));
    EXPECT_TRUE(eventually([&] { return !studio->error().contains("NOT routed"); })) << qPrintable(studio->error());
    EXPECT_EQ(says(tor().disableTorRoutingOnVM(id)), "'Box' reaches the internet directly again.");
    EXPECT_THAT(says(tor().verifyGuestTorIP(id)), HasSubstr("is NOT routed"));
    EXPECT_EQ(tor().routing(id).state, Routing::direct);
}

void TorGuest::refuses() {
    inGuest("sudo mv /usr/sbin/redsocks /root");
    EXPECT_THAT(says(tor().routeVMThroughTor(id)), HasSubstr("redsocks, iptables or curl is missing"));
    EXPECT_EQ(inGuest("grep -rls vexovm /etc/profile.d /etc/environment"), "")
        << "proxies that lead nowhere once the studio has quit";

    inGuest("sudo rm /etc/sudoers.d/vexo");
    EXPECT_THAT(says(tor().routeVMThroughTor(id)), HasSubstr("is NOT routed through Tor."));
    EXPECT_EQ(tor().routing(id).state, Routing::failed);

    tor().bootPatience = 1s;
    model().updateMachine(id, [](VMMachineSpec& machine) {
        machine.autoRouteThroughTorOnBoot = true;
        machine.sshUsername = "stranger";
    });
    model().events.guestWasReset.post(id);
    EXPECT_EQ(tor().routing(id).state, Routing::pending);
    EXPECT_TRUE(warns("is NOT routed through Tor. It admits no SSH login as 'stranger'"));
}

// One network and one guest show it all: each takes long to come up.
TEST_F(TorGuest, NothingPassesBesideTorWhileItIsCalledRouted) {
    if (!studio) return;
    ASSERT_NO_FATAL_FAILURE(isRoutedWhenAsked());
    ASSERT_NO_FATAL_FAILURE(keepsItsAgentAndItsOwnCircuits());
    ASSERT_NO_FATAL_FAILURE(isCutOffWithoutTor());
    ASSERT_NO_FATAL_FAILURE(staysRoutedThroughHibernationAndReset());
    ASSERT_NO_FATAL_FAILURE(forgetsTorWhenItShutsDown());
    ASSERT_NO_FATAL_FAILURE(losesItsRules());
    ASSERT_NO_FATAL_FAILURE(refuses());
    says(model().forceStop(id));
    EXPECT_EQ(tor().routing(id).state, Routing::direct);
}

} // namespace
