#pragma once
#include "VexoKit/AI/Catalog/VexoAIModelCatalogDocument.h"
#include "VexoKit/AI/VexoAIConfig.h"

enum class VexoAIModelFilterCategory { all, pellandOn, cloud, local, installed, reasoning, vision };

// A model that can be chosen: one of the gateway's own, of the catalogue, or found on this computer.
struct VexoUnifiedModelRowItem {
    QString id, apiModelId, displayName, providerId, vendor;
    bool isPellandOnManaged = false, isManagedAutoRouter = false, isLocal = false, isInstalledLocally = false;
    bool isInCatalog = false;
    qint64 contextWindow = 0;
    std::optional<VexoAIModelPricing> pricing = {};
    std::optional<double> minRamGb = {}, recommendedRamGb = {};
    std::optional<qint64> localSizeBytes = {};
    VexoAIRamFit ramFit = VexoAIRamFit::cloud;
    bool supportsVision = false, supportsReasoning = false, supportsTools = true;
    QString summaryText;
    QStringList tags;
    qint64 sortPriority = 0;
    std::optional<QString> ollamaTag = {};
    bool operator==(const VexoUnifiedModelRowItem&) const = default;

    bool matches(VexoAIModelFilterCategory category, const QString& query) const;
    bool isNamed(const QString& name) const; // by either of its identifiers
    bool isSelectedIn(const VexoAIConfig& config) const;
    // What reaches this model, for somebody who has used `current` so far.
    VexoAIConfig configuration(VexoAIProvider current, const VexoAIModelCatalogDocument& document) const;
};

using VexoUnifiedModelRows = QList<VexoUnifiedModelRowItem>;
