/*
 * Makes the pages that LoopbackRedirect sends to the browser's tab. Each function chooses the tone
 * and the words in English and Turkish, and page() fills them into one common markup. The pages
 * load nothing from elsewhere, so they need no further request to the short-lived server.
 */
#include "VexoKit/Account/SignIn/SignInPage.h"
#include "VexoKit/Texts/VexoText.h"

using Platform::Http::Reply;

namespace SignInPage {
namespace {

// Ties the HTTP status to the colour of the heading, so that the two agree.
struct Tone {
    int status;
    const char* color;
};
constexpr Tone good{200, "#3ee6a8"}, doubtful{400, "#ffb84d"}, bad{400, "#ff647c"};

// The first place occurs twice, in the title and in the heading, and both are filled. A percent
// sign followed by a digit would be taken for a place anywhere in here, the styles included.
constexpr const char* markup = R"html(<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>%1</title></head>
<body style="font-family:-apple-system,BlinkMacSystemFont,system-ui,sans-serif;background:#0d0e1a;color:#f8fafc;padding:48px;text-align:center;line-height:1.5">
<div style="max-width:460px;margin:0 auto;padding:28px;border-radius:16px;background:rgba(255,255,255,0.06);border:1px solid rgba(255,255,255,0.14)">
<h2 style="color:%2;margin:0 0 12px 0">%1</h2>
<p style="color:rgba(255,255,255,0.78);margin:0">%3</p>
</div>
</body>
</html>)html";

Reply page(Tone tone, const QString& title, const QString& message) {
    // One call fills all places in a single pass; chained calls would also replace a "%3" inside
    // an inserted reason. Title and message are escaped because a reason can come straight from
    // the request.
    const QString html = QString(markup).arg(title.toHtmlEscaped(), QString(tone.color), message.toHtmlEscaped());
    return {.status = tone.status, .contentType = "text/html; charset=utf-8", .body = html.toUtf8()};
}

} // namespace

Reply connected() {
    return page(good, vexoText("✓ PellandOn Account Connected", "✓ PellandOn Hesabı Bağlandı"),
                vexoText("Your shared credits are ready across all PellandOn apps. You can close this browser tab.",
                         "Ortak kredileriniz tüm PellandOn uygulamalarında kullanıma hazır. Bu tarayıcı sekmesini "
                         "kapatabilirsiniz."));
}

// Stands for a failed redemption other than a Files::Error. The actual cause goes to the caller of
// token(), not onto the page.
Reply codeRejected() {
    return page(bad, vexoText("Connection code expired or invalid", "Bağlantı kodu geçersiz veya süresi doldu"),
                vexoText("Please return to your PellandOn app and click Connect again.",
                         "Lütfen PellandOn uygulamanıza dönüp yeniden Bağlan düğmesine tıklayın."));
}

// The code was accepted but writing the token failed, so the page gives the file error's own text.
Reply notSaved(const QString& reason) {
    return page(bad, vexoText("The connection could not be saved", "Bağlantı kaydedilemedi"), reason);
}

// The reason is the portal's description, or the bare error code where it sent none.
Reply declined(const QString& reason) {
    return page(bad, vexoText("Connection declined", "Bağlantı reddedildi"), reason);
}

Reply stateMismatch() {
    return page(bad, vexoText("Connection verification failed", "Bağlantı doğrulanamadı"),
                vexoText("Security state mismatch. Please close this tab and try again.",
                         "Güvenlik durumu uyuşmadı. Bu sekmeyi kapatıp yeniden deneyebilirsiniz."));
}

// Has a tone of its own, as the sign-in goes on waiting after it.
Reply missingCode() {
    return page(doubtful, vexoText("Missing authorization code", "Yetkilendirme kodu eksik"),
                vexoText("You can close this tab and try connecting again.",
                         "Bu sekmeyi kapatıp yeniden bağlanmayı deneyebilirsiniz."));
}

// Also answers requests that come while a code is being redeemed or after the sign-in has ended.
Reply invalidRequest() {
    return page(bad, vexoText("Invalid request", "Geçersiz istek"),
                vexoText("You can close this tab and try again.", "Bu sekmeyi kapatıp yeniden deneyebilirsiniz."));
}

} // namespace SignInPage
