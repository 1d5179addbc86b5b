#pragma once
#include "VexoKit/AI/Catalog/VexoAIModelCatalogSnapshot.h"
#include "VexoKit/AI/Choice/VexoUnifiedModelRowItem.h"

namespace VexoUnifiedCatalogBuilder {

// Every model once: the gateway's own, then what is installed, what runs in the cloud, and what could be installed.
VexoUnifiedModelRows buildRows(const VexoAIModelCatalogDocument& document,
                               const QList<VexoAIDiscoveredLocalModel>& discoveredLocal, VexoLanguage language);

} // namespace VexoUnifiedCatalogBuilder
