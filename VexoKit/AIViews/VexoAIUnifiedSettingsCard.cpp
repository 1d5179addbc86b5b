#include "Platform/UI/Controls/Disclosure.h"
#include "VexoKit/AI/Choice/VexoUnifiedCatalogBuilder.h"
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/AccountViews/VexoCreditsAndBudgetCard.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

View AISettingsSections::disclosureCard(const AICard& card, const QString& title, Published<bool>& isExpanded,
                                        View (*content)(const AICard&)) {
    return Component([card, title, &isExpanded, content] {
        const View header = Text(title).font(12, QFont::DemiBold).foreground(*isExpanded ? textPrimary : textSecondary);
        return VexoCard({Disclosure(
            header, isExpanded, [&] { return content(card); }, 12)});
    });
}

// Whoever is signed in needs no key of their own, unless that is what they have chosen: it is saved, or its field is
// in sight.
void AICard::applyModelSelection(const VexoUnifiedModelRowItem& row) const {
    using enum VexoAIProvider;
    onChangeConfig([this, &row](VexoAIConfig& config) {
        const bool usesOwnKey = config.provider == openAI && (hasSavedAPIKey || *state.showOwnKeySection);
        const VexoAIProvider way = *credits.store.isSignedIn && !usesOwnKey ? pellandOnCredits : config.provider;
        config = row.configuration(way, *catalogStore.document);
    });
}

View AISettingsSections::chip(const QString& text, const QColor& tint) {
    return VexoBadge(text, tint, {.size = 10, .plain = true});
}

static QCoro::Task<> bringUpToDate(VexoCreditsAccountStore& credits, VexoAIModelCatalogStore& catalog,
                                   std::stop_token stop) {
    co_await credits.refreshIfStale();
    if (!stop.stop_requested()) co_await catalog.refresh({});
}

View VexoAIUnifiedSettingsCard(const VexoAISettings& settings) {
    return Component([settings](VexoAIUnifiedSettingsUIState& state) {
        using namespace AISettingsSections;
        auto& catalog = settings.catalogStore;
        const AICard card{settings, state,
                          VexoUnifiedCatalogBuilder::buildRows(*catalog.document, *catalog.discoveredLocalModels,
                                                               settings.credits.language())};
        return Column(12, Leading,
                      {VexoCreditsAndBudgetCard(settings.credits), quickPicksCard(card), allModelsDisclosure(card),
                       ownKeyAndProviderDisclosure(card), advancedSettingsDisclosure(card)})
            .tint(settings.credits.accentColor)
            .task(std::bind_front(bringUpToDate, std::ref(settings.credits.store), std::ref(catalog)));
    });
}
