#pragma once
#include <QString>
#include <optional>

// Where the assistant's answers come from.
enum class VexoAIProvider { ollamaLocal, openAI, pellandOnCredits };

QString displayName(VexoAIProvider);
QString defaultEndpoint(VexoAIProvider); // follows the gateway address in force
QString defaultModel(VexoAIProvider);

struct VexoAIConfig {
    VexoAIProvider provider = VexoAIProvider::ollamaLocal;
    QString endpointURL; // the complete address that requests are posted to
    QString model;
    bool operator==(const VexoAIConfig&) const = default;

    // What isn't given is the provider's own default, as it is now.
    static VexoAIConfig forProvider(VexoAIProvider provider, std::optional<QString> endpointURL = {},
                                    std::optional<QString> model = {});

    static void fields(auto& f) {
        f.required("provider", &VexoAIConfig::provider);
        f.required("endpointURL", &VexoAIConfig::endpointURL);
        f.required("model", &VexoAIConfig::model);
    }
};
