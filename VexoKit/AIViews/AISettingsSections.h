#pragma once
#include "VexoKit/AI/Choice/VexoUnifiedModelRowItem.h"
#include "VexoKit/AIViews/VexoAIUnifiedSettingsCard.h"

// What a person has opened and typed in the card. None of it is stored.
struct VexoAIUnifiedSettingsUIState : Platform::TaskOwner {
    enum class KeyFeedback { none, saved, removed };

    Platform::Published<QString> searchQuery, apiKeyInput;
    Platform::Published<VexoAIModelFilterCategory> selectedCategory;
    Platform::Published<KeyFeedback> apiKeyFeedback;
    Platform::Published<bool> showAllModels, showOwnKeySection, showAdvancedSettings;
};

// What every section of the card is given.
struct AICard : VexoAISettings {
    VexoAIUnifiedSettingsUIState& state;
    VexoUnifiedModelRows allRows;

    QString t(const QString& en, const QString& tr, const VexoTextValues& values = {}) const {
        return credits.t(en, tr, values);
    }
    void applyModelSelection(const VexoUnifiedModelRowItem& row) const;
};

namespace AISettingsSections {

UI::View quickPicksCard(const AICard& card);
UI::View allModelsDisclosure(const AICard& card);
UI::View ownKeyAndProviderDisclosure(const AICard& card);
UI::View advancedSettingsDisclosure(const AICard& card);

UI::View modelRow(const AICard& card, const VexoUnifiedModelRowItem& row);
// A component: what `content` reads rebuilds this section alone, and not the rows.
UI::View disclosureCard(const AICard& card, const QString& title, Platform::Published<bool>& isExpanded,
                        UI::View (*content)(const AICard&));
UI::View chip(const QString& text, const QColor& tint);

} // namespace AISettingsSections
