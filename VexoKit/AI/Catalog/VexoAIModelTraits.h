/*
 * Groups the parts of a catalogue entry: what a model handles, what it can do, what it costs, how
 * well it performs and what it needs to run locally. They are plain values that the model's spec
 * embeds, some directly and some as optional blocks. Flags that are plain bools start as false,
 * while figures that may be unknown are optional, so that "not stated" stays apart from zero. Each
 * type maps its own JSON keys in fields.
 */
#pragma once
#include "Platform/Foundation/Json.h"

// The kinds of content that a model takes and gives.
struct VexoAIModelModalities {
    // Plain words and not an enum, so a new kind needs no change here. Order counts in
    // comparisons: text before image isn't equal to image before text.
    QStringList input, output;
    bool operator==(const VexoAIModelModalities&) const = default;

    static void fields(auto& f) {
        f.required("input", &VexoAIModelModalities::input);
        f.required("output", &VexoAIModelModalities::output);
    }
};

// What a model can do, as separate claims: none is derived from another, so parallelToolCalling
// doesn't imply toolCalling. The catalogue's filter looks at toolCalling and vision.
struct VexoAIModelCapabilities {
    bool toolCalling = false, parallelToolCalling = false, vision = false, reasoning = false, structuredOutputs = false,
         jsonMode = false, streaming = false, systemPrompt = false, promptCaching = false, webSearch = false,
         computerUse = false, codeExecution = false, pdfInput = false, audioInput = false, audioOutput = false;
    bool operator==(const VexoAIModelCapabilities&) const = default;

    // The flags are required, so a capability added here must also be in the catalogues that are
    // read, those already cached and the bundled one included.
    static void fields(auto& f) {
        using R = VexoAIModelCapabilities;
        f.required("toolCalling", &R::toolCalling);
        f.required("parallelToolCalling", &R::parallelToolCalling);
        f.required("vision", &R::vision);
        f.required("reasoning", &R::reasoning);
        f.required("structuredOutputs", &R::structuredOutputs);
        f.required("jsonMode", &R::jsonMode);
        f.required("streaming", &R::streaming);
        f.required("systemPrompt", &R::systemPrompt);
        f.required("promptCaching", &R::promptCaching);
        f.required("webSearch", &R::webSearch);
        f.required("computerUse", &R::computerUse);
        f.required("codeExecution", &R::codeExecution);
        f.required("pdfInput", &R::pdfInput);
        f.required("audioInput", &R::audioInput);
        f.required("audioOutput", &R::audioOutput);
    }
};

// For a million tokens.
struct VexoAIModelPricing {
    QString currency;
    // Absent means unknown or not offered, and 0 a stated price of nothing. Use value_or only
    // where the two may be treated alike, as isFree does.
    std::optional<double> inputPer1M, outputPer1M, cachedInputPer1M, cacheWritePer1M, batchInputPer1M, batchOutputPer1M;
    bool freeTierAvailable = false;
    bool operator==(const VexoAIModelPricing&) const = default;

    // A missing price counts as 0, so a block that states neither price is free too. With input 0
    // and output 0.4 it isn't. The other prices and freeTierAvailable have no say.
    bool isFree() const { return inputPer1M.value_or(0) == 0 && outputPer1M.value_or(0) == 0; }

    static void fields(auto& f) {
        using R = VexoAIModelPricing;
        f.required("currency", &R::currency);
        f.field("inputPer1M", &R::inputPer1M);
        f.field("outputPer1M", &R::outputPer1M);
        f.field("cachedInputPer1M", &R::cachedInputPer1M);
        f.field("cacheWritePer1M", &R::cacheWritePer1M);
        f.field("batchInputPer1M", &R::batchInputPer1M);
        f.field("batchOutputPer1M", &R::batchOutputPer1M);
        f.required("freeTierAvailable", &R::freeTierAvailable);
    }
};

// Ratings and estimates of a model. The speed tier is a word; the rest are whole numbers that may
// be absent.
struct VexoAIModelPerformance {
    QString speedTier;
    // An absent score is no low score: a ranking has to decide where to put such models.
    std::optional<qint64> tokensPerSecEstimate, ttftMsEstimate, qualityScore, codingScore, agenticScore, visionScore,
        reasoningScore;
    bool operator==(const VexoAIModelPerformance&) const = default;

    static void fields(auto& f) {
        using R = VexoAIModelPerformance;
        f.required("speedTier", &R::speedTier);
        f.field("tokensPerSecEstimate", &R::tokensPerSecEstimate);
        f.field("ttftMsEstimate", &R::ttftMsEstimate);
        f.field("qualityScore", &R::qualityScore);
        f.field("codingScore", &R::codingScore);
        f.field("agenticScore", &R::agenticScore);
        f.field("visionScore", &R::visionScore);
        f.field("reasoningScore", &R::reasoningScore);
    }
};

// What it takes to run a copy on one's own computer.
struct VexoAILocalModelSpecs {
    std::optional<double> parameterSizeB, activeParametersB;
    std::optional<QString> architecture, quantizationDefault;
    // An absent list and an empty one are different values, and compare as unequal.
    std::optional<QStringList> quantizations;
    // Where these are missing, ramFit takes 8 as the minimum and one and a half times the minimum
    // as the recommendation: a minimum of 16 alone gives 24.
    std::optional<double> minRamGb, recommendedRamGb, diskSizeGb;
    std::optional<qint64> kvCacheMbPer4k;
    // Three states. Testing the optional itself asks whether the catalogue says anything, not
    // whether the answer is yes.
    std::optional<bool> appleSiliconOptimized;
    std::optional<QString> ollamaTag, lmStudioId, mlxRepo, huggingFaceRepo;
    bool operator==(const VexoAILocalModelSpecs&) const = default;

    // Nothing here is required, so an empty block can be read as well; code that uses a figure has
    // to cope without it.
    static void fields(auto& f) {
        using R = VexoAILocalModelSpecs;
        f.field("parameterSizeB", &R::parameterSizeB);
        f.field("activeParametersB", &R::activeParametersB);
        f.field("architecture", &R::architecture);
        f.field("quantizationDefault", &R::quantizationDefault);
        f.field("quantizations", &R::quantizations);
        f.field("minRamGb", &R::minRamGb);
        f.field("recommendedRamGb", &R::recommendedRamGb);
        f.field("diskSizeGb", &R::diskSizeGb);
        f.field("kvCacheMbPer4k", &R::kvCacheMbPer4k);
        f.field("appleSiliconOptimized", &R::appleSiliconOptimized);
        f.field("ollamaTag", &R::ollamaTag);
        f.field("lmStudioId", &R::lmStudioId);
        f.field("mlxRepo", &R::mlxRepo);
        f.field("huggingFaceRepo", &R::huggingFaceRepo);
    }
};
