/*
 * Draws what the application has spent against its caps: a header with a verdict, one row for
 * today and one for the month, and the warnings below. The budget and the warnings come separately
 * from the store, so warnings are listed even when there is no budget. Badges follow the flags of
 * the budget, while the rows colour their bars by the ratios they are given.
 */
#include "VexoKit/AccountViews/VexoAppBudgetSummaryBlock.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include <cmath>

using namespace UI;
using namespace VexoGlassTokens;
using VexoCreditsUIFormatter::creditsText;
using VexoCreditsUIFormatter::formatCredits;

static View VexoCompactProgressBar(double ratio, const QColor& tint) {
    return ProgressBar(ratio).with(ControlSize::Small).tint(tint);
}

// Gives a plain amount when there is no cap, otherwise amount, cap, percentage and a bar. With
// 12.5 spent of 50 and a ratio of 0.25 the English text is "12.5 / 50 cr (25%)".
static View spendRow(const VexoCreditsContext& context, const QString& label, double spent, std::optional<double> limit,
                     std::optional<double> effectiveRatio) {
    const VexoLanguage language = context.language();
    const auto line = [&](const View& amount) {
        return Row(6, {Text(label), Spacer(), amount.monospacedDigits()}).font(11).foreground(textSecondary);
    };
    // An empty optional compares as less than any number, so this one test catches a missing cap
    // as well as zero, a negative one and NaN. Past it, limit can be dereferenced.
    if (!(limit > 0.0)) return line(Text(creditsText(spent, language) + " · " + context.t("No cap", "Limitsiz")));

    const double ratio = effectiveRatio.value_or(0);
    // The clamp keeps the number short and within what lround can return: a ratio of 12.5 shows as
    // 999%, not 1250%.
    const long percent = std::lround(std::clamp(ratio * 100, -999.0, 999.0));
    const QString amount =
        QString("%1 / %2 (%3%)")
            .arg(formatCredits(spent, language), creditsText(*limit, language), QString::number(percent));
    // Judged by the ratio and not by the rounded percentage: at 0.996 the text already says 100%,
    // but the bar doesn't turn to the danger colour before 1.
    const QColor tint = ratio >= 1 ? danger : ratio >= VexoAppBudgetStatus::warningRatio ? warning : success;
    return Column(
        4, Leading,
        {line(Text(amount).weight(QFont::Medium).foreground(textPrimary)), VexoCompactProgressBar(ratio, tint)});
}

static View spendRows(const VexoCreditsContext& context, const VexoAppBudgetStatus& budget) {
    return Group({spendRow(context, context.t("Today", "Bugün"), budget.spentTodayCredits, budget.dailyLimitCredits,
                           budget.effectiveDailyRatio()),
                  spendRow(context, context.t("This Month", "Bu Ay"), budget.spentMonthCredits,
                           budget.monthlyLimitCredits, budget.effectiveMonthlyRatio())});
}

// A budget that has both flags set gets the stronger badge alone, because exceeded is asked first.
// With neither set there is no badge.
static View capVerdict(const VexoCreditsContext& context, const VexoAppBudgetStatus& budget) {
    const VexoBadgeOptions look{.size = 10, .plain = true};
    if (budget.exceeded) return VexoBadge(context.t("Cap Reached", "Limit Doldu"), danger, look);
    return when(budget.nearLimit, [&] { return VexoBadge(context.t("Near Cap", "Limite Yakın"), warning, look); });
}

static View warningRow(const VexoBudgetWarning& entry) {
    return entry.isCritical() ? VexoNotice(entry.message, danger, {.symbol = "exclamationmark.octagon.fill"})
                              : VexoNotice(entry.message, warning);
}

View VexoAppBudgetSummaryBlock(const VexoCreditsContext& context) {
    return Component([context] {
        const QString app = context.store.currentAppName();
        const auto budget = context.store.currentAppBudget();
        const auto warnings = context.store.budgetWarnings();
        // The verdict is built in a lambda so that the budget isn't dereferenced before it is
        // known to exist.
        const View header = Row(6, {Symbol("gauge.with.dots.needle.33percent").font(11).foreground(textSecondary),
                                    Text(context.t("{0} Spending", "{0} Harcaması", {app}))
                                        .font(11.5, QFont::DemiBold)
                                        .foreground(textPrimary),
                                    Spacer(), when(budget.has_value(), [&] { return capVerdict(context, *budget); })});
        const QString noCap =
            context.t("No spending cap configured for {0} yet.", "{0} için henüz harcama limiti tanımlanmadı.", {app});
        return Column(8, Leading,
                      {header, budget ? spendRows(context, *budget) : Text(noCap).font(11).foreground(textSecondary),
                       when(!warnings.isEmpty(),
                            [&] { return Column(5, Leading, each(warnings, &VexoBudgetWarning::id, warningRow)); })});
    });
}
