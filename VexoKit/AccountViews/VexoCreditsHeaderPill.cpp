/*
 * Draws the account as a small capsule whose click opens or closes the wallet popover. Label,
 * tooltip and colours are read from the store inside the component, and the whole is wrapped so
 * that appearing can trigger a refresh.
 */
#include "VexoKit/AccountViews/VexoCreditsHeaderPill.h"
#include "VexoKit/AccountViews/AccountPieces.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/AccountViews/VexoCreditsWalletPopover.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

static QString pillLabel(const VexoCreditsContext& context) {
    const auto profile = context.store.connectedProfile();
    return profile ? VexoCreditsUIFormatter::creditsText(profile->creditsAvailable(), context.language())
                   : context.t("Credits", "Kredi");
}

// Names the balance and the email, or the portal's host if the profile has no email, and adds the
// first warning alone: "12.5 cr · host — message". The warnings in full are in the wallet.
static QString tooltipText(const VexoCreditsContext& context) {
    const QString host = GatewayAddress::portalHost();
    const auto profile = context.store.connectedProfile();
    if (!profile)
        return context.t("Connect your {0} shared credits wallet", "{0} ortak kredi cüzdanınızı bağlayın", {host});
    const QString account = pillLabel(context) + " · " + profile->email.value_or(host);
    const auto warnings = context.store.budgetWarnings();
    return warnings.isEmpty() ? account : account + " — " + warnings.first().message;
}

// The dot carries the health colour at all times. The badge takes it on, and gains a triangle,
// when there is a warning or alert; otherwise it stays in the secondary text colour.
static View pillCapsule(const VexoCreditsContext& context) {
    const QColor color = AccountPieces::healthColor(context.store.healthStatus());
    const bool warns = context.store.hasWarningOrAlert();
    return VexoBadge(Group({VexoDot(color, 7), Text(pillLabel(context)).monospacedDigits().foreground(textPrimary),
                            when(warns, [] { return Symbol("exclamationmark.triangle.fill").font(10); })}),
                     warns ? color : textSecondary, {.size = 11.5, .plain = true});
}

View VexoCreditsHeaderPill(const VexoCreditsContext& context) {
    const View pill = Component([context](Published<bool>& isPopoverPresented) {
        return Button(pillCapsule(context), [&] { isPopoverPresented = !*isPopoverPresented; })
            .with(plainButton(Capsule()))
            .fixedSize()
            .tooltip(tooltipText(context))
            .popover(isPopoverPresented, [context] { return VexoCreditsWalletPopover(context); });
    });
    return AccountPieces::refreshingIfStale(pill, context.store);
}
