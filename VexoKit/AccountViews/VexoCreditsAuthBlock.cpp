/*
 * Offers sign-in through the browser, with a device code or with a pasted connection code. The
 * store runs the sign-in and publishes its progress: isSigningIn brings up the waiting row,
 * pendingDeviceSignIn the code to copy, pendingConnectURL the button that opens the page again.
 * Kept here are just the open sections, the pasted text and the code last copied. The same
 * controls serve both cases, directly when signed out and behind a disclosure when signed in.
 */
#include "VexoKit/AccountViews/VexoCreditsAuthBlock.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct VexoCreditsAuthUIState : Platform::TaskOwner {
    Published<bool> showOtherOptions, showManualToken, showReconnectOptions;
    Published<QString> manualTokenInput, copiedCode;

    // A refused code leaves the text and the open sections as they are, so it can be corrected and
    // sent again. Success empties the field, so the secret doesn't linger there, and closes the
    // sections, including the one for switching accounts that takes over once signed in.
    QCoro::Task<> saveConnectionCode(VexoCreditsAccountStore& store) {
        if (!co_await store.saveManualToken(*manualTokenInput)) co_return;
        manualTokenInput = QString();
        showManualToken = false;
        showOtherOptions = false;
        showReconnectOptions = false;
    }
};

View quietTitle(const QString& title) { return Text(title).font(11, QFont::Medium).foreground(textSecondary); }

// Nothing is drawn without a page. The click handler holds its own copies of the context and the
// address, because it runs after this function has returned.
View openButton(const VexoCreditsContext& context, const QString& title, const std::optional<QUrl>& page) {
    return when(page.has_value(),
                [&] { return VexoButton(title, {}, [context, page] { openInBrowser(context.desktop, *page); }); });
}

// Disabled during any sign-in, so a second can't be started from here, but it shows itself busy
// only if no device code is pending: in that case the wait belongs to the other method.
View browserButton(const VexoCreditsContext& context) {
    auto& store = context.store;
    return VexoBusyButton(context.t("Sign In via Browser ↗", "Tarayıcı Üzerinden Giriş Yap ↗"), "safari",
                          {.busy = *store.isSigningIn && !*store.pendingDeviceSignIn, .primary = true},
                          [context] { context.store.startOneClickSignIn(context.desktop); })
        .disabled(*store.isSigningIn);
}

View signInProgress(const VexoCreditsContext& context) {
    auto& store = context.store;
    const QString status =
        *store.pendingDeviceSignIn
            ? context.t("Waiting for device approval in browser…", "Tarayıcıda cihaz onayı bekleniyor…")
            : context.t("Complete sign-in in your browser…", "Tarayıcıda oturum açmayı tamamlayın…");
    return VexoSpread(
        Row(8, {Spinner().with(ControlSize::Small), Text(status).font(11).foreground(textSecondary)}),
        Row(8, {openButton(context, context.t("Open Browser ↗", "Tarayıcıda Aç ↗"), *store.pendingConnectURL),
                VexoButton(context.t("Cancel", "İptal"), {}, [&store] { store.cancelPendingSignIn(); })}));
}

// Remembers which code was copied instead of a mere yes or no. After copying AB12 the button says
// "Copied"; when a new sign-in brings CD34 the two differ, and it says "Copy" again.
View deviceCodeRow(const VexoCreditsContext& context, const VexoDeviceSignInStart& codes, Published<QString>& copied) {
    // The code is captured by value, since codes refers to the store's pending sign-in, which can
    // be gone by the time of a click.
    const auto copy = [context, code = codes.userCode, &copied] {
        context.desktop.setClipboardText(code);
        copied = code;
    };
    return VexoFlowLayout(
        8, 8,
        {Text(codes.userCode)
             .font(14, QFont::Bold)
             .monospaced()
             .foreground(context.accentColor)
             .padding(10, 5)
             .background(Rounded(8).fill(surface2)),
         VexoButton(*copied == codes.userCode ? context.t("Copied", "Kopyalandı") : context.t("Copy", "Kopyala"), {},
                    copy),
         openButton(context, context.t("Open ↗", "Aç ↗"), codes.verificationPage())});
}

// Enter and the Save button run the same task. The text is masked like a password, and the button
// stays disabled while there is nothing but spaces.
View connectionCodeRow(const VexoCreditsContext& context, VexoCreditsAuthUIState& state) {
    const QString host = GatewayAddress::portalHost();
    const auto save = [&state, &store = context.store] { return state.saveConnectionCode(store); };
    const QString placeholder = context.t("Paste pln_… from {0}", "pln_… yapıştırın: {0}", {host});
    const QString name = context.t("Paste the connection code", "Bağlantı kodunu yapıştırın");
    const View field = TextField(placeholder, state.manualTokenInput, {.onSubmit = save, .masked = true, .name = name});
    return Row(6, {vexoGlassInputField(field.font(11), 8, 8, 6),
                   VexoTaskButton(context.t("Save", "Kaydet"), {}, save, {.primary = true})
                       .disabled(state.manualTokenInput->trimmed().isEmpty())});
}

// The device button is blocked while a sign-in is under way. The connection code isn't, so it can
// still be pasted when the browser route gets stuck.
View otherSignInOptions(const VexoCreditsContext& context, VexoCreditsAuthUIState& state) {
    const View device = VexoButton(context.t("Device Code", "Cihaz Koduyla Bağlan"), "qrcode", [context] {
                            context.store.startDeviceSignIn(context.desktop);
                        }).disabled(*context.store.isSigningIn);
    const View pasted = Button(context.t("Connection Code", "Bağlantı Kodu Gir"), "key.fill", [&state] {
                            state.showManualToken = !*state.showManualToken;
                        }).with(VexoGlassButtonStyle(*state.showManualToken));
    return Column(8, Leading, {VexoFlowLayout(7, 7, {device, pasted}), when(*state.showManualToken, [&] {
                                   return connectionCodeRow(context, state);
                               })});
}

View signInControls(const VexoCreditsContext& context, VexoCreditsAuthUIState& state) {
    // A reference into the store, read only while the view is being built; the row below copies
    // what its buttons need later.
    const auto& codes = *context.store.pendingDeviceSignIn;
    return Column(8, Leading,
                  {browserButton(context), when(*context.store.isSigningIn, [&] { return signInProgress(context); }),
                   when(codes.has_value(), [&] { return deviceCodeRow(context, *codes, state.copiedCode); }),
                   Disclosure(quietTitle(context.t("Other sign-in options (Device Code, Connection Code)",
                                                   "Diğer giriş yöntemleri (Cihaz Kodu, Bağlantı Kodu)")),
                              state.showOtherOptions, [&] { return otherSignInOptions(context, state); })});
}

} // namespace

View VexoCreditsAuthBlock(const VexoCreditsContext& context) {
    // Signed in, the controls stay folded away so that they don't compete with the account itself.
    return Component([context](VexoCreditsAuthUIState& state) {
        if (!*context.store.isSignedIn) return signInControls(context, state);
        return Disclosure(quietTitle(context.t("Switch Account", "Hesap Değiştir")), state.showReconnectOptions,
                          [&] { return signInControls(context, state); })
            // The browser's window closes a popover: whoever comes back finds the code without looking for it.
            .onAppear([&state, &store = context.store] {
                // Also folds the section when no device code is pending, whatever it was before.
                state.showReconnectOptions = store.pendingDeviceSignIn->has_value();
            });
    });
}
