/*
 * Lets a person choose between credits, a key of their own and local Ollama, and shows what
 * belongs to that choice below the tiles. A tile click sets the model filter and asks the
 * application for a fresh configuration. Key changes are tasks of the application; followKeyChange
 * waits for them and then updates the typed text and the message in the shared state. The section
 * learns from hasSavedAPIKey that a key exists, and isn't given the key itself.
 */
#include "VexoKit/AIViews/AISettingsSections.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AISettingsSections {

using KeyFeedback = VexoAIUnifiedSettingsUIState::KeyFeedback;

// Moves the model list's filter along with the provider, even when the tile clicked is the one
// already chosen; only the configuration is left alone in that case.
static void selectProvider(const AICard& card, VexoAIProvider provider) {
    using enum VexoAIModelFilterCategory;
    // "Installed" is used once local models have been discovered. Until then the filter is
    // "Local".
    const auto onThisComputer = card.catalogStore.discoveredLocalModels->isEmpty() ? local : installed;
    card.state.selectedCategory = provider == VexoAIProvider::pellandOnCredits ? pellandOn
                                  : provider == VexoAIProvider::openAI         ? cloud
                                                                               : onThisComputer;
    // A message about a key belongs to what was done before, so it goes at a change of provider.
    card.state.apiKeyFeedback = KeyFeedback::none;
    if (card.config.provider == provider) return; // what was typed for it stays
    // The whole configuration is replaced, not just the provider: an endpoint or model kept from
    // the old provider would send requests to the wrong place.
    card.onChangeConfig([provider](VexoAIConfig& config) { config = VexoAIConfig::forProvider(provider); });
}

// What was typed stays until the application has done as it was asked.
static QCoro::Task<> followKeyChange(VexoAIUnifiedSettingsUIState& state, QCoro::Task<bool> change, KeyFeedback done) {
    // Cleared before the wait, so that an earlier "saved" isn't read as the answer to this
    // request. `state` is used again after the wait and has to live until then.
    state.apiKeyFeedback = KeyFeedback::none;
    // On a refusal the message stays at none, since the application reports the failure itself.
    if (!co_await change) co_return;
    // This also follows a removal, so a half-typed key goes with the stored one. With the field
    // empty, the save button is disabled again.
    state.apiKeyInput = QString();
    state.apiKeyFeedback = done;
}

static View providerTile(const AICard& card, VexoAIProvider provider, const QString& title, const QString& subtitle,
                         const QString& icon) {
    const bool selected = card.config.provider == provider;
    const View marks = Row(6, {Symbol(icon), Spacer(), when(selected, [] { return Symbol("checkmark.circle.fill"); })});
    return VexoSelectableCard(
        {.selected = selected, .padding = 10}, [card, provider] { selectProvider(card, provider); },
        Column(4, Leading,
               {marks.font(12).foreground(selected ? card.credits.accentColor : textSecondary),
                Text(title).font(12, QFont::DemiBold).foreground(textPrimary), VexoCaption(subtitle)})
            .lineLimit(1));
}

// The field is filled from what is typed and not from the keyring. That a key is stored shows only
// in the placeholder, the badge and the clear button.
static View keyEntry(const AICard& card) {
    auto& state = card.state;
    const QString label = card.t("API Key (Desktop Keyring)", "API Anahtarı (Masaüstü Anahtarlığı)");
    const QString placeholder = card.hasSavedAPIKey
                                    ? card.t("Saved in the keyring — enter a new key to replace…",
                                             "Anahtarlıkta kayıtlı — değiştirmek için yeni anahtar girin…")
                                    : "sk-…";
    // The text is read and trimmed when saving starts, not when the view is built. The
    // application's function is copied, so the handler doesn't depend on this card.
    const auto save = [&state, store = card.onSaveAPIKey] {
        return followKeyChange(state, store(state.apiKeyInput->trimmed()), KeyFeedback::saved);
    };
    // The same trimmed test governs both the Enter key and the button, so a field of nothing but
    // spaces can't be saved either way.
    const bool isEmpty = state.apiKeyInput->trimmed().isEmpty();
    // onClearAPIKey may be empty, and calling an empty std::function throws. This handler is
    // therefore given only to the button below, which is shown when the function exists.
    const auto clear = [&state, remove = card.onClearAPIKey] {
        return followKeyChange(state, remove(), KeyFeedback::removed);
    };
    // Removal is a success too and has the same colour as saving; failures have no wording here.
    const KeyFeedback feedback = *state.apiKeyFeedback;
    return Column(6, Leading,
                  {Row(6, {Text(label).font(11.5, QFont::DemiBold).foreground(textSecondary), Spacer(),
                           when(card.hasSavedAPIKey,
                                [&] {
                                    return VexoBadge(card.t("Saved securely", "Güvenle kayıtlı"), success,
                                                     {.symbol = "checkmark.shield.fill", .size = 10, .plain = true});
                                })}),
                   Row(8, {TextField(placeholder, state.apiKeyInput,
                                     {.onSubmit = isEmpty ? Action() : save, .masked = true, .name = label}),
                           VexoTaskButton(card.t("Save Key", "Kaydet"), {}, save, {.primary = true}).disabled(isEmpty),
                           when(card.hasSavedAPIKey && card.onClearAPIKey,
                                [&] { return VexoTaskButton(card.t("Clear", "Temizle"), {}, clear); })}),
                   when(feedback != KeyFeedback::none, [&] {
                       return Text(feedback == KeyFeedback::saved ? card.t("API key saved.", "API anahtarı kaydedildi.")
                                                                  : card.t("API key removed.", "API anahtarı silindi."))
                           .font(11)
                           .foreground(success);
                   })});
}

// Signing in happens in the account card higher up, so this only says which of the two states
// holds.
static View creditsHint(const AICard& card) {
    if (*card.credits.store.isSignedIn)
        return VexoNotice(card.t("Connected automatically with your PellandOn account.",
                                 "PellandOn hesabınızla otomatik olarak çalışır."),
                          success, {.symbol = "checkmark.seal.fill"});
    return VexoNotice(card.t("Sign in to PellandOn above — no separate API key needed.",
                             "Yukarıdan PellandOn hesabınıza giriş yapın — ayrıca API anahtarı gerekmez."),
                      card.credits.accentColor, {.symbol = "info.circle"});
}

static View providerChoice(const AICard& card) {
    using enum VexoAIProvider;
    const View introduction = VexoCaption(
        card.t("Choose whether to use PellandOn Credits, your own API key, or local Ollama.",
               "PellandOn kredisi yerine kendi API anahtarınızı veya yerel Ollama motorunu seçebilirsiniz."));
    // std::function converts to bool only explicitly, hence the cast.
    const View connect = when(bool(card.onConnectLocalAIGateway), [&] {
        return VexoButton(card.t("Connect VexoAI", "VexoAI Bağla"), "bolt.fill", card.onConnectLocalAIGateway);
    });
    // The mark on a tile comes from the configuration, not from the click, so it moves only when
    // the application has taken the change.
    const View tiles =
        VexoCardGrid({providerTile(card, pellandOnCredits, card.t("PellandOn Credits", "PellandOn Kredisi"),
                                   GatewayAddress::portalHost(), "sparkles"),
                      providerTile(card, openAI, card.t("Own API Key", "Kendi Anahtarım"),
                                   card.t("OpenAI / Compatible", "OpenAI / Uyumlu"), "key.fill"),
                      providerTile(card, ollamaLocal, card.t("Local Ollama", "Yerel Ollama"),
                                   card.t("Free · Offline", "Ücretsiz · Çevrimdışı"), "desktopcomputer")},
                     130, 8);
    // The key field belongs to openAI and the sign-in hint to credits. Local Ollama needs neither,
    // so nothing follows the tiles.
    const VexoAIProvider provider = card.config.provider;
    return Column(11, Leading,
                  {VexoSpread(introduction, connect), tiles,
                   when(provider == openAI,
                        [&] {
                            return Group({Divider(borderSubtle), keyEntry(card)});
                        }),
                   when(provider == pellandOnCredits, [&] { return creditsHint(card); })});
}

View ownKeyAndProviderDisclosure(const AICard& card) {
    const QString title =
        card.t("Use my own API key / provider (Optional)", "Kendi API anahtarımı kullanmak istiyorum (İsteğe bağlı)");
    return disclosureCard(card, title, card.state.showOwnKeySection, providerChoice);
}

} // namespace AISettingsSections
