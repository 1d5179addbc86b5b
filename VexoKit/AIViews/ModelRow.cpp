/*
 * Draws one model of the list as a card that can be clicked: name and vendor on top, then the
 * summary, then chips for price, memory and abilities. The chips are worked out by small functions
 * from the row alone, while the selection mark comes from comparing the row with the
 * configuration. A click hands the row to applyModelSelection, which decides on the provider.
 */
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AISettingsSections {

// The order of the tests matters: a local model or the managed router gets its own wording even
// when it has a price.
static QString priceTag(const AICard& card, const VexoUnifiedModelRowItem& row) {
    if (row.isLocal) return card.t("Free · Local", "Ücretsiz · Yerel");
    if (row.isManagedAutoRouter) return card.t("Smart · Economical", "Akıllı · Ekonomik");
    if (!row.pricing) return card.t("Credits / API", "Kredi / Anahtar");
    if (row.pricing->isFree()) return card.t("Free", "Ücretsiz");
    // Only the input price is graded, and a missing one counts as 0, which gives the lowest band.
    // The limits belong to the cheaper side: 1.25 is still "Economical", 4 is "Standard" and 4.5
    // is "Premium".
    const double input = row.pricing->inputPer1M.value_or(0);
    if (input <= 0.35) return card.t("Very Economical", "Çok Ekonomik");
    if (input <= 1.25) return card.t("Economical", "Ekonomik");
    return input <= 4 ? card.t("Standard", "Standart") : card.t("Premium", "Üst Düzey");
}

static QColor fitColor(VexoAIRamFit fit) {
    switch (fit) {
    case VexoAIRamFit::comfortable: return success;
    case VexoAIRamFit::tight: return warning;
    case VexoAIRamFit::exceeds: return danger;
    case VexoAIRamFit::cloud: break;
    }
    return textSecondary;
}

// Required memory goes before the size on disk. A missing value doesn't compare as greater than 0,
// so neither is dereferenced without one. A need of 7.6 reads "8+ GB RAM".
static View memoryChip(const VexoUnifiedModelRowItem& row) {
    if (row.minRamGb > 0)
        return chip(QString::number(std::round(*row.minRamGb), 'f', 0) + "+ GB RAM", fitColor(row.ramFit));
    if (row.localSizeBytes > 0) return chip(VexoCreditsUIFormatter::formatBytes(*row.localSizeBytes), success);
    return {};
}

// Reasoning decides the look: with it the chip has the accent colour and names vision as well;
// vision alone is grey, and neither gives an empty view.
static View capabilityChip(const AICard& card, const VexoUnifiedModelRowItem& row) {
    if (!row.supportsReasoning) return row.supportsVision ? chip(card.t("Vision", "Görsel"), textSecondary) : View();
    return chip(row.supportsVision ? card.t("Vision & Deep Thinking", "Görsel & Derin Düşünme")
                                   : card.t("Deep Thinking", "Derin Düşünme"),
                card.credits.accentColor);
}

View modelRow(const AICard& card, const VexoUnifiedModelRowItem& row) {
    const bool selected = row.isSelectedIn(card.config);
    const QColor accent = card.credits.accentColor;
    const View headline = Row(
        6, {Text(row.displayName).font(12, QFont::DemiBold).foreground(textPrimary).lineLimit(1),
            when(row.isManagedAutoRouter, [&] { return chip(card.t("Recommended", "Önerilen"), accent).fixedSize(); }),
            when(row.isInstalledLocally,
                 [&] { return chip(card.t("Ready Locally", "Yerelde Hazır"), success).fixedSize(); }),
            Spacer(4), Text(row.vendor).font(10.5, QFont::Medium).foreground(textSecondary).lineLimit(1),
            when(selected, [&] { return Symbol("checkmark.circle.fill").font(13).foreground(accent); })});
    const View price = chip(priceTag(card, row), row.isLocal ? success : textSecondary);
    // The handler keeps copies of the card and the row, as it runs long after this function has
    // returned.
    return VexoSelectableCard(
        {.selected = selected, .padding = 9}, [card, row] { card.applyModelSelection(row); },
        Column(5, Leading,
               {headline, when(!row.summaryText.isEmpty(), [&] { return VexoCaption(row.summaryText).lineLimit(2); }),
                VexoFlowLayout(5, 4, {price, memoryChip(row), capabilityChip(card, row)})}));
}

} // namespace AISettingsSections
