#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AI/Catalog/VexoAIModelCatalogStore.h"
#include "VexoKit/AI/VexoAIConfig.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// The application keeps the configuration and the key; the card only asks it to change them.
struct VexoAISettings {
    VexoAIConfig config;
    // Edits the configuration as it is by then, which may be newer than the one shown.
    std::function<void(const std::function<void(VexoAIConfig&)>& edit)> onChangeConfig;
    bool hasSavedAPIKey = false; // for the server in force
    // Whether a key of one's own is kept for such a server. It asks the keyring, so it is called only by a click.
    std::function<QCoro::Task<bool>(const VexoAIConfig& config)> onFindOwnKey = {};
    // Saving and clearing answer whether it was done, and tell of a failure themselves.
    std::function<QCoro::Task<bool>(QString key)> onSaveAPIKey;
    std::function<QCoro::Task<bool>()> onClearAPIKey = {}; // without it there is no button for that
    std::function<void()> onConnectLocalAIGateway = {};    // without it there is no button for that
    VexoCreditsContext credits;                            // with the card's accent and language
    VexoAIModelCatalogStore& catalogStore;
};

// Everything about AI in an application's settings: the account, the model, one's own key.
UI::View VexoAIUnifiedSettingsCard(const VexoAISettings& settings);
