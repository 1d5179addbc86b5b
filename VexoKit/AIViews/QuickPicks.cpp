/*
 * Offers up to four suggested models as tiles, with the model in force named in the card's corner.
 * Each suggestion is a list of wanted names that is looked up in the card's rows, and one without
 * a matching row is dropped before the tiles are laid out in pairs. A click takes the same path as
 * in the full list, through applyModelSelection.
 */
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AISettingsSections {
namespace {

// `row` points into the card's allRows, so a pick is good only as long as that card and its list
// are.
struct QuickPick {
    const VexoUnifiedModelRowItem* row; // none: the slot is left out
    QString title, badge;
    QColor badgeTint;
    QString description;
};

// Gives the first fitting row in the order of the list, or null when there is none.
const VexoUnifiedModelRowItem* firstRow(const AICard& card, auto fits) {
    const auto found = std::ranges::find_if(card.allRows, fits);
    return found == card.allRows.end() ? nullptr : &*found;
}

// The order of the names outweighs that of the rows: the second name is tried only after the whole
// list has been searched for the first. With gpt-5-mini wanted before gemini-2.5-flash, the former
// wins even if it comes later in the list.
const VexoUnifiedModelRowItem* firstMatch(const AICard& card, const QStringList& candidates) {
    for (const QString& name : candidates)
        if (const auto* found = firstRow(card, [&](const auto& row) { return row.isNamed(name); })) return found;
    return nullptr;
}

QuickPick localPick(const AICard& card) {
    const QString title = card.t("Free (Local)", "Ücretsiz (Yerel)");
    // The test ignores case and looks anywhere in the id, so "nomic-embed-text" is passed over
    // while "llama3.2" is accepted.
    const auto* installed = firstRow(card, [](const auto& row) { // a server also lists what only embeds
        return row.isLocal && row.isInstalledLocally && !row.apiModelId.contains("embed", Qt::CaseInsensitive);
    });
    if (installed)
        return {installed, title, card.t("Ready Locally", "Yerelde Hazır"), success,
                card.t("Runs right on your computer with zero credits.",
                       "Kredi harcamadan doğrudan bilgisayarınızda çalışır.")};
    // With nothing suitable installed, a known local model is suggested instead. If the list has
    // none of these either, the row is null and the slot disappears.
    return {firstMatch(card, {"ollama/qwen3:8b", "ollama/llama3.2", "ollama/gemma3:12b"}), title,
            card.t("Offline", "Çevrimdışı"), success,
            card.t("Runs free on your computer when Ollama is open.",
                   "Ollama kuruluysa kredi harcamadan bilgisayarınızda ücretsiz çalışır.")};
}

// Two slots can end up with the same row: without an automatic model in the list, gpt-5-mini
// serves both "Auto" and "Fast & Economical", and both tiles are then marked when it is selected.
QList<QuickPick> quickPicks(const AICard& card) {
    return {{firstMatch(card, {"pellandon/pellandon-auto", "pellandon-auto", "openai/gpt-5-mini"}),
             card.t("Auto", "Otomatik"), card.t("Recommended", "Önerilen"), success,
             card.t("Picks fast models for simple tasks and strong models for complex ones.",
                    "Basit işlerde hızlı, zor işlerde güçlü modeli sizin yerinize kendi seçer.")},
            {firstMatch(card, {"openai/gpt-5-mini", "google/gemini-2.5-flash"}),
             card.t("Fast & Economical", "Hızlı & Ekonomik"), card.t("Everyday", "Günlük"), accentCyan,
             card.t("Great for summaries, quick answers, and everyday tasks.",
                    "Özetleme, hızlı yanıtlar ve günlük kullanım için ideal.")},
            {firstMatch(card, {"anthropic/claude-sonnet-4-5", "openai/gpt-5", "google/gemini-2.5-pro"}),
             card.t("Most Capable", "En Güçlü"), card.t("Detailed", "Detaylı"), card.credits.accentColor,
             card.t("Best for deep analysis, coding, and complex multi-step work.",
                    "Detaylı analiz, kodlama ve karmaşık görevler için.")},
            localPick(card)};
}

// The pick must have a row; quickPicksCard sees to that before calling.
View quickPickTile(const AICard& card, const QuickPick& pick) {
    const bool selected = pick.row->isSelectedIn(card.config);
    // The selection mark takes the place of the pick's own badge.
    const View badge = selected ? chip("✓ " + card.t("Selected", "Seçili"), success) : chip(pick.badge, pick.badgeTint);
    // The row itself is copied for the click, because the pointer leads into the list of a card
    // that may be gone by then.
    return VexoSelectableCard(
        {.selected = selected}, [card, row = *pick.row] { card.applyModelSelection(row); },
        Column(5, Leading,
               {Row(6, {Text(pick.title).font(12.5, QFont::DemiBold).foreground(textPrimary).lineLimit(1), Spacer(4),
                        badge.fixedSize()}),
                VexoCaption(pick.description).lineLimit(2), Spacer(),
                Text(pick.row->displayName).font(10.5, QFont::Medium).foreground(textSecondary).lineLimit(1)}));
}

// A model that matches no row, such as an id typed in the advanced settings, is shown by its raw
// id. An empty id is shown as the automatic choice.
QString activeLabel(const AICard& card) {
    const VexoAIConfig& config = card.config;
    if (const auto* active = firstRow(card, [&](const auto& row) { return row.isSelectedIn(config); }))
        return active->displayName;
    return config.model.isEmpty() ? "PellandOn Auto" : config.model;
}

} // namespace

View quickPicksCard(const AICard& card) {
    Views tiles;
    // Empty slots go before the pairing, so that a missing pick leaves no gap in the middle.
    for (const QuickPick& pick : quickPicks(card))
        if (pick.row) tiles.push_back(quickPickTile(card, pick));
    Views pairs;
    // Three tiles give the pairs (0, 1) and (2, spacer). The spacer fills the second place, so the
    // last tile doesn't stand alone in its row.
    for (size_t i = 0; i < tiles.size(); i += 2)
        pairs.push_back(VexoCardGrid({tiles[i], i + 1 < tiles.size() ? tiles[i + 1] : Spacer()}, 200, 8));
    return VexoTitledCard({.title = card.t("2. Quick Model Selection", "2. Hızlı Model Seçimi"),
                           .subtitle = card.t("Not sure which to pick? Auto selects the best model for each task.",
                                              "Emin değilseniz Otomatik seçeneği sizin için en uygun modeli seçer."),
                           .trailing = VexoBadge(card.t("Active", "Aktif") + ": " + activeLabel(card),
                                                 card.credits.accentColor, {.size = 11, .plain = true})},
                          {Column(8, Leading, pairs)});
}

} // namespace AISettingsSections
