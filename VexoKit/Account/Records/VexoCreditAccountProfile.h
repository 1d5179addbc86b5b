/*
 * Holds what the gateway tells about the account, keeps the amounts as whole micros, and derives
 * credits and dollars from them on request. fields() ties the members to their JSON names, in an
 * order that matters where one value depends on others. updatingBalance leaves the profile as it
 * is and returns a changed copy.
 */
#pragma once
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Account/Records/VexoAppBudgetStatus.h"
#include "VexoKit/Account/Records/VexoBudgetWarning.h"

// The signed-in account. Money is counted in micros, millionths of a US dollar.
struct VexoCreditAccountProfile {
    std::optional<QString> userId, email, name;
    qint64 balanceMicros = 0, heldMicros = 0, availableMicros = 0;
    // What one credit is worth: at 1000 micros a dollar buys 1000 credits.
    qint64 creditUnitMicros = 1000;
    bool lowBalance = false;
    QString portalUrl = GatewayAddress::defaultPortalURL();
    std::optional<double> lowBalanceThresholdCredits;
    std::optional<QList<VexoAppBudgetStatus>> appBudgets;
    std::optional<VexoAppBudgetStatus> currentAppBudget; // of the application that asked
    std::optional<QList<VexoBudgetWarning>> budgetWarnings;
    bool operator==(const VexoCreditAccountProfile&) const = default;

    double creditsAvailable() const;
    double creditsHeld() const;
    double availableUSD() const;

    // With the balance that came with an AI reply. Dollars go before credits; what is not finite counts as absent.
    VexoCreditAccountProfile updatingBalance(std::optional<double> availableUSD,
                                             std::optional<double> creditsAvailable) const;
    // Neither an absent value nor NaN or an infinity is a figure.
    static bool isFigure(std::optional<double> figure);

    static void fields(auto& f) {
        using Self = VexoCreditAccountProfile;
        f.field("user_id", &Self::userId);
        f.field("email", &Self::email);
        f.field("name", &Self::name);
        f.field("available_micros", &Self::availableMicros);
        f.field("held_micros", &Self::heldMicros);
        // Stands after the two amounts that its function adds up, so that they are read by then.
        f.field("balance_micros", &Self::balanceMicros, [](const Self& self) { return self.heldAndAvailable(); });
        f.field("credit_unit_micros", &Self::creditUnitMicros);
        // A unit of zero or less becomes 1, once the field above has been read.
        f.then([](Self& self) { self.creditUnitMicros = self.unit(); });
        f.field("low_balance", &Self::lowBalance);
        f.field("portal_url", &Self::portalUrl);
        f.field("low_balance_threshold_credits", &Self::lowBalanceThresholdCredits);
        f.field("app_budgets", &Self::appBudgets);
        f.field("current_app_budget", &Self::currentAppBudget);
        f.field("budget_warnings", &Self::budgetWarnings);
    }

private:
    // The conversions divide by this, and the public member can be set without passing through
    // fields(), so the lower bound is applied here again.
    qint64 unit() const { return std::max<qint64>(creditUnitMicros, 1); }
    // Stops at the ends of qint64 instead of wrapping round.
    qint64 heldAndAvailable() const;
};
