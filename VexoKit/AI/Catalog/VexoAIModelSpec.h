/*
 * Describes one catalogue entry, from its names and limits to its texts in two languages. The
 * deployment decides whether the model counts as local, and ramFit then weighs localSpecs against
 * the computer's memory. Prices, performance and local specs are optional as whole blocks, so test
 * for them before use.
 */
#pragma once
#include "VexoKit/AI/Catalog/VexoAILocalized.h"
#include "VexoKit/AI/Catalog/VexoAIModelTraits.h"

// How a model suits a computer's memory; `cloud` where the question doesn't arise.
enum class VexoAIRamFit { comfortable, tight, exceeds, cloud };

// One model of the catalogue.
struct VexoAIModelSpec {
    // The catalogue's lookup accepts either id or apiModelId. Discovery compares id with the
    // provider's id, a slash and the server's name for the model.
    QString id, providerId, apiModelId;
    // Further names for the lookup. One shared by two models leads to whichever stands first in
    // the catalogue.
    QStringList aliases;
    QString displayName, family, vendor, tier, deployment, status;
    // Absent means that the catalogue doesn't state it, which differs from an empty text.
    std::optional<QString> releaseDate, knowledgeCutoff, license;
    qint64 contextWindow = 0, maxOutputTokens = 0, defaultMaxOutputTokens = 0;
    double defaultTemperature = 0;
    bool supportsTemperature = false, usesMaxCompletionTokens = false;
    VexoAIModelModalities modalities;
    VexoAIModelCapabilities capabilities;
    QStringList reasoningEffortLevels;
    // Absent isn't the same as free; isFree can be asked only where there is a block.
    std::optional<VexoAIModelPricing> pricing;
    std::optional<VexoAIModelPerformance> performance;
    // A local model without this block gets cloud from ramFit, as there is nothing to weigh.
    std::optional<VexoAILocalModelSpecs> localSpecs;
    // The model filter looks for its word among recommendedFor with exact case.
    QStringList recommendedFor, tags;
    qint64 sortOrder = 0;
    VexoAILocalizedText summary;
    VexoAILocalizedList strengths, limitations;
    bool operator==(const VexoAIModelSpec&) const = default;

    bool isLocal() const { return deployment.compare(u"local", Qt::CaseInsensitive) == 0; }
    // Takes the memory in the unit of minRamGb and recommendedRamGb; reaching a limit exactly is
    // enough.
    VexoAIRamFit ramFit(double hostRamGB) const;

    // The std::optional members go through field and the others through required. Keep to that
    // when adding one, since a required key is demanded of older catalogues too.
    static void fields(auto& f) {
        using R = VexoAIModelSpec;
        f.required("id", &R::id);
        f.required("providerId", &R::providerId);
        f.required("apiModelId", &R::apiModelId);
        f.required("aliases", &R::aliases);
        f.required("displayName", &R::displayName);
        f.required("family", &R::family);
        f.required("vendor", &R::vendor);
        f.required("tier", &R::tier);
        f.required("deployment", &R::deployment);
        f.required("status", &R::status);
        f.field("releaseDate", &R::releaseDate);
        f.field("knowledgeCutoff", &R::knowledgeCutoff);
        f.field("license", &R::license);
        f.required("contextWindow", &R::contextWindow);
        f.required("maxOutputTokens", &R::maxOutputTokens);
        f.required("defaultMaxOutputTokens", &R::defaultMaxOutputTokens);
        f.required("defaultTemperature", &R::defaultTemperature);
        f.required("supportsTemperature", &R::supportsTemperature);
        f.required("usesMaxCompletionTokens", &R::usesMaxCompletionTokens);
        f.required("modalities", &R::modalities);
        f.required("capabilities", &R::capabilities);
        f.required("reasoningEffortLevels", &R::reasoningEffortLevels);
        f.field("pricing", &R::pricing);
        f.field("performance", &R::performance);
        f.field("localSpecs", &R::localSpecs);
        f.required("recommendedFor", &R::recommendedFor);
        f.required("tags", &R::tags);
        f.required("sortOrder", &R::sortOrder);
        f.required("summary", &R::summary);
        f.required("strengths", &R::strengths);
        f.required("limitations", &R::limitations);
    }
};
