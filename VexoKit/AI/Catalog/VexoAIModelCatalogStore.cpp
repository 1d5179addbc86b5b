/*
 * Brings the registry's results to the published values. A refresh shows the cached catalogue
 * first, then the synced one, and asks the local servers last, so slow steps don't hold back what
 * is already known.
 */
#include "VexoKit/AI/Catalog/VexoAIModelCatalogStore.h"

VexoAIModelCatalogStore::VexoAIModelCatalogStore(VexoAIModelRegistry& registry, VexoAILocalServers servers)
    : document(VexoAIModelRegistry::loadBundledFallback())
    , meta(VexoAIModelSyncMeta{.sourceUrl = VexoAIModelRegistry::defaultCatalogURL()})
    , m_registry(registry)
    , m_servers(std::move(servers)) {}

VexoAIModelCatalogStore& VexoAIModelCatalogStore::shared() {
    static auto* store = new VexoAIModelCatalogStore(VexoAIModelRegistry::shared());
    return *store;
}

void VexoAIModelCatalogStore::publish(const VexoAIModelRegistry::Current& current) {
    document = current.document;
    meta = current.meta;
}

QCoro::Task<> VexoAIModelCatalogStore::refresh(Refresh options) {
    // Nothing is awaited between this test and the next line, so two refreshes can't both pass.
    if (*isSyncing) co_return;
    isSyncing = true;
    // Runs however the coroutine ends; a flag left standing would block later refreshes.
    const auto ended = atExit([this] { isSyncing = false; });
    publish(co_await m_registry.loadCurrent());
    const auto synced = co_await m_registry.syncIfNeeded(options.force);
    publish(synced);
    if (options.force) lastUpdate = synced.failed ? Update::failed : Update::done;
    if (options.discoverLocal) discoveredLocalModels = co_await m_registry.discoverLocalModels(m_servers);
}
