/*
 * Puts the account on a card: a header with the health dot, then either the connected account or
 * an invitation to sign in, then the last error. Which body appears depends on the store's
 * connected profile. The error comes last for both, since the sign-in and budget blocks inside
 * don't show the store's failures themselves.
 */
#include "VexoKit/AccountViews/VexoCreditsAndBudgetCard.h"
#include "VexoKit/AccountViews/AccountPieces.h"
#include "VexoKit/AccountViews/VexoAppBudgetEditorBlock.h"
#include "VexoKit/AccountViews/VexoAppBudgetSummaryBlock.h"
#include "VexoKit/AccountViews/VexoCreditsAuthBlock.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

// Asks isSignedIn, whereas the body of the card asks for a profile. While the store is signed in
// but gives no profile, Refresh therefore stands above the invitation, and pressing it is a way to
// ask for the account again.
static View accountHeader(const VexoCreditsContext& context) {
    auto& store = context.store;
    const View title = Text(context.t("1. PellandOn Account (Easiest Way)", "1. PellandOn Hesabı (En Kolay Yol)"));
    const View trailing =
        *store.isSignedIn
            ? VexoBusyButton(context.t("Refresh", "Yenile"), "arrow.clockwise", {.busy = *store.isRefreshing},
                             [&store] { return store.refresh(); })
            : VexoBadge(context.t("Not connected", "Bağlı değil"), textSecondary, {.size = 11, .plain = true});
    return Row(8, {VexoDot(AccountPieces::healthColor(store.healthStatus()), 9),
                   title.font(13.5, QFont::Bold).foreground(textPrimary), Spacer(), trailing.fixedSize()});
}

static View accountBalance(const VexoCreditsContext& context, const VexoCreditAccountProfile& profile) {
    return VexoSpread(
        Column(3, Leading, {AccountPieces::balance(profile, 21, context.language()), AccountPieces::email(profile)}),
        VexoFlowLayout(6, 6,
                       {AccountPieces::topUpButton(context, true),
                        AccountPieces::budgetsButton(context, context.t("Spending ↗", "Harcama Özeti ↗")),
                        AccountPieces::signOutButton(context)}));
}

static View connectedAccount(const VexoCreditsContext& context, const VexoCreditAccountProfile& profile,
                             Published<bool>& showBudgetEditor) {
    // Either one is enough, as the summary can show warnings without a budget. With neither, the
    // summary and its divider are left out, but the limits section below remains, so that a first
    // cap can be set.
    const bool hasSpending = context.store.currentAppBudget() || !context.store.budgetWarnings().isEmpty();
    const View limits =
        Text(context.t("Spending limits & low-balance alerts", "Harcama limiti ve düşük bakiye uyarısı"));
    return Group({
        accountBalance(context, profile),
        when(hasSpending,
             [&] {
                 return Group({Divider(borderSubtle), VexoAppBudgetSummaryBlock(context)});
             }),
        Disclosure(
            limits.font(11.5, QFont::Medium).foreground(textSecondary), showBudgetEditor,
            [&] { return VexoAppBudgetEditorBlock(context).padding({.leading = 14}); }, 12),
    });
}

static View accountInvitation(const VexoCreditsContext& context) {
    const QString invitation =
        context.t("Use all AI models right away with one account — no API keys or technical setup needed.",
                  "API anahtarı veya teknik kurulum gerekmeden tek hesapla tüm AI modellerini hemen kullanın.");
    return Group({Text(invitation).font(12).foreground(textSecondary), VexoCreditsAuthBlock(context)});
}

View VexoCreditsAndBudgetCard(const VexoCreditsContext& context) {
    return Component([context](Published<bool>& showBudgetEditor) {
        const auto profile = context.store.connectedProfile();
        return VexoCard({
            accountHeader(context),
            profile ? connectedAccount(context, *profile, showBudgetEditor).key("in")
                    : accountInvitation(context).key("out"),
            AccountPieces::lastError(context.store),
        });
    });
}
