/*
 * Holds the records that go with a catalogue: where it came from, what local servers offer, and
 * both together with the document in one comparable value.
 */
#pragma once
#include "VexoKit/AI/Catalog/VexoAIModelCatalogDocument.h"

enum class VexoAICatalogOrigin { remote, localCache, bundled };

// Where the catalogue in force came from, and when: sync-meta.json.
struct VexoAIModelSyncMeta {
    // The etag is sent back to ask whether anything changed. lastCheckedAt also moves when the
    // server answers that nothing did, lastSyncedAt only with a new download.
    std::optional<QString> etag, lastSyncedAt, lastCheckedAt;
    QString sourceUrl;
    std::optional<QString> catalogVersion;
    // A download stored with its metadata still says remote after a restart; localCache stands for
    // a cached catalogue whose metadata couldn't be read.
    VexoAICatalogOrigin origin = VexoAICatalogOrigin::bundled;
    bool operator==(const VexoAIModelSyncMeta&) const = default;

    static void fields(auto& f) {
        using R = VexoAIModelSyncMeta;
        f.field("etag", &R::etag);
        f.field("lastSyncedAt", &R::lastSyncedAt);
        f.field("lastCheckedAt", &R::lastCheckedAt);
        f.required("sourceUrl", &R::sourceUrl);
        f.field("catalogVersion", &R::catalogVersion);
        f.required("origin", &R::origin);
    }
};

// A model that a server on this computer offers.
struct VexoAIDiscoveredLocalModel {
    // The registry fills these by position, so keep their order. The id is made of providerId, a
    // slash and the server's name for the model.
    QString id, providerId, apiModelId, displayName;
    std::optional<qint64> sizeBytes = {};
    std::optional<VexoAIModelSpec> catalogMatch = {};
    bool operator==(const VexoAIDiscoveredLocalModel&) const = default;
};

struct VexoAIModelCatalogSnapshot {
    VexoAIModelCatalogDocument document;
    VexoAIModelSyncMeta meta;
    QList<VexoAIDiscoveredLocalModel> discoveredLocalModels = {};
    bool operator==(const VexoAIModelCatalogSnapshot&) const = default;
};
