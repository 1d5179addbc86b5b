#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Support/Command.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"

namespace {

QString fetch(const QString& address) {
    return runCommand("curl", {"-s", "--noproxy", "*", "-m", "60", address}).output;
}

TEST(StudioGateway, FollowsTheSettingAndOpensOnlyAPortOfItsOwn) {
    std::optional<Sockets::Listener> stranger(std::in_place);
    const quint16 port = stranger->port;
    TestStudio studio({}, [&](auto& state) { state.settings.localDomainGatewayPort = port; });
    VMStudioGateway& gateway = studio->gateway();
    EXPECT_FALSE(*gateway.isLocalGatewayListening);
    EXPECT_FALSE(studio.request(gateway.openIndex()));
    EXPECT_TRUE(studio.desktop.opened.isEmpty());

    stranger.reset();
    EXPECT_TRUE(studio.request(gateway.openIndex()));
    EXPECT_FALSE(*gateway.problem);
    EXPECT_TRUE(fetch(studio.desktop.opened.value(0).toString()).contains("No running VMs"));

    studio->updateSettings([](auto& settings) { settings.enableLocalDomainGateway = false; });
    EXPECT_FALSE(*gateway.isLocalGatewayListening);
    EXPECT_FALSE(Sockets::connectTo(port));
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
    EXPECT_EQ(studio.desktop.opened,
              QList{QUrl("http://3000.web-box.vexovm.localhost:" + QString::number(gateway.port()))});
}

} // namespace
