#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/Preferences.h"
#include "VexoKit/AI/VexoAIConfig.h"
#include "VexoKit/Account/GatewayAddress.h"
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

namespace {

TEST(AIConfig, FillsInWhatIsNotGiven) {
    const auto openAI = VexoAIConfig::forProvider(VexoAIProvider::openAI, u""_s);
    EXPECT_EQ(openAI, (VexoAIConfig{VexoAIProvider::openAI, u""_s, u"gpt-6-luna"_s}));
    EXPECT_EQ(Json::read<VexoAIConfig>(Json::write(openAI)), openAI);
    EXPECT_THROW(Json::read<VexoAIConfig>(R"({"provider":"OpenAI","endpointURL":"","model":""})"), Json::Error);
    EXPECT_THROW(Json::read<VexoAIConfig>(R"({"provider":"openAI","endpointURL":""})"), Json::Error);
}

TEST(AIConfig, TheGatewaysAddressCanBeReplaced) {
    const auto endpoint = [] { return defaultEndpoint(VexoAIProvider::pellandOnCredits); };
    EXPECT_EQ(endpoint(), GatewayAddress::defaultGatewayURL() + u"/v1/ai/chat/completions"_s);
    Platform::Preferences::set(GatewayAddress::gatewayURLDefaultsKey(), u"https://chosen.example"_s);
    EXPECT_EQ(endpoint(), u"https://chosen.example/v1/ai/chat/completions"_s);
    qputenv("PELLANDON_API_URL", " https://test.example// ");
    EXPECT_EQ(endpoint(), u"https://test.example/v1/ai/chat/completions"_s);
    EXPECT_EQ(GatewayAddress::resolvedGatewayURL(u" https://given.example/ "_s), u"https://given.example"_s);
    EXPECT_EQ(GatewayAddress::resolvedGatewayURL(u"  "_s), u"https://test.example"_s);
    qunsetenv("PELLANDON_API_URL");
    Platform::Preferences::flush();
}

} // namespace
