/*
 * Builds the small views that account screens share: the balance, the address, the last error and
 * the buttons for top-up, budgets and signing out. They take their figures from the profile or the
 * store, and the buttons call back into the store when pressed.
 */
#include "VexoKit/AccountViews/AccountPieces.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace AccountPieces {

QColor healthColor(VexoCreditsHealthStatus health) {
    switch (health) {
    case VexoCreditsHealthStatus::healthy: return success;
    case VexoCreditsHealthStatus::warning: return warning;
    case VexoCreditsHealthStatus::critical: return danger;
    // Leaves the switch for the neutral colour below, which also serves a value outside the
    // enumeration.
    case VexoCreditsHealthStatus::disconnected: break;
    }
    return textSecondary;
}

View balance(const VexoCreditAccountProfile& profile, double size, VexoLanguage language) {
    const QString credits = VexoCreditsUIFormatter::creditsText(profile.creditsAvailable(), language);
    // A negative balance shows as $0.00, and two decimals are always written, so 12.3 gives "≈
    // $12.30".
    const QString dollars = "≈ $" + QString::number(std::max(0.0, profile.availableUSD()), 'f', 2);
    return Row(8, FirstBaseline,
               {Text(credits).font(size, QFont::Bold).foreground(textPrimary),
                Text(dollars).font(12).foreground(textSecondary)})
        .monospacedDigits()
        .lineLimit(1);
}

View email(const VexoCreditAccountProfile& profile) {
    // A missing address and an empty one both give an empty view.
    if (profile.email.value_or(QString()).isEmpty()) return {};
    return Text(*profile.email).font(11.5).foreground(textSecondary).lineLimit(1).truncation(Qt::ElideMiddle);
}

View lastError(const VexoCreditsAccountStore& store) {
    const QString text = store.lastError->value_or(QString());
    // A server's own words may be many.
    return when(!text.isEmpty(), [&] { return VexoNotice(text, danger).lineLimit(10); });
}

View topUpButton(const VexoCreditsContext& context, bool primary) {
    // The context is captured by value, as the press comes after this function has returned. The
    // page's language is read at the press, the caption's when the button is built.
    return (primary ? VexoPrimaryButton : VexoButton)(context.t("Top Up ↗", "Kredi Yükle ↗"), {}, [context] {
        context.store.openTopUpPage(context.desktop, context.language());
    });
}

View budgetsButton(const VexoCreditsContext& context, const QString& title) {
    return VexoButton(title, {}, [context] { context.store.openBudgetsPage(context.desktop, context.language()); });
}

View signOutButton(const VexoCreditsContext& context) {
    return VexoButton(context.t("Sign Out", "Çıkış"), {}, [context] { return context.store.signOut(); });
}

View refreshingIfStale(const View& view, VexoCreditsAccountStore& store) {
    // The view's stop token is ignored, so a view that goes away does not end a refresh others may
    // be waiting for. The store is held by reference and must outlive the view.
    return view.task([&store](std::stop_token) { return store.refreshIfStale(); });
}

} // namespace AccountPieces
