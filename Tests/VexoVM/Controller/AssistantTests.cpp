#include "Tests/VexoKit/AI/CannedServer.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Assistant/VMStudioAssistant.h"

TEST(Assistant, TheLocalGatewayIsCalledConnectedOnlyOnceItAnswers) {
    TestStudio studio;
    const VexoAIConfig before = studio->settings->aiConfig;
    EXPECT_FALSE(studio.request(studio->assistant().connectLocalGateway(1)));
    EXPECT_EQ(studio->settings->aiConfig, before);

    CannedServer gateway;
    EXPECT_TRUE(studio.request(studio->assistant().connectLocalGateway(gateway.server.port())));
    EXPECT_EQ(studio->settings->aiConfig.endpointURL, gateway.url("/v1/chat/completions"));
}
