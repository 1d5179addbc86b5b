/*
 * Builds the errors of the credits account, each from a factory that fixes its kind and wording.
 * Texts are put into words when the error is made, with the portal's host or the HTTP status
 * filled in for {0}. Callers branch on the kind, while the text is what people read.
 */
#include "VexoKit/Account/VexoCreditsError.h"
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Texts/VexoText.h"

using GatewayAddress::portalHost;

// The amount travels beside the text and is not worded in it; it stays empty when the caller
// doesn't know it.
VexoCreditsError VexoCreditsError::insufficientCredits(std::optional<qint64> availableMicros) {
    VexoCreditsError error(
        Kind::insufficientCredits,
        vexoText("Insufficient PellandOn Credits. Top up at {0} or switch to your own API key / local Ollama.",
                 "PellandOn Krediniz yetersiz. {0} üzerinden kredi yükleyebilir veya kendi API anahtarınıza / yerel "
                 "Ollama'ya geçebilirsiniz.",
                 {portalHost()}));
    error.availableMicros = availableMicros;
    return error;
}

// Status 503 with "busy" reads "HTTP 503: busy"; with an empty message it is just "HTTP 503",
// without the colon.
VexoCreditsError VexoCreditsError::serverError(int status, const QString& message) {
    VexoCreditsError error(Kind::serverError,
                           QStringLiteral("HTTP %1").arg(status) + (message.isEmpty() ? QString() : ": " + message));
    error.status = status;
    return error;
}

// Shares its kind with serverError, so code that handles one handles both. A status of 0 means
// there is none to name and picks the wording without it. The detail stays apart from the text;
// the store writes it to the log only.
VexoCreditsError VexoCreditsError::unreadableAnswer(const QString& detail, int status) {
    VexoCreditsError error(Kind::serverError,
                           status ? vexoText("The server's answer can't be read (HTTP {0}).",
                                             "Sunucunun yanıtı okunamadı (HTTP {0}).", {status})
                                  : vexoText("The server's answer can't be read.", "Sunucunun yanıtı okunamadı."),
                           detail);
    error.status = status;
    return error;
}

VexoCreditsError VexoCreditsError::signInFailed(const QString& reason) { return {Kind::signInFailed, reason}; }

VexoCreditsError VexoCreditsError::invalidGatewayURL() {
    return {Kind::invalidGatewayURL,
            vexoText("Invalid PellandOn API gateway URL.", "Geçersiz PellandOn API geçit adresi.")};
}

VexoCreditsError VexoCreditsError::notSignedIn() {
    return {Kind::notSignedIn,
            vexoText("Connect your {0} account first to use PellandOn Credits.",
                     "PellandOn Kredisi kullanmak için önce {0} hesabınızı bağlayın.", {portalHost()})};
}

// Stands for a token the gateway answered with 401, unlike notSignedIn, where there was no token
// to send.
VexoCreditsError VexoCreditsError::unauthorized() {
    return {Kind::unauthorized,
            vexoText("Your PellandOn session expired. Please reconnect your {0} account.",
                     "PellandOn oturumunuzun süresi doldu. Lütfen {0} hesabınızı yeniden bağlayın.", {portalHost()})};
}

VexoCreditsError VexoCreditsError::signInTimedOut() {
    return {Kind::signInTimedOut,
            vexoText("Browser sign-in timed out. Please try connecting again.",
                     "Tarayıcı bağlantısı zaman aşımına uğradı. Lütfen yeniden bağlanmayı deneyin.")};
}

VexoCreditsError VexoCreditsError::signInCancelled() {
    return {Kind::signInCancelled, vexoText("Sign-in was cancelled.", "Hesap bağlantısı iptal edildi.")};
}
