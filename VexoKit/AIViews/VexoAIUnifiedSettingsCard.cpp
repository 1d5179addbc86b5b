/*
 * Puts the whole AI settings card together and turns a clicked model into a configuration. Each
 * build makes the rows from the catalogue and the discovered local models, then passes one AICard
 * with rows and shared state to all sections. Clicks come back through applyModelSelection, where
 * a coroutine settles who pays before the application is asked to change anything. When the card
 * appears, the account and then the catalogue are brought up to date.
 */
#include "Platform/UI/Controls/Disclosure.h"
#include "VexoKit/AI/Choice/VexoUnifiedCatalogBuilder.h"
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/AccountViews/VexoCreditsAndBudgetCard.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

View AISettingsSections::disclosureCard(const AICard& card, const QString& title, Published<bool>& isExpanded,
                                        View (*content)(const AICard&)) {
    // The card is copied because the component can rebuild after the caller's card is gone.
    // isExpanded stays a reference, since it is the shared state that the disclosure changes.
    return Component([card, title, &isExpanded, content] {
        const View header = Text(title).font(12, QFont::DemiBold).foreground(*isExpanded ? textPrimary : textSecondary);
        return VexoCard({Disclosure(
            header, isExpanded, [&] { return content(card); }, 12)});
    });
}

// Whoever is signed in needs no key of their own, unless that is what they have chosen: it is saved, or its field is
// in sight.
// The account is the whole suite's: being signed in doesn't mean that this application should spend credits. Nor would
// a choice work that lacks a key.
static QCoro::Task<> choose(VexoAISettings settings, VexoUnifiedModelRowItem row, bool entersOwnKey) {
    using enum VexoAIProvider;
    // The settings and the row are parameters by value: the coroutine may go on after a wait, when
    // the view that started it has been replaced.
    const VexoAIProvider current = settings.config.provider;
    // Signed in, with openAI chosen and the key section open, this is false and the row is set up
    // for openAI. With that section closed it is true at first.
    bool usesCredits = *settings.credits.store.isSignedIn && !(current == openAI && entersOwnKey);
    // The question comes up only when a cloud model would move someone over to credits. A key that
    // is found keeps the current provider; without the function, credits stand.
    if (usesCredits && current != pellandOnCredits && !row.isLocal && settings.onFindOwnKey)
        usesCredits = !co_await settings.onFindOwnKey(row.configuration(openAI, *settings.catalogStore.document));
    settings.onChangeConfig([&](VexoAIConfig& config) {
        config = row.configuration(usesCredits ? pellandOnCredits : current, *settings.catalogStore.document);
    });
}

// Passing *this copies only the VexoAISettings part. Whether the key section is open is read at
// the click, so closing it during the wait changes nothing.
void AICard::applyModelSelection(const VexoUnifiedModelRowItem& row) const {
    Platform::spawn(choose(*this, row, *state.showOwnKeySection));
}

View AISettingsSections::chip(const QString& text, const QColor& tint) {
    return VexoBadge(text, tint, {.size = 10, .plain = true});
}

// The account comes first, and if the task was stopped meanwhile, no catalogue refresh is started.
// Unlike the button's, this refresh isn't forced.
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
        // std::ref is needed because bind_front would otherwise copy its arguments, and both
        // stores are shared objects.
        return Column(12, Leading,
                      {VexoCreditsAndBudgetCard(settings.credits), quickPicksCard(card), allModelsDisclosure(card),
                       ownKeyAndProviderDisclosure(card), advancedSettingsDisclosure(card)})
            .tint(settings.credits.accentColor)
            .task(std::bind_front(bringUpToDate, std::ref(settings.credits.store), std::ref(catalog)));
    });
}
