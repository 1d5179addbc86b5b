#include "VexoKit/AI/Chat/VexoAIClientError.h"
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Texts/VexoText.h"

static QString budgetText(const QString& app, VexoLanguage language) {
    const QString portal = GatewayAddress::portalHost();
    return vexoText((app.isEmpty() ? "This app" : app) +
                        " reached its PellandOn credit spending limit. Increase or remove the limit from the Credits "
                        "menu or " +
                        portal + "/en/usage, or switch to your own API key / local Ollama.",
                    (app.isEmpty() ? "Bu uygulama" : app) +
                        " için belirlediğiniz PellandOn kredi harcama limitine ulaşıldı. Üst çubuktaki Kredi "
                        "menüsünden veya " +
                        portal +
                        "/kullanim sayfasından limiti artırabilir ya da kendi API anahtarınıza / yerel Ollama'ya "
                        "geçebilirsiniz.",
                    {}, language);
}

static QString creditsText(VexoLanguage language) {
    const QString portal = GatewayAddress::portalHost();
    return vexoText("Insufficient PellandOn Credits. Top up at " + portal +
                        "/en/credits or switch to your own API key / local Ollama.",
                    "PellandOn Krediniz yetersiz. " + portal +
                        "/kredi üzerinden kredi yükleyebilir veya kendi API anahtarınıza / yerel Ollama'ya "
                        "geçebilirsiniz.",
                    {}, language);
}

static QString clientErrorText(VexoAIClientError::Kind kind, const VexoAIClientError::Details& details,
                               VexoLanguage language) {
    using enum VexoAIClientError::Kind;
    const QString message = details.message.value_or(QString());
    const QString aside = message.trimmed().isEmpty() ? QString() : QString(" (" + message.trimmed() + ")");
    switch (kind) {
    case appBudgetExceeded: return budgetText(details.app.value_or(QString()).trimmed(), language) + aside;
    case insufficientCredits: return creditsText(language) + aside;
    case httpError: return "HTTP " + QString::number(details.statusCode) + ": " + message;
    case invalidEndpoint: return vexoText("Invalid AI endpoint URL.", "Geçersiz AI uç noktası adresi.", {}, language);
    case missingAPIKey:
        return vexoText("API key or PellandOn credit token is required for this provider.",
                        "Bu sağlayıcı için API anahtarı veya PellandOn kredi jetonu gereklidir.", {}, language);
    case emptyResponse: break;
    }
    return vexoText("Provider returned an empty response.", "Sağlayıcı boş yanıt döndürdü.", {}, language);
}

VexoAIClientError::VexoAIClientError(Kind kind, const Details& details)
    : Error(clientErrorText(kind, details, VexoLanguage::current()))
    , kind(kind)
    , details(details) {}

QString VexoAIClientError::localizedDescription(VexoLanguage language) const {
    return clientErrorText(kind, details, language);
}
