/*
 * Describes the model catalogue as it is read from JSON: its providers, its models and the facts
 * about the edition itself. The static fields functions tie JSON keys to members, and the lookups
 * search the lists that were read. A model points to its provider by providerId alone, so nothing
 * here guarantees that the provider exists.
 */
#pragma once
#include "VexoKit/AI/Catalog/VexoAIModelSpec.h"

// Who serves models, and where.
struct VexoAIProviderSpec {
    QString id, name, shortName, deployment, apiFormat, defaultBaseUrl, chatPath, modelsPath, authType, authHeader;
    bool requiresApiKey = false;
    QString apiKeyPrefix, website, apiKeyUrl, docsUrl, status, accentColor;
    qint64 sortOrder = 0;
    VexoAILocalizedText description;
    bool operator==(const VexoAIProviderSpec&) const = default;

    // Case doesn't matter: "Local" counts as well. Any other word, an empty one included, means
    // not local.
    bool isLocal() const { return deployment.compare(u"local", Qt::CaseInsensitive) == 0; }
    QString chatEndpoint() const;

    // Hands the visitor the key of each member. A member added above needs its line here too, or
    // it keeps its default.
    static void fields(auto& f) {
        using R = VexoAIProviderSpec;
        f.required("id", &R::id);
        f.required("name", &R::name);
        f.required("shortName", &R::shortName);
        f.required("deployment", &R::deployment);
        f.required("apiFormat", &R::apiFormat);
        f.required("defaultBaseUrl", &R::defaultBaseUrl);
        f.required("chatPath", &R::chatPath);
        f.required("modelsPath", &R::modelsPath);
        f.required("authType", &R::authType);
        f.required("authHeader", &R::authHeader);
        f.required("requiresApiKey", &R::requiresApiKey);
        f.required("apiKeyPrefix", &R::apiKeyPrefix);
        f.required("website", &R::website);
        f.required("apiKeyUrl", &R::apiKeyUrl);
        f.required("docsUrl", &R::docsUrl);
        f.required("status", &R::status);
        f.required("accentColor", &R::accentColor);
        f.required("sortOrder", &R::sortOrder);
        f.required("description", &R::description);
    }
};

// What is left empty doesn't narrow the choice.
struct VexoAIModelFilter {
    QString providerId = {}, deployment = {}, recommendedFor = {};
    // False means "don't care": it doesn't exclude models that have the ability.
    bool requiringToolCalling = false, requiringVision = false;
};

// The whole of models.json. One faulty entry makes all of it unreadable.
struct VexoAIModelCatalogDocument {
    // The registry's emergency document fills this struct by position, so the order of the members
    // matters there.
    qint64 schemaVersion = 0;
    QString catalogVersion, updatedAt;
    // How long a check stays good. The registry raises values below 300 to 300.
    qint64 ttlSeconds = 0;
    QString source;
    QList<VexoAIProviderSpec> providers;
    // A catalogue without models isn't put in force from a download or from the cache.
    QList<VexoAIModelSpec> models;
    bool operator==(const VexoAIModelCatalogDocument&) const = default;

    // The first that fits, whatever the letters' case.
    std::optional<VexoAIProviderSpec> provider(const QString& id) const;
    // Takes an id, an apiModelId or an alias, with blanks around it ignored.
    std::optional<VexoAIModelSpec> model(const QString& idOrAlias) const;
    QList<VexoAIModelSpec> modelsMatching(const VexoAIModelFilter& filter) const;

    static void fields(auto& f) {
        using R = VexoAIModelCatalogDocument;
        f.required("schemaVersion", &R::schemaVersion);
        f.required("catalogVersion", &R::catalogVersion);
        f.required("updatedAt", &R::updatedAt);
        f.required("ttlSeconds", &R::ttlSeconds);
        f.required("source", &R::source);
        f.required("providers", &R::providers);
        f.required("models", &R::models);
    }
};
