/*
 * Checks the local web gateway from outside, by fetching its pages with curl and by looking at the
 * addresses that the studio opens. The first tests need no guest: they report a run state and an
 * address to the studio as if a machine had sent them. The last one boots two real guests and
 * follows a request by name and port to a server inside each. In all of them the address is made
 * from the machine's current name, and what it leads to depends on the state, the guest's address
 * and the forwarded ports.
 */
#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"

namespace {

// By IPv4: another program may have the same port of ::1.
QString fetch(const QString& address) {
    // The --noproxy option keeps a proxy from the environment out of these local requests, and -m
    // ends one that hangs after 60 seconds.
    return runCommand("curl", {"-4", "-s", "--noproxy", "*", "-m", "60", address}).output;
}

TEST(StudioGateway, FollowsTheSettingAndOpensOnlyAPortOfItsOwn) {
    // Holds the port before the studio exists, so the gateway finds it taken. The optional lets
    // the test give it up later, and the number is copied first because it is still needed then.
    std::optional<Sockets::Listener> stranger(std::in_place);
    const quint16 port = stranger->port;
    TestStudio studio({}, [&](auto& state) { state.settings.localDomainGatewayPort = port; });
    VMStudioGateway& gateway = studio->gateway();
    EXPECT_FALSE(*gateway.isLocalGatewayListening);
    EXPECT_FALSE(studio.request(gateway.openIndex()));
    // Opening the page anyway would show whatever the other program serves on that port.
    EXPECT_TRUE(studio.desktop.opened.isEmpty());

    stranger.reset();
    // The gateway tries the port again at the next poll, without a change of the settings.
    await(studio->poll());
    EXPECT_TRUE(*gateway.isLocalGatewayListening);
    EXPECT_TRUE(studio.request(gateway.openIndex()));
    EXPECT_FALSE(gateway.problem());
    EXPECT_TRUE(fetch(studio.desktop.opened.value(0).toString()).contains("No running VMs"));

    studio->updateSettings([](auto& settings) { settings.enableLocalDomainGateway = false; });
    EXPECT_FALSE(*gateway.isLocalGatewayListening);
    EXPECT_FALSE(Sockets::connectTo(port));
    // Asking for the page while the gateway is off turns the setting on again, so the request
    // succeeds.
    EXPECT_TRUE(studio.request(gateway.openIndex()));
    EXPECT_TRUE(studio->settings->enableLocalDomainGateway && *gateway.isLocalGatewayListening);
}

TEST(StudioGateway, OpensOnlyAMachineThatHasAnAddress) {
    TestStudio studio({"Web Box"});
    VMStudioGateway& gateway = studio->gateway();
    studio.request(gateway.openLocalGatewayOrGuide(studio.id()));
    EXPECT_EQ(studio.desktop.alerts.value(0).message, "Start 'Web Box' to Open Local Domain");
    studio.report(VMRunState::running);
    studio.request(gateway.openLocalGatewayOrGuide(studio.id()));
    EXPECT_TRUE(studio.status().startsWith("Waiting for 'Web Box'"));
    studio->runtimeController.onGuestAddress(studio.id(), "127.0.0.1");
    studio.request(gateway.openLocalGatewayOrGuide(studio.id(), 3000));
    // The port comes first as a label of its own, then the name in lower case with a hyphen for
    // the space: "Web Box" and 3000 give 3000.web-box.
    EXPECT_EQ(studio.desktop.opened,
              QList{QUrl("http://3000.web-box.vexovm.localhost:" + QString::number(gateway.port()))});
}

TEST(StudioGateway, TellsLongNamesApart) {
    // Each full name has 37 characters and differs from the other only in the last. Cutting them
    // short for the address would lead both to the same machine.
    const QString name = "Ubuntu 24.04 LTS Server ARM64 Clone ";
    TestStudio studio({name + "2", name + "3"});
    for (const int i : {0, 1}) {
        studio.report(VMRunState::running, i);
        studio->runtimeController.onGuestAddress(studio.id(i), "127.0.0.1");
    }
    for (const int i : {0, 1}) {
        const QString page = fetch(studio->gateway().address(studio.machine(i), 1));
        EXPECT_TRUE(page.contains(studio.machine(i).name)) << qPrintable(page);
    }
}

TEST(StudioGateway, LeadsToRealGuestsByNameAndPort) {
    TestStudio studio({"arm", "intel"}, [](auto& state) {
        SshGuest::arm64().installLight(state.machines[0]);
        SshGuest::amd64().installLight(state.machines[1]);
        for (auto& machine : state.machines) {
            machine.headlessByDefault = true;
            machine.autoReclaimSSDOnShutdown = false;
        }
    });
    const auto page = [&](int i, std::optional<quint16> port) {
        return fetch(studio->gateway().address(studio.machine(i), port) + "/name");
    };
    for (const int i : {0, 1})
        ASSERT_TRUE(studio.request(studio->startMachine(studio.id(i)))) << qPrintable(studio.error());
    for (const int i : {0, 1}) {
        const QString name = studio.machine(i).name;
        const auto address = [&] { return studio->status(studio.id(i)).guestIPAddress; };
        ASSERT_TRUE(eventually(address, 240) && SshGuest::arm64().answers(studio.id(i)));
        // No port is given and none is forwarded yet, so the bare name leads to port 80, where the
        // guest has no server. The message has to say which machine and address were tried.
        EXPECT_EQ(page(i, {}), "VexoVM Gateway: Could not reach " + name + " at " + *address() + ":80");
        // The file holds the guest's name, so a page shows which machine answered. With setsid -f
        // the server outlives the session that started it; 8000 is the default port of
        // http.server.
        SshGuest::arm64().run(studio.id(i),
                              "cd /tmp; echo " + name + " >name; setsid -f python3 -m http.server >log 2>&1");
        // The comma expression sleeps 300 ms after a wrong page and then counts as false, which
        // spaces out the tries.
        EXPECT_TRUE(eventually([&] { return page(i, 8000) == name || (QThread::msleep(300), false); }, 240));

        // A forward is live at once, and makes its port the one that the bare name leads to.
        const quint16 hostPort = Sockets::Listener().port;
        studio->addPortForward({.hostPort = hostPort, .guestPort = 8000}, studio.id(i));
        // Read straight after the forward is added, with no waiting, because it has to be
        // listening when the call returns.
        EXPECT_TRUE(
            studio->portForwardMetrics.value(studio.id(i)).value(studio.machine(i).portForwards.last().id).isListening);
        EXPECT_EQ(fetch("http://127.0.0.1:" + QString::number(hostPort) + "/name"), name);
        studio.request(studio->renameMachine(studio.id(i), "New " + name));
        // The address is built from the new name, while the file in the guest still holds the old
        // one. Getting the old text back shows that the new address leads to the same machine.
        EXPECT_EQ(page(i, {}), name);

        studio.request(studio->forceStop(studio.id(i)));
        EXPECT_TRUE(eventually([&] { return page(i, {}).contains("VexoVM Local Web Gateway"); }));
    }
    eventually([] { return false; }, 2); // a task that still sleeps when the program ends counts as a leak
}

} // namespace
