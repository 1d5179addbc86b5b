/*
 * Turns the kind and details of a failed provider call into a sentence for the user, in English or
 * Turkish. The constructor fixes the base class's text in the language current at that moment,
 * while localizedDescription() builds it anew from the stored kind and details. Both go through
 * clientErrorText(), so the two can't drift apart in wording.
 */
#include "VexoKit/AI/Chat/VexoAIClientError.h"
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Texts/VexoText.h"

// Without an app name the portal fills {0}; with one the name takes {0} and the portal moves to
// {1}, so the arguments must keep the order of the placeholders in both languages.
static QString budgetText(const QString& app, VexoLanguage language) {
    const QString portal = GatewayAddress::portalHost();
    return app.isEmpty()
               ? vexoText("This app reached its PellandOn credit spending limit. Increase or remove the limit from "
                          "the Credits menu or {0}/en/usage, or switch to your own API key / local Ollama.",
                          "Bu uygulama için belirlediğiniz PellandOn kredi harcama limitine ulaşıldı. Üst çubuktaki "
                          "Kredi menüsünden veya {0}/kullanim sayfasından limiti artırabilir ya da kendi API "
                          "anahtarınıza / yerel Ollama'ya geçebilirsiniz.",
                          {portal}, language)
               : vexoText("{0} reached its PellandOn credit spending limit. Increase or remove the limit from the "
                          "Credits menu or {1}/en/usage, or switch to your own API key / local Ollama.",
                          "{0} için belirlediğiniz PellandOn kredi harcama limitine ulaşıldı. Üst çubuktaki Kredi "
                          "menüsünden veya {1}/kullanim sayfasından limiti artırabilir ya da kendi API anahtarınıza / "
                          "yerel Ollama'ya geçebilirsiniz.",
                          {app, portal}, language);
}

static QString creditsText(VexoLanguage language) {
    const QString portal = GatewayAddress::portalHost();
    return vexoText(
        "Insufficient PellandOn Credits. Top up at {0}/en/credits or switch to your own API key / local Ollama.",
        "PellandOn Krediniz yetersiz. {0}/kredi üzerinden kredi yükleyebilir veya kendi API anahtarınıza / yerel "
        "Ollama'ya geçebilirsiniz.",
        {portal}, language);
}

static QString clientErrorText(VexoAIClientError::Kind kind, const VexoAIClientError::Details& details,
                               VexoLanguage language) {
    using enum VexoAIClientError::Kind;
    const QString message = details.message.value_or(QString());
    // The server's words follow the budget and credit texts in brackets: " no funds " becomes "
    // (no funds)", and blank ones leave no empty pair.
    const QString aside = message.trimmed().isEmpty() ? QString() : QString(" (" + message.trimmed() + ")");
    switch (kind) {
    case appBudgetExceeded: return budgetText(details.app.value_or(QString()).trimmed(), language) + aside;
    case insufficientCredits: return creditsText(language) + aside;
    // Here the message is the text itself, so it is neither trimmed nor bracketed: status 503 with
    // "busy" gives "HTTP 503: busy".
    case httpError: return "HTTP " + QString::number(details.statusCode) + ": " + message;
    case invalidEndpoint: return vexoText("Invalid AI endpoint URL.", "Geçersiz AI uç noktası adresi.", {}, language);
    case missingAPIKey:
        return vexoText("API key or PellandOn credit token is required for this provider.",
                        "Bu sağlayıcı için API anahtarı veya PellandOn kredi jetonu gereklidir.", {}, language);
    // Leaves the switch for the return below, which also gives a value outside the enum a text.
    case emptyResponse: break;
    }
    return vexoText("Provider returned an empty response.", "Sağlayıcı boş yanıt döndürdü.", {}, language);
}

// The base is built before the members, so the text is made from the parameters, which hide the
// members of the same names.
VexoAIClientError::VexoAIClientError(Kind kind, const Details& details)
    : Error(clientErrorText(kind, details, VexoLanguage::current()))
    , kind(kind)
    , details(details) {}

QString VexoAIClientError::localizedDescription(VexoLanguage language) const {
    return clientErrorText(kind, details, language);
}
