#pragma once
#include <QString>
#include <optional>

// What one application of the suite may spend and has spent, in credits.
struct VexoAppBudgetStatus {
    QString app;
    std::optional<double> dailyLimitCredits, monthlyLimitCredits;
    double spentTodayCredits = 0, spentMonthCredits = 0;
    std::optional<double> dailyRatio, monthlyRatio; // as the gateway counts; 1 is the cap
    bool nearLimit = false, exceeded = false;
    std::optional<double> lowBalanceThresholdCredits;
    bool operator==(const VexoAppBudgetStatus&) const = default;

    static constexpr double warningRatio = 0.8;

    std::optional<double> effectiveDailyRatio() const {
        return ratio(dailyRatio, spentTodayCredits, dailyLimitCredits);
    }
    std::optional<double> effectiveMonthlyRatio() const {
        return ratio(monthlyRatio, spentMonthCredits, monthlyLimitCredits);
    }
    bool hasAnyLimit() const { return dailyLimitCredits > 0.0 || monthlyLimitCredits > 0.0; }

    static void fields(auto& f) {
        using Self = VexoAppBudgetStatus;
        f.required("app", &Self::app);
        f.field("daily_limit_credits", &Self::dailyLimitCredits);
        f.field("monthly_limit_credits", &Self::monthlyLimitCredits);
        f.field("spent_today_credits", &Self::spentTodayCredits);
        f.field("spent_month_credits", &Self::spentMonthCredits);
        f.field("daily_ratio", &Self::dailyRatio);
        f.field("monthly_ratio", &Self::monthlyRatio);
        f.field("near_limit", &Self::nearLimit);
        f.field("exceeded", &Self::exceeded);
        f.field("low_balance_threshold_credits", &Self::lowBalanceThresholdCredits);
    }

private:
    static std::optional<double> ratio(std::optional<double> given, double spent, std::optional<double> limit) {
        return !given && limit > 0.0 ? spent / *limit : given;
    }
};

// What a person asks for, in credits. None, zero or less is no cap.
struct VexoAppBudgetCaps {
    std::optional<double> dailyLimitCredits, monthlyLimitCredits;
    std::optional<double> lowBalanceThresholdCredits; // none leaves it as it is
};
