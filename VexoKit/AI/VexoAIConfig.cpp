/*
 * Supplies the name, endpoint and model that each provider starts with, and builds configurations
 * from them. forProvider() fills in whatever the caller leaves out. In each switch the gateway's
 * case leaves for the code below, which also covers values outside the enum.
 */
#include "VexoKit/AI/VexoAIConfig.h"
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Texts/VexoText.h"
#include <QUrl>

using namespace Qt::StringLiterals;

QString displayName(VexoAIProvider provider) {
    switch (provider) {
    case VexoAIProvider::ollamaLocal:
        return vexoText(u"Local Ollama (100% Offline)"_s, u"Yerel Ollama (%100 Çevrimdışı)"_s);
    case VexoAIProvider::openAI:
        return vexoText(u"OpenAI-Compatible (BYO Key)"_s, u"OpenAI Uyumlu (Kendi Anahtarın)"_s);
    case VexoAIProvider::pellandOnCredits: break;
    }
    const QString portal = GatewayAddress::portalHost();
    return vexoText("PellandOn Credits ({0})", "PellandOn Kredisi ({0})", {portal});
}

QString defaultEndpoint(VexoAIProvider provider) {
    switch (provider) {
    case VexoAIProvider::ollamaLocal: return u"http://127.0.0.1:11434/api/chat"_s;
    case VexoAIProvider::openAI: return u"https://api.openai.com/v1/chat/completions"_s;
    case VexoAIProvider::pellandOnCredits: break;
    }
    return GatewayAddress::resolvedGatewayURL() + u"/v1/ai/chat/completions"_s;
}

QString defaultModel(VexoAIProvider provider) {
    switch (provider) {
    case VexoAIProvider::ollamaLocal: return u"llama3.2"_s;
    case VexoAIProvider::openAI: return u"gpt-6-luna"_s;
    case VexoAIProvider::pellandOnCredits: break;
    }
    // The same name as the apiModelId of the router's row in the unified list, so a fresh gateway
    // configuration shows that row as selected.
    return u"pellandon-auto"_s;
}

// A default replaces an absent value, not an empty one: std::nullopt gives the provider's
// endpoint, while an empty string is kept as it is.
VexoAIConfig VexoAIConfig::forProvider(VexoAIProvider provider, std::optional<QString> endpointURL,
                                       std::optional<QString> model) {
    return {provider, endpointURL ? *endpointURL : defaultEndpoint(provider), model ? *model : defaultModel(provider)};
}
