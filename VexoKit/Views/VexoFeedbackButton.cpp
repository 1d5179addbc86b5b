/*
 * Makes a button that opens the feedback form in the browser, either as a pill with a title or,
 * for any other style, as a small icon. Both share one action and one hint.
 */
#include "VexoKit/Views/VexoFeedbackButton.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Look/VexoBadge.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

View VexoFeedbackButton(const VexoFeedbackButtonOptions& options) {
    const auto say = [&](const QString& en, const QString& tr) { return vexoText(en, tr, {}, options.language); };
    const QString hint =
        say("Listening to you — Report a bug or share an idea", "Sizi dinliyoruz — Hata bildir veya fikir paylaş");
    const QString symbol = "bubble.left.and.exclamationmark.bubble.right";
    // Copies the options, since a press comes after this function has returned. An address that
    // isn't valid opens nothing.
    const auto open = [options] {
        const QUrl form = VexoFeedbackService::webFeedbackURL(options.appName, options.version, options.kind,
                                                              options.language, options.baseURL);
        if (form.isValid()) openInBrowser(options.desktop, form);
    };

    if (options.style == VexoFeedbackButtonStyle::labeledPill) {
        const QString title = say("Send Feedback & Ideas", "Geri Bildirim & Fikir Gönder");
        return Button(Label(title, symbol).font(TextStyle::Caption, QFont::Medium), open)
            .with(VexoGlassButtonStyle())
            .tooltip(hint);
    }
    // The icon has no words of its own, so the hint also serves as its name.
    const View icon = VexoBadge(Symbol(symbol), VexoGlassTokens::textSecondary, {.size = 10});
    return Button(icon, open, {.name = hint, .focusable = false})
        .with(plainButton(Capsule()))
        .fixedSize()
        .tooltip(hint);
}
