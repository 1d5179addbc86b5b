/*
 * Lays out the wallet that opens from the pill: a header with refresh, then the connected account
 * or an invitation, then the last error. Connected, it stacks the balance, the spending summary,
 * the cap editor, the account buttons and the way to switch accounts. These blocks work on the
 * same store, so a sign-in or a saved cap in one can show in the others. The content scrolls at a
 * fixed width, and its appearing can trigger a refresh.
 */
#include "VexoKit/AccountViews/VexoCreditsWalletPopover.h"
#include "VexoKit/AccountViews/AccountPieces.h"
#include "VexoKit/AccountViews/VexoAppBudgetEditorBlock.h"
#include "VexoKit/AccountViews/VexoAppBudgetSummaryBlock.h"
#include "VexoKit/AccountViews/VexoCreditsAuthBlock.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

// Spinner and button take turns in a slot of fixed size, so the header doesn't shift when a
// refresh starts or ends. With the button gone, a second refresh can't be started from here
// meanwhile.
static View walletHeader(const VexoCreditsContext& context) {
    auto& store = context.store;
    const View refresh =
        *store.isRefreshing
            ? Spinner().with(ControlSize::Mini)
            : VexoSymbolButton("arrow.clockwise", context.t("Refresh", "Yenile"), textSecondary, [&store] {
                  return store.refresh();
              }).font(12);
    return Row(8, {VexoDot(AccountPieces::healthColor(store.healthStatus())),
                   Text(context.t("PellandOn Credits", "PellandOn Kredisi")).font(13.5, QFont::Bold), Spacer(),
                   refresh.size(22, 20)});
}

// Held credits are mentioned only when there are some. The test uses the raw micros and not the
// formatted credits, so even an amount too small for two decimals brings up the text.
static View walletBalance(const VexoCreditsContext& context, const VexoCreditAccountProfile& profile) {
    const QString held = "· " + context.t("Held", "Bloke") + ": " +
                         VexoCreditsUIFormatter::formatCredits(profile.creditsHeld(), context.language());
    const View onHold = Text(held).font(10.5).monospacedDigits().foreground(textSecondary).fixedSize();
    const View owner = Row(6, {AccountPieces::email(profile), profile.heldMicros > 0 ? onHold : View()});
    return VexoWell(Column(4, Leading, {AccountPieces::balance(profile, 22, context.language()), owner}),
                    {.padding = 10});
}

static View portalButton(const VexoCreditsContext& context) {
    return AccountPieces::budgetsButton(context, context.t("Manage in Portal ↗", "Portalda Yönet ↗"));
}

// Unlike the settings card, this shows the spending summary unconditionally, so somebody without a
// budget reads that no cap is configured, right above the editor that sets one.
static View connectedWallet(const VexoCreditsContext& context, const VexoCreditAccountProfile& profile) {
    auto& store = context.store;
    // A second way to refresh besides the header's symbol. Both follow isRefreshing, so this one
    // is disabled while the header spins.
    const View refresh = VexoButton(context.t("Refresh", "Yenile"), {}, [&store] { return store.refresh(); });
    return Group({
        walletBalance(context, profile),
        VexoAppBudgetSummaryBlock(context),
        Divider(borderSubtle),
        VexoAppBudgetEditorBlock(context),
        Divider(borderSubtle),
        VexoFlowLayout(7, 7,
                       {AccountPieces::topUpButton(context, true), portalButton(context),
                        refresh.disabled(*store.isRefreshing), AccountPieces::signOutButton(context)}),
        VexoCreditsAuthBlock(context),
    });
}

// Topping up and the portal are offered before signing in too. The top-up button isn't primary
// here, which leaves that look to the browser sign-in above it; in the connected wallet it is.
static View walletInvitation(const VexoCreditsContext& context) {
    const QString host = GatewayAddress::portalHost();
    const QString invitation = context.t("Connect your {0} account once to share PellandOn AI credits and per-app "
                                         "spending limits across all PellandOn apps.",
                                         "Tek seferde {0} hesabınızı bağlayarak tüm PellandOn uygulamalarında ortak AI "
                                         "kredisi ve uygulama bazlı harcama limiti kullanın.",
                                         {host});
    return Group({
        Text(invitation).font(11.5).foreground(textSecondary),
        VexoCreditsAuthBlock(context),
        Divider(borderSubtle),
        VexoFlowLayout(7, 7, {AccountPieces::topUpButton(context, false), portalButton(context)}),
    });
}

View VexoCreditsWalletPopover(const VexoCreditsContext& context) {
    const View wallet = Component([context] {
        // Read once per build, so that the choice of body and the profile passed to it agree. The
        // keys mark the bodies as different content.
        const auto profile = context.store.connectedProfile();
        return Column(12, Leading,
                      {walletHeader(context),
                       profile ? connectedWallet(context, *profile).key("in") : walletInvitation(context).key("out"),
                       AccountPieces::lastError(context.store)})
            .foreground(textPrimary)
            .padding(14);
    });
    // With everything open it is taller than a small screen.
    return AccountPieces::refreshingIfStale(
        Scroll(wallet).width(352).background(Rectangle().fill(colorFromHex(0x121528, 0.97))), context.store);
}
