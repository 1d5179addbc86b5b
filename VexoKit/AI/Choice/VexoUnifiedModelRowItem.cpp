/*
 * Answers what a list of models asks of a row: whether it passes the filter and search, whether it
 * is the one in use, and which configuration reaches it. configuration() and isSelectedIn() belong
 * together, since the model name that the first writes must be one that the second recognises.
 */
#include "VexoKit/AI/Choice/VexoUnifiedModelRowItem.h"
#include "Platform/Foundation/Folded.h"

// Categories overlap: a managed row that isn't local is listed under cloud too, and an installed
// one under local.
static bool belongsTo(const VexoUnifiedModelRowItem& row, VexoAIModelFilterCategory category) {
    using enum VexoAIModelFilterCategory;
    switch (category) {
    case pellandOn: return row.isPellandOnManaged;
    case cloud: return !row.isLocal;
    case local: return row.isLocal;
    case installed: return row.isInstalledLocally;
    case reasoning: return row.supportsReasoning;
    case vision: return row.supportsVision;
    case all: break;
    }
    return true;
}

bool VexoUnifiedModelRowItem::matches(VexoAIModelFilterCategory category, const QString& query) const {
    if (!belongsTo(*this, category)) return false;
    // The query is one phrase, not separate words: "Doc Fast" finds "PellandOn Doc Fast", "Fast
    // Doc" doesn't. A blank query matches the whole category.
    const QString words = Platform::folded(query.trimmed());
    const auto has = [&](const QString& text) { return Platform::folded(text).contains(words); };
    return words.isEmpty() || has(displayName) || has(apiModelId) || has(vendor) || has(providerId) ||
           has(summaryText) || std::ranges::any_of(tags, has);
}

bool VexoUnifiedModelRowItem::isNamed(const QString& name) const {
    return id.compare(name, Qt::CaseInsensitive) == 0 || apiModelId.compare(name, Qt::CaseInsensitive) == 0;
}

// Compares the model name alone, not provider or endpoint. The tag counts because configuration()
// stores it for Ollama rows.
bool VexoUnifiedModelRowItem::isSelectedIn(const VexoAIConfig& config) const {
    const QString model = config.model.trimmed();
    return isNamed(model) || (ollamaTag && ollamaTag->compare(model, Qt::CaseInsensitive) == 0);
}

VexoAIConfig VexoUnifiedModelRowItem::configuration(VexoAIProvider current,
                                                    const VexoAIModelCatalogDocument& document) const {
    using enum VexoAIProvider;
    const QString server = providerId.toLower();
    const auto provider = document.provider(server);
    if (isPellandOnManaged) return VexoAIConfig::forProvider(pellandOnCredits, {}, apiModelId);
    if (isLocal && server == u"ollama")
        return VexoAIConfig::forProvider(ollamaLocal, {}, ollamaTag.value_or(apiModelId));
    // Local rows are settled before `current` is looked at, so somebody on credits who picks one
    // is still sent to the local server.
    if (isLocal)
        return {openAI, provider ? provider->chatEndpoint() : "http://127.0.0.1:1234/v1/chat/completions", apiModelId};
    // Users of the gateway stay on it; others go straight to the provider where the client can.
    if (current != pellandOnCredits) {
        if (provider && provider->apiFormat == u"openai-compatible")
            return {openAI, provider->chatEndpoint(), apiModelId};
        if (server == u"openai") return VexoAIConfig::forProvider(openAI, {}, apiModelId);
    }
    // Also the only way to a maker whose dialect the client doesn't speak.
    return VexoAIConfig::forProvider(pellandOnCredits, {}, id);
}
