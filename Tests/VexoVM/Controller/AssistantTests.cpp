/*
 * Connects the assistant to a gateway on a local port and checks that the stored AI settings
 * change only after a proper answer from its model list. Failed attempts come first, so each can
 * be compared with the settings from the start.
 */
#include "Tests/VexoKit/AI/CannedServer.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Assistant/VMStudioAssistant.h"

TEST(Assistant, TheLocalGatewayIsCalledConnectedOnlyOnceItAnswers) {
    TestStudio studio;
    const VexoAIConfig before = studio->settings->aiConfig;
    EXPECT_FALSE(studio.request(studio->assistant().connectLocalGateway(1)));
    EXPECT_EQ(studio->settings->aiConfig, before);

    CannedServer gateway; // another program, to begin with
    // Status and body both count: the last of these has the right body, but fails by its 500.
    for (const auto& [status, body] : {std::pair{404, "{}"}, {200, "<html>"}, {500, R"({"data":[]})"}}) {
        gateway.says("/v1/models", body, status);
        EXPECT_FALSE(studio.request(studio->assistant().connectLocalGateway(gateway.server.port())));
        EXPECT_EQ(studio->settings->aiConfig, before);
    }
    gateway.says("/v1/models", R"({"data":[]})");
    EXPECT_TRUE(studio.request(studio->assistant().connectLocalGateway(gateway.server.port())));
    EXPECT_EQ(studio->settings->aiConfig.endpointURL, gateway.url("/v1/chat/completions"));
}
