/*
 * Shows the whole model list with a search field and category pills. Both controls write to the
 * card's shared state, and matchingModels reads that state again to choose which of the card's
 * rows to show. The state outlives a rebuild of the section, and other sections can set it too, as
 * the provider tiles do with the category.
 */
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/Scroll.h"
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AISettingsSections {

static View modelSearchField(const AICard& card) {
    auto& query = card.state.searchQuery;
    const QString placeholder =
        card.t("Search models (ChatGPT, Claude, Gemini, free…)", "Model ara (ChatGPT, Claude, Gemini, ücretsiz…)");
    return FieldGround(VexoWell(Row(6, {Symbol("magnifyingglass").foreground(textMuted),
                                        TextField(placeholder, query).with(TextFieldStyle::Plain),
                                        when(!query->isEmpty(),
                                             [&] {
                                                 return VexoSymbolButton("xmark.circle.fill",
                                                                         card.t("Clear search", "Aramayı temizle"),
                                                                         textMuted, [&query] { query = QString(); });
                                             })})
                                    .font(12)
                                    .height(22),
                                {.padding = 6}));
}

// The titles are made anew on each build, so they follow the language in force.
static View categoryChips(const AICard& card) {
    using enum VexoAIModelFilterCategory;
    const std::pair<VexoAIModelFilterCategory, QString> titles[]{{all, card.t("All", "Tümü")},
                                                                 {pellandOn, "PellandOn"},
                                                                 {cloud, card.t("Cloud", "Bulut")},
                                                                 {local, card.t("Local", "Yerel")},
                                                                 {installed, card.t("Installed", "Yüklü")},
                                                                 {reasoning, card.t("Reasoning", "Akıl Yürütme")},
                                                                 {vision, card.t("Vision", "Görsel")}};
    auto& chosen = card.state.selectedCategory;
    Views chips;
    // The click handler takes its own copy of the category because `titles` is gone once this
    // function returns. `chosen` refers to the card's state, which lives on.
    for (const auto& [category, title] : titles)
        chips.push_back(VexoSelectablePill(
            {.selected = *chosen == category}, [&chosen, category = category] { chosen = category; }, title));
    return VexoFlowLayout(6, 6, chips);
}

static View matchingModels(const AICard& card) {
    const auto category = *card.state.selectedCategory;
    const QString query = *card.state.searchQuery;
    // What is gathered is positions in allRows, in the order of that list. The column below holds
    // its own copy of the card, so the positions still fit the rows whenever it builds one.
    QList<qsizetype> matching;
    for (qsizetype i = 0; i < card.allRows.size(); ++i)
        if (card.allRows[i].matches(category, query)) matching.append(i);
    if (matching.isEmpty())
        return VexoCaption(card.t("No models match this filter.", "Bu filtreyle eşleşen model bulunamadı."))
            .padding(0, 12);
    // By position, since nothing keeps a catalogue from using an id twice.
    const View rows =
        LazyColumn(6, matching, std::identity(), [card](qsizetype i) { return modelRow(card, card.allRows[i]); });
    // Two matches get the low area of 160 without extra room at the side; three get the height of
    // 260 and 12 kept free for the scroll bar.
    const bool isLong = matching.size() > 2;
    const double besideScrollBar = isLong ? 12 : 0;
    // Another search begins at its first match.
    const QString search = Platform::rawValue(category) + u' ' + query.trimmed();
    // The query is trimmed for the key, so a space typed at the end of "gemini" doesn't count as
    // another search and the list stays where it was scrolled.
    return Scroll(rows.padding({0, 2, besideScrollBar, 2})).height(isLong ? 260 : 160).key(search);
}

// The number in the title is that of the whole list and doesn't shrink with the filter.
View allModelsDisclosure(const AICard& card) {
    const QString count = QString::number(card.allRows.size());
    const QString title =
        card.t("Browse & search all models ({0} models)", "Tüm modelleri gör ve ara ({0} model)", {count});
    // disclosureCard takes a plain function pointer, so this lambda can't capture anything; the
    // card reaches it as its argument.
    return disclosureCard(card, title, card.state.showAllModels, [](const AICard& card) {
        return Column(10, Leading, {modelSearchField(card), categoryChips(card), matchingModels(card)});
    });
}

} // namespace AISettingsSections
