#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoKit/AI/Catalog/VexoAIModelRegistry.h"

// The catalogue as views show it. It begins with the one that is built in.
class VexoAIModelCatalogStore : public Platform::TaskOwner {
public:
    explicit VexoAIModelCatalogStore(VexoAIModelRegistry& registry, VexoAILocalServers servers = {});
    static VexoAIModelCatalogStore& shared();

    // Written by the store alone.
    Platform::Published<VexoAIModelCatalogDocument> document;
    Platform::Published<VexoAIModelSyncMeta> meta;
    Platform::Published<QList<VexoAIDiscoveredLocalModel>> discoveredLocalModels;
    Platform::Published<bool> isSyncing;
    enum class Update { notAsked, done, failed };
    Platform::Published<Update> lastUpdate; // the last one that was forced

    struct Refresh {
        bool force = false;
        bool discoverLocal = true;
    };
    QCoro::Task<> refresh(Refresh options); // returns at once while another runs

private:
    void publish(const VexoAIModelRegistry::Current& current);

    VexoAIModelRegistry& m_registry;
    const VexoAILocalServers m_servers;
};
