/*
 * Works the AI settings card through its visible labels and checks the config it produces. The
 * fixture holds the config, the saved key and a pretend keyring, and show() builds the card on top
 * of them. Clicks and typing go through the card's callbacks into that shared state, from which
 * the card is built again. Answers from the local server arrive later, so tests wait for them
 * before clicking what depends on them.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoKit/AI/CannedServer.h"
#include "Tests/VexoKit/Account/TestAccount.h"
#include "VexoKit/AIViews/VexoAIUnifiedSettingsCard.h"
#include "VexoKit/Look/VexoLook.h"

namespace {

struct AISettingsCard : TestAccount {
    CannedServer server;
    // The order of these members matters: the registry needs the server's address, and the catalog
    // needs both the registry and the server.
    VexoAIModelRegistry registry{folder.path(), server.url("/models.json")};
    VexoAIModelCatalogStore catalog{registry, {server.url(), server.url("/v1")}};
    Platform::Published<VexoAIConfig> config{VexoAIConfig::forProvider(VexoAIProvider::pellandOnCredits)};
    Platform::Published<QString> savedKey;
    bool keyringWorks = false;

    // The tests find widgets by their English labels, so the language is fixed before any card is
    // built.
    AISettingsCard() {
        installVexoLook(VexoProductPalette::deepCobalt);
        VexoLanguage::setCurrent(VexoLanguage::en);
    }
    // Stands in for the keyring. While keyringWorks is false it reports failure and leaves
    // savedKey alone; an empty key clears the saved one.
    QCoro::Task<bool> keep(QString key) {
        if (keyringWorks) savedKey = key;
        co_return keyringWorks;
    }
    QCoro::Task<bool> hasOwnKey() { co_return !savedKey->isEmpty(); }
    Screen show() {
        // A function and not a finished card, so each build reads the config and key as they are
        // at that moment.
        const auto card = [this] {
            return VexoAIUnifiedSettingsCard({.config = *config,
                                              .onChangeConfig = [this](const auto& edit) { config.change(edit); },
                                              .hasSavedAPIKey = !savedKey->isEmpty(),
                                              .onFindOwnKey = [this](const VexoAIConfig&) { return hasOwnKey(); },
                                              .onSaveAPIKey = [this](const QString& key) { return keep(key); },
                                              .onClearAPIKey = [this] { return keep({}); },
                                              .credits = {store, desktop, VexoGlassTokens::accentCyan},
                                              .catalogStore = catalog});
        };
        return Screen(card, {760, 1500});
    }
};

} // namespace

TEST_F(AISettingsCard, AModelIsChosenByTileByRowOrByHand) {
    server.says("/api/tags", R"({"models":[{"name":"mine"}]})");
    Screen screen = show();
    screen.click("Most Capable");
    EXPECT_EQ(config->model, "anthropic/claude-sonnet-4-5");
    EXPECT_TRUE(screen.shows("Active: Claude Sonnet 5.5"));
    // The local models arrive asynchronously. Clicking the local tile earlier could miss "mine",
    // the model expected in the config.
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Ready Locally"); }));
    screen.click("Free (Local)");
    EXPECT_EQ(*config, VexoAIConfig::forProvider(VexoAIProvider::ollamaLocal, {}, "mine"));

    screen.click("Browse & search all models (15 models)");
    // The space and the capitals are deliberate: the search has to find Claude Haiku 4.5
    // regardless of them.
    screen.type("Search models (ChatGPT, Claude, Gemini, free…)", " HAIKU");
    screen.click("Claude Haiku 4.5");
    // A row sets provider and endpoint together with the model. This one uses the openAI provider
    // with an endpoint of its own.
    EXPECT_EQ(*config, (VexoAIConfig{VexoAIProvider::openAI, "https://api.anthropic.com/v1/chat/completions",
                                     "claude-haiku-4-5"}));
    screen.click("Installed");
    // The test has not cleared the search, and the one installed model, "mine", does not contain
    // "haiku".
    EXPECT_TRUE(screen.shows("No models match this filter."));

    screen.click("Advanced settings (Catalog sync & manual endpoint)");
    screen.type("Model ID", "other");
    EXPECT_TRUE(screen.shows("Active: other"));
}

TEST_F(AISettingsCard, AKeyIsCalledSavedOnlyWhenItIs) {
    const QString field = "API Key (Desktop Keyring)";
    Screen screen = show();
    screen.click("Use my own API key / provider (Optional)");
    screen.click("Own API Key");
    screen.type(field, " sk-1 ");
    screen.click("Save Key");
    // The keyring refuses here, so no success may be shown, and the field keeps the text exactly
    // as typed for another try.
    EXPECT_FALSE(screen.shows("API key saved."));
    EXPECT_EQ(screen.widget<QLineEdit>(field)->text(), " sk-1 ");

    keyringWorks = true;
    // The key is not typed again; this saves what the failed attempt left in the field. It is
    // stored trimmed, and the field is emptied only now.
    screen.click("Save Key");
    EXPECT_EQ(*savedKey, "sk-1");
    EXPECT_TRUE(screen.shows("API key saved."));
    EXPECT_EQ(screen.widget<QLineEdit>(field)->text(), "");
    screen.click("Clear");
    EXPECT_TRUE(screen.shows("API key removed."));
    EXPECT_FALSE(screen.shows("Saved securely"));
}

TEST_F(AISettingsCard, TypingOneFieldLeavesTheOthersAsTheyAreByThen) {
    Screen screen = show();
    screen.click("Advanced settings (Catalog sync & manual endpoint)");
    auto *endpoint = screen.widget<QLineEdit>("Endpoint"), *model = screen.widget<QLineEdit>("Model ID");
    // onChangeConfig receives an edit and not a whole config, so the second edit applies to what
    // the first has already changed. A config copied when the card was last drawn would put the
    // old endpoint back.
    endpoint->selectAll();
    endpoint->insert("http://mine/v1"); // the window has no time to be drawn anew between these two
    model->selectAll();
    model->insert("my-model");
    screen.settle();
    EXPECT_EQ(*config, (VexoAIConfig{VexoAIProvider::pellandOnCredits, "http://mine/v1", "my-model"}));
}

TEST_F(AISettingsCard, AQuickPickLeadsToWhatAnswers) {
    // The embedding model is listed first but can't chat, so the local tile has to pass over it
    // and take llama3.2.
    server.says("/api/tags", R"({"models":[{"name":"nomic-embed-text:latest"},{"name":"llama3.2:latest"}]})");
    signIn();
    config = VexoAIConfig::forProvider(VexoAIProvider::openAI);
    Screen screen = show();
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Ready Locally"); }));
    screen.click("Free (Local)");
    EXPECT_EQ(config->model, "llama3.2:latest");
    screen.click("Fast & Economical");
    // Signed in and without a key of their own, the user is moved from openAI to credits.
    EXPECT_EQ(*config, VexoAIConfig::forProvider(VexoAIProvider::pellandOnCredits, {}, "openai/gpt-5-mini"));
    savedKey = "sk-1";
    config = VexoAIConfig::forProvider(VexoAIProvider::ollamaLocal);
    // Lets the card be built again with the new key and provider; the click would otherwise act on
    // the old ones.
    screen.settle();
    screen.click("Fast & Economical");
    EXPECT_EQ(*config, VexoAIConfig::forProvider(VexoAIProvider::openAI, {}, "gpt-6-luna")) << "not paid twice";
    // With the saved key gone, the choice of "Own API Key" alone must keep the tile on openAI.
    savedKey = "";
    screen.click("Use my own API key / provider (Optional)");
    screen.click("Own API Key");
    screen.click("Fast & Economical");
    EXPECT_EQ(*config, VexoAIConfig::forProvider(VexoAIProvider::openAI, {}, "gpt-6-luna")); // before the key is typed
    screen.click("Advanced settings (Catalog sync & manual endpoint)");
    screen.click("Update Model List");
    // The server was given no answer for /models.json, so the update fails. Waiting for isSyncing
    // to drop keeps the text from being read halfway.
    ASSERT_TRUE(screen.waitFor([&] { return !*catalog.isSyncing; }));
    EXPECT_TRUE(screen.text().contains("could not be updated. Never updated"));
}
