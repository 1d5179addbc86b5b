/*
 * Merges three sources into one sorted list of models to choose from: the gateway's built-in rows,
 * the models found on local servers, and the catalogue document. buildRows() adds them in that
 * order and keeps a set of server keys, so the first source to claim a key wins. A local model
 * that the catalogue knows on the same server gets no row of its own; it is remembered as a copy
 * and merged into the catalogue's row. Sort priorities then decide the final order.
 */
#include "VexoKit/AI/Choice/VexoUnifiedCatalogBuilder.h"
#include "Platform/Foundation/HostMemory.h"
#include "Platform/Foundation/Saturating.h"
#include "VexoKit/Texts/VexoText.h"
#include <QCollator>

namespace {

using ModelRow = VexoUnifiedModelRowItem;

// The identity of a model on one server, regardless of case: "Ollama" and "Llama3.2" give
// "ollama:llama3.2". The same model name under two providers stays two models.
QString serverKey(const QString& providerId, const QString& model) {
    return QString(providerId + ":" + model).toLower();
}

void takeAbilities(ModelRow& row, const VexoAIModelSpec& model) {
    row.contextWindow = model.contextWindow;
    row.supportsVision = model.capabilities.vision;
    row.supportsReasoning = model.capabilities.reasoning;
    row.supportsTools = model.capabilities.toolCalling;
    // The router's row keeps its pricing empty even if the catalogue has a price for it, so
    // isManagedAutoRouter must be set before this is called.
    if (!row.isManagedAutoRouter) row.pricing = model.pricing;
}

// These rows exist even when the document is empty. A matching catalogue entry replaces their
// abilities, while names, summaries and tags stay as written here.
VexoUnifiedModelRows managedRows(const VexoAIModelCatalogDocument& document, VexoLanguage language) {
    const auto t = [language](const QString& en, const QString& tr) { return vexoText(en, tr, {}, language); };
    VexoUnifiedModelRows rows{
        {.apiModelId = "pellandon-auto",
         .displayName = t("PellandOn Auto (Smart Cost Router)", "PellandOn Auto (Akıllı Maliyet Yönlendirici)"),
         .isManagedAutoRouter = true,
         .contextWindow = 200000,
         .supportsReasoning = true,
         .summaryText =
             t("Automatically routes each prompt to the best price/quality model on your shared PellandOn Credits.",
               "Her istemi görev zorluğuna göre en verimli fiyat/kalite modeline otomatik yönlendirir."),
         .tags = {"pellandon", "auto", "router", "smart", "credits", "recommended"}},
        {.apiModelId = "pellandon-agent-pro",
         .displayName = "PellandOn Agent Pro",
         .contextWindow = 200000,
         .supportsReasoning = true,
         .summaryText =
             t("High-capability managed model for complex reasoning, coding, and multi-step agent tasks.",
               "Karmaşık akıl yürütme, kodlama ve çok adımlı ajan görevleri için üst seviye yönetilen model."),
         .tags = {"pellandon", "agent", "pro", "coding", "vision", "tools"},
         .sortPriority = 1},
        {.apiModelId = "pellandon-doc-fast",
         .displayName = "PellandOn Doc Fast",
         .contextWindow = 128000,
         .summaryText =
             t("Ultra-fast, low-cost managed model tuned for summaries, translations, email drafts, and documents.",
               "Özetleme, çeviri, e-posta taslakları ve belge iş akışları için çok hızlı ve ekonomik yönetilen model."),
         .tags = {"pellandon", "fast", "doc", "summary", "cheap"},
         .sortPriority = 2}};
    for (ModelRow& row : rows) {
        row.id = "pellandon/" + row.apiModelId;
        row.providerId = "pellandon";
        row.vendor = "PellandOn";
        // Vision is assumed until the catalogue says otherwise, so this has to come before
        // takeAbilities(), which may turn it off again.
        row.isPellandOnManaged = row.supportsVision = true;
        if (const auto match = document.model(row.apiModelId)) takeAbilities(row, *match);
    }
    return rows;
}

// Makes the row of an installed model that has no catalogue row on its server. Its context window
// stays 0 and its tool support stays at the default, since nothing here tells more.
ModelRow discoveredRow(const VexoAIDiscoveredLocalModel& model, qsizetype index, VexoLanguage language) {
    const bool isOllama = model.providerId == u"ollama";
    // The priority starts at 10, behind the gateway's 0 to 2, and follows the order of discovery:
    // index 2 gives 12. The index also counts models merged into catalogue rows, so the numbers
    // can have gaps.
    return {.id = model.id,
            .apiModelId = model.apiModelId,
            .displayName = model.displayName,
            .providerId = model.providerId,
            .vendor = isOllama ? "Ollama" : "LM Studio",
            .isLocal = true,
            .isInstalledLocally = true,
            .localSizeBytes = model.sizeBytes,
            .ramFit = VexoAIRamFit::comfortable,
            .summaryText =
                vexoText("Installed locally on this computer ({0}). 100% offline.",
                         "Bu bilgisayarda yerel olarak kurulu ({0}). %100 çevrimdışı.", {model.providerId}, language),
            .tags = {"local", "installed", model.providerId},
            .sortPriority = 10 + index,
            .ollamaTag = isOllama ? std::optional(model.apiModelId) : std::nullopt};
}

// Makes the row of a catalogue model; `copy` is the installed model that stands for it, or null if
// there is none.
ModelRow catalogRow(const VexoAIModelSpec& model, const VexoAIDiscoveredLocalModel* copy, double hostRamGB,
                    VexoLanguage language) {
    const auto needs = model.localSpecs.value_or(VexoAILocalModelSpecs());
    // Groups the rows before the catalogue's own order counts: with a sortOrder of 5, an installed
    // model gets 25, a cloud model 105 and a local one yet to be installed 205. The sum saturates,
    // so an extreme sortOrder can't wrap round to the other end of the list.
    const qint64 rank = copy ? 20 : model.isLocal() ? 200 : 100;
    ModelRow row{.id = model.id,
                 .apiModelId = model.apiModelId,
                 .displayName = model.displayName,
                 .providerId = model.providerId,
                 .vendor = model.vendor,
                 .isPellandOnManaged = model.providerId.toLower() == u"pellandon",
                 .isLocal = model.isLocal(),
                 .isInstalledLocally = copy != nullptr,
                 .isInCatalog = true,
                 .minRamGb = needs.minRamGb,
                 .recommendedRamGb = needs.recommendedRamGb,
                 .localSizeBytes = copy ? copy->sizeBytes : std::nullopt,
                 .ramFit = model.ramFit(hostRamGB),
                 .summaryText = model.summary.resolved(language),
                 .tags = QStringList{model.family} + model.tags,
                 .sortPriority = Platform::saturatingSum({rank, model.sortOrder}),
                 .ollamaTag = needs.ollamaTag};
    // The name is replaced in the field that configuration() will send: the tag for Ollama, the
    // apiModelId for other local servers. An Ollama row thus keeps the catalogue's apiModelId and
    // can still be found by it.
    takeAbilities(row, model);
    // A server answers to the name under which it has the model, which may be an alias.
    if (copy && copy->providerId == u"ollama")
        row.ollamaTag = copy->apiModelId;
    else if (copy)
        row.apiModelId = copy->apiModelId;
    return row;
}

} // namespace

VexoUnifiedModelRows VexoUnifiedCatalogBuilder::buildRows(const VexoAIModelCatalogDocument& document,
                                                          const QList<VexoAIDiscoveredLocalModel>& discoveredLocal,
                                                          VexoLanguage language) {
    VexoUnifiedModelRows rows = managedRows(document, language);
    QSet<QString> seen;
    // Records the key as well as testing it; a set that hasn't grown already held it. Ask once for
    // each model, as a second call would say no.
    const auto isNew = [&seen](const auto& model) {
        const qsizetype before = seen.size();
        seen.insert(serverKey(model.providerId, model.apiModelId));
        return seen.size() > before;
    };
    // Called for the recording alone, so that a catalogue entry for one of the gateway's rows
    // isn't added again below.
    for (const ModelRow& row : rows) isNew(row);

    // A copy counts for a row only on the server to which that row leads; elsewhere it gets a row of its own.
    QHash<QString, const VexoAIDiscoveredLocalModel*> copies;
    // The hash holds pointers into discoveredLocal, which stays unchanged during the call. If two
    // models share a key, the later one replaces the earlier.
    for (qsizetype index = 0; index < discoveredLocal.size(); ++index) {
        const auto& model = discoveredLocal[index];
        const auto& match = model.catalogMatch;
        copies.insert(serverKey(model.providerId, model.apiModelId), &model);
        // Such a model is filed under the catalogue's name too: "llama3.2:latest" matched to
        // "llama3.2" on Ollama is found under both. It skips isNew(), because a recorded key could
        // make the catalogue loop pass over the very row it belongs to.
        if (match && match->isLocal() && match->providerId.toLower() == model.providerId.toLower())
            copies.insert(serverKey(match->providerId, match->apiModelId), &model);
        else if (isNew(model))
            rows.append(discoveredRow(model, index, language));
    }

    // Bytes to GiB, so 17179869184 becomes 16. It is read once and kept for later calls.
    static const double hostRamGB = double(Platform::HostMemory::installed()) / (1 << 30);
    for (const VexoAIModelSpec& model : document.models) {
        // Drops repeated entries as well as models that already have a gateway or discovered row.
        if (!isNew(model)) continue;
        const auto* copy = copies.value(serverKey(model.providerId, model.apiModelId));
        // An installed model without a catalogue match may still carry the name that the catalogue
        // gives as its Ollama tag. A missing key yields a null pointer, which catalogRow() takes
        // as not installed.
        if (!copy && model.localSpecs && model.localSpecs->ollamaTag)
            copy = copies.value(serverKey(model.providerId, *model.localSpecs->ollamaTag));
        rows.append(catalogRow(model, copy, hostRamGB, language));
    }

    QCollator names;
    names.setCaseSensitivity(Qt::CaseInsensitive);
    // Names decide between equal priorities, regardless of case; rows equal in both keep the order
    // in which they were added.
    std::stable_sort(rows.begin(), rows.end(), [&](const ModelRow& a, const ModelRow& b) {
        return a.sortPriority != b.sortPriority ? a.sortPriority < b.sortPriority : names(a.displayName, b.displayName);
    });
    return rows;
}
