/*
 * Builds the feedback sheet from its state: a header, then either the form or, once there is a
 * receipt, the thanks. Each build makes a short-lived FeedbackForm from the options and the state,
 * and its methods return the parts. Fields and cards write into VexoFeedbackSheetState, whose
 * tasks attach screenshots and send the report; their results come back through its published
 * members, which the next build reads.
 */
#include "VexoKit/Views/Feedback/VexoFeedbackSheet.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Views/Feedback/VexoFeedbackSheetState.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Lives only while the sheet is being built, whereas the state outlives it. Handlers that run
// later therefore capture a copy of the form or the state itself, not `this` or a local by
// reference.
struct FeedbackForm {
    VexoFeedbackSheetOptions options;
    VexoFeedbackSheetState& state;

    // Uses the language of the options, not the one in force, so that the words agree with the
    // direction set by mirrored().
    QString say(const QString& en, const QString& tr, const VexoTextValues& values = {}) const {
        return vexoText(en, tr, values, options.language);
    }

    View headerRow() const {
        const auto product = VexoAppIdentity::resolve(options.appName);
        // Escape belongs to this button, so without an onClose there is neither the button nor its
        // shortcut.
        const auto close = [&] {
            return VexoSymbolButton("xmark.circle.fill", say("Close", "Kapat"), textSecondary, options.onClose)
                .shortcut(Qt::Key_Escape, options.onClose);
        };
        return Row(12, Top,
                   {VexoBrandMark(28, product ? VexoBrandMarkStyle::app(*product) : VexoBrandMarkStyle::currentApp()),
                    Column(4, Leading,
                           {Text(say("We continuously improve our programs by listening to you",
                                     "Sizi dinleyerek programlarımızı sürekli geliştiriyoruz"))
                                .font(16, QFont::Bold)
                                .foreground(Qt::white),
                            VexoCaption(say("Spotted a bug in {0}, have a feature wish, or a new app idea? Share your "
                                            "email and an optional screenshot.",
                                            "{0} içinde bir hata mı gördünüz, özellik öneriniz ya da yeni bir program "
                                            "fikriniz mi var? E-postanız ve ekran görüntüsüyle bize yazın.",
                                            {options.appName}))})
                        .fillWidth(Leading),
                    when(bool(options.onClose), close)});
    }

    View kindPicker() const {
        // `kind` is captured by value because the parameter is gone when the card is clicked.
        // Assigning it is enough to move the selection, as each card compares itself with
        // *state.kind when it is built.
        const auto choice = [&](VexoFeedbackKind kind) {
            return VexoSelectableCard(
                {.selected = *state.kind == kind, .padding = 9}, [&state = state, kind] { state.kind = kind; },
                Label(title(kind, options.language), symbolName(kind)).font(TextStyle::Caption, QFont::Medium));
        };
        return VexoCard(
            {VexoField(say("What is this about?", "Konu türü"),
                       Grid({.count = 2}, each(Platform::allCases<VexoFeedbackKind>(), std::identity(), choice)))});
    }

    View textFields() const {
        const QString details = say("Details *", "Detaylar / Fikriniz *");
        // The fields receive the published members themselves, not their values, so that typing
        // reaches what submitFeedback reads. The stars are just part of the labels: nothing is
        // checked here, and a refusal comes back as errorMessage.
        return VexoCard({Row(10, {VexoField(say("Your Email *", "E-posta Adresiniz *"),
                                            say("you@example.com", "siz@example.com"), state.email),
                                  VexoField(say("Name (optional)", "Adınız (opsiyonel)"), say("Optional", "Opsiyonel"),
                                            state.senderName)}),
                         VexoField(say("Short Title *", "Kısa Başlık *"),
                                   say("Summarize in one line…", "Konuyu tek cümlede özetleyin…"), state.subject),
                         VexoField(details, TextArea({}, state.message, {6, 14}, {.name = details}))});
    }

    View tile(const VexoFeedbackSheetState::Attachment& attachment) const {
        // Data that doesn't decode as a picture has a null preview; its tile still shows the size
        // and can be removed.
        const auto picture = [&] {
            return Picture(QPixmap::fromImage(attachment.preview), Qt::KeepAspectRatioByExpanding)
                .size(112, 68)
                .clip(Rounded(8));
        };
        // The id is copied, since `attachment` refers to an element of the very list that the
        // click changes.
        const View remove = VexoSymbolButton("xmark.circle.fill", say("Remove", "Kaldır"), danger,
                                             [&state = state, id = attachment.id()] { state.removeScreenshot(id); });
        // The width of 124 is the picture's 112 plus the padding of 6 on either side.
        return VexoWell(Column(4, Leading,
                               {when(!attachment.preview.isNull(), picture),
                                Row(4, {Text(attachment.screenshot.formattedSize())
                                            .font(TextStyle::Caption2)
                                            .monospaced()
                                            .foreground(textSecondary),
                                        Spacer(), remove})}),
                        {.padding = 6})
            .width(124);
    }

    View screenshots() const {
        // The handlers copy the form, which is gone by the time of a click. The copy still refers
        // to the same state and the same desktop, so both have to outlive the buttons.
        const View buttons =
            Row(8, {VexoButton(say("Paste Clipboard", "Panodan Yapıştır"), "doc.on.clipboard",
                               [form = *this] { return form.state.pasteFromClipboard(form.options.language); }),
                    VexoButton(say("Choose Image…", "Görsel Seç…"), "plus.circle",
                               [form = *this] { return form.state.pickScreenshotsFromDisk(form.options.desktop); })});
        const auto tiles = [&] {
            const View row = Row(10, each(*state.screenshots, &VexoFeedbackSheetState::Attachment::id,
                                          [&](const auto& attachment) { return tile(attachment); }));
            return Scroll({.axes = Qt::Horizontal}, row).fixedSize(false, true);
        };
        // The 5 in the label is plain text and has to be kept in step with
        // VexoFeedbackService::maxScreenshots, which is what hasRoom() checks.
        return VexoCard(
            {VexoSpread(Label(say("Screenshots (optional, up to 5)", "Ekran Görüntüleri (opsiyonel, en fazla 5)"),
                              "photo.on.rectangle.angled")
                            .font(TextStyle::Caption, QFont::DemiBold),
                        buttons),
             when(!state.statusHint->isEmpty(), [&] { return VexoCaption(*state.statusHint); }),
             when(!state.screenshots->isEmpty(), tiles)});
    }

    View actionRow() const {
        // Only the app, version, kind, language and base address go to the web form; texts and
        // screenshots entered here stay behind. The kind is read at the click, so it is the one
        // chosen last.
        const auto openWebForm = [form = *this] {
            const auto& o = form.options;
            const QUrl address =
                VexoFeedbackService::webFeedbackURL(o.appName, o.version, *form.state.kind, o.language, o.baseURL);
            if (address.isValid()) openInBrowser(o.desktop, address);
        };
        const bool isSending = *state.isSubmitting;
        return Row(10, {VexoButton(say("Open in Browser", "Tarayıcıda Aç"), "safari", openWebForm), Spacer(),
                        Text(options.appName + u' ' + options.version.tag())
                            .font(TextStyle::Caption2)
                            .monospaced()
                            .foreground(textSecondary),
                        VexoBusyButton(isSending ? say("Sending…", "Gönderiliyor…")
                                                 : say("Send Feedback", "Geri Bildirimi Gönder"),
                                       {}, {.busy = isSending, .primary = true},
                                       [form = *this] { return form.state.submitFeedback(form.options); })});
    }

    View composerForm() const {
        return Column(14, Leading,
                      {kindPicker(), textFields(), screenshots(),
                       when(!state.errorMessage->isEmpty(), [&] { return VexoNotice(*state.errorMessage, danger); }),
                       actionRow()});
    }

    // `receipt` refers into the state, and sendAnother() empties it there, which brings the form
    // back. The handlers must not hold on to it.
    View receiptCard(const VexoFeedbackReceipt& receipt) const {
        return VexoTitledCard(
            {.title = say("Thank you for sharing!", "Zaman ayırıp yazdığınız için teşekkürler!"),
             .symbol = "checkmark.seal.fill",
             .color = success},
            {Text(receipt.message).font(TextStyle::Callout).foreground(textSecondary),
             Row(10,
                 {VexoBadge(say("Reference", "Takip Kodu") + ": " + receipt.referenceCode, textPrimary, {.size = 11}),
                  when(receipt.attachmentsCount > 0,
                       [&] { return VexoCaption("📷 " + QString::number(receipt.attachmentsCount)); })}),
             Row(8, {VexoButton(say("Send Another Note", "Yeni Bildirim Gönder"), {},
                                [&state = state] { state.sendAnother(); }),
                     Spacer(), when(bool(options.onClose), [&] {
                         return VexoPrimaryButton(say("Done", "Tamam"), {}, options.onClose);
                     })})});
    }
};

} // namespace

View VexoFeedbackSheet(const VexoFeedbackSheetOptions& options) {
    // The options are copied, because the sheet can be built again after the caller's are gone.
    return Component([options](VexoFeedbackSheetState& state) {
        const FeedbackForm form{options, state};
        // The receipt is tested before it is dereferenced: the first star gives the published
        // optional, the second its content.
        const View page = Column(
            16, Leading, {form.headerRow(), *state.receipt ? form.receiptCard(**state.receipt) : form.composerForm()});
        return Layers({VexoGroundBackground(options.palette), Scroll(page.padding(20))})
            .frame({.minWidth = 560, .minHeight = 540})
            .tint(accentColor(options.palette))
            .mirrored(options.language.isRTL());
    });
}
