/*
 * Builds the section for refreshing the model list by hand and for typing an endpoint and a model
 * id directly. The catalogue store supplies the counts and the state of the sync, and the button
 * asks that same store for a forced refresh. The two fields show the configuration that came with
 * the card and send each edit to onChangeConfig, so the section keeps no copy of what is typed.
 */
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AISettingsSections {

static View updateStatus(const AICard& card) {
    using enum VexoAIModelCatalogStore::Update;
    auto& store = card.catalogStore;
    // A date that can't be read is treated like one that is missing: both give the "never updated"
    // wording.
    const auto checked = Json::dateFromText(store.meta->lastCheckedAt.value_or(QString()));
    const QString time =
        checked ? card.credits.language().locale().toString(checked->toLocalTime(), QLocale::ShortFormat) : QString();
    const QString when = checked ? card.t("Last updated: {0}", "Son güncelleme: {0}", {time})
                                 : card.t("Never updated", "Hiç güncellenmedi");
    // A running sync hides the outcome of the one before it, so an old failure isn't taken for the
    // answer to the new request.
    if (*store.isSyncing || *store.lastUpdate == notAsked) return VexoCaption(when);
    // With notAsked already handled above, whatever isn't done is worded and coloured as a
    // failure.
    const bool isDone = *store.lastUpdate == done;
    const QString outcome = isDone ? card.t("The model list is up to date.", "Model listesi güncel.")
                                   : card.t("The model list could not be updated.", "Model listesi güncellenemedi.");
    return Text(outcome + u' ' + when).font(11).foreground(isDone ? success : danger);
}

static View catalogStatus(const AICard& card) {
    auto& store = card.catalogStore;
    const QStringList facts{
        store.document->catalogVersion, QString::number(card.allRows.size()) + " " + card.t("models", "model"),
        QString::number(store.discoveredLocalModels->size()) + " " + card.t("local installed", "yerel yüklü")};
    const View button =
        VexoBusyButton(card.t("Update Model List", "Model Listesini Güncelle"), "arrow.triangle.2.circlepath",
                       {.busy = *store.isSyncing}, [&store] { return store.refresh({.force = true}); });
    return VexoSpread(Column(3, Leading, {VexoCaption(facts.join(" · ")), updateStatus(card)}), button);
}

// The pointer to member lets one function serve both texts of the configuration.
static View overrideField(const AICard& card, const QString& label, const QString& placeholder,
                          QString VexoAIConfig::*field) {
    // The edit changes one member of the configuration it is handed, so the other settings keep
    // the values they have by then. It borrows `typed` and so has to run before onChangeConfig
    // returns.
    const Binding<QString> text(card.config.*field, [change = card.onChangeConfig, field](const QString& typed) {
        change([&](VexoAIConfig& config) { config.*field = typed; });
    });
    return Row(10, {Text(label).font(11.5, QFont::Medium).foreground(textSecondary).width(84, Leading),
                    TextField(placeholder, text, {.name = label}).font(12).monospaced()});
}

// The provider's defaults appear as placeholders only. Emptying a field stores an empty text, not
// the default.
static View advancedSettings(const AICard& card) {
    const VexoAIProvider provider = card.config.provider;
    const QString heading = card.t("Manual Endpoint & Model Override", "Manuel Uç Nokta & Model Ayarı");
    return Column(
        10, Leading,
        {catalogStatus(card), Divider(borderSubtle), Text(heading).font(11, QFont::DemiBold).foreground(textSecondary),
         overrideField(card, card.t("Endpoint", "Uç Nokta"), defaultEndpoint(provider), &VexoAIConfig::endpointURL),
         overrideField(card, card.t("Model ID", "Model Kimliği"), defaultModel(provider), &VexoAIConfig::model)});
}

View advancedSettingsDisclosure(const AICard& card) {
    const QString title = card.t("Advanced settings (Catalog sync & manual endpoint)",
                                 "Gelişmiş ayarlar (Katalog güncelleme ve özel uç nokta)");
    return disclosureCard(card, title, card.state.showAdvancedSettings, advancedSettings);
}

} // namespace AISettingsSections
