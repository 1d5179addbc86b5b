/*
 * Looks up providers and models in a loaded catalogue. The lookups walk the lists in their own
 * order and return copies, so the caller's result doesn't depend on the document afterwards. Names
 * are compared without regard to case.
 */
#include "VexoKit/AI/Catalog/VexoAIModelCatalogDocument.h"
#include "VexoKit/Identity/ServiceAddress.h"

static bool sameName(const QString& a, const QString& b) { return a.compare(b, Qt::CaseInsensitive) == 0; }

QString VexoAIProviderSpec::chatEndpoint() const {
    // The path is appended as it stands, so it has to bring its own leading slash.
    return ServiceAddress::withoutOuterSlashes(defaultBaseUrl) + chatPath;
}

std::optional<VexoAIProviderSpec> VexoAIModelCatalogDocument::provider(const QString& id) const {
    for (const auto& provider : providers)
        if (sameName(provider.id, id)) return provider;
    return {};
}

std::optional<VexoAIModelSpec> VexoAIModelCatalogDocument::model(const QString& idOrAlias) const {
    const QString key = idOrAlias.trimmed();
    // Without this an empty key would match a model whose apiModelId is empty.
    if (key.isEmpty()) return {};
    // One pass tests id, apiModelId and aliases together, so an earlier model's alias wins over a
    // later model's id.
    for (const auto& model : models)
        if (sameName(model.id, key) || sameName(model.apiModelId, key) ||
            model.aliases.contains(key, Qt::CaseInsensitive))
            return model;
    return {};
}

QList<VexoAIModelSpec> VexoAIModelCatalogDocument::modelsMatching(const VexoAIModelFilter& filter) const {
    QList<VexoAIModelSpec> found;
    std::ranges::copy_if(models, std::back_inserter(found), [&](const VexoAIModelSpec& model) {
        // An empty filter lets every model through, in the list's order and not by sortOrder.
        // Unlike the two names before it, recommendedFor must match in case as well.
        return (filter.providerId.isEmpty() || sameName(model.providerId, filter.providerId)) &&
               (filter.deployment.isEmpty() || sameName(model.deployment, filter.deployment)) &&
               (filter.recommendedFor.isEmpty() || model.recommendedFor.contains(filter.recommendedFor)) &&
               (!filter.requiringToolCalling || model.capabilities.toolCalling) &&
               (!filter.requiringVision || model.capabilities.vision);
    });
    return found;
}
