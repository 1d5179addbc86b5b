/*
 * Turns the account's micros into credits and dollars, and makes a new profile when a fresh
 * balance arrives. Figures are rounded and kept within range on their way in, so later sums work
 * on whole micros.
 */
#include "VexoKit/Account/Records/VexoCreditAccountProfile.h"
#include <cmath>

namespace {

constexpr double microsPerDollar = 1'000'000;
constexpr double usualLowBalanceCredits = 2000;
using MicrosRange = std::numeric_limits<qint64>;

qint64 spendableMicros(double micros) {
    // Below zero becomes 0. As a double the maximum rounds up to 2^63, which no qint64 holds,
    // hence ">=": llround has no usable result from there on.
    return micros >= double(MicrosRange::max()) ? MicrosRange::max() : std::llround(std::max(micros, 0.0));
}

} // namespace

double VexoCreditAccountProfile::creditsAvailable() const { return double(availableMicros) / double(unit()); }
double VexoCreditAccountProfile::creditsHeld() const { return double(heldMicros) / double(unit()); }
double VexoCreditAccountProfile::availableUSD() const { return double(availableMicros) / microsPerDollar; }

qint64 VexoCreditAccountProfile::heldAndAvailable() const {
    qint64 sum = 0;
    if (!qAddOverflow(heldMicros, availableMicros, &sum)) return sum;
    // A sum overflows only if both parts have the same sign, so one of them tells which end was
    // passed.
    return heldMicros > 0 ? MicrosRange::max() : MicrosRange::min();
}

bool VexoCreditAccountProfile::isFigure(std::optional<double> figure) { return figure && std::isfinite(*figure); }

VexoCreditAccountProfile VexoCreditAccountProfile::updatingBalance(std::optional<double> dollars,
                                                                   std::optional<double> credits) const {
    if (!isFigure(dollars) && !isFigure(credits)) return *this;
    VexoCreditAccountProfile updated = *this;
    updated.creditUnitMicros = unit();
    updated.availableMicros =
        spendableMicros(isFigure(dollars) ? *dollars * microsPerDollar : *credits * double(unit()));
    updated.balanceMicros = updated.heldAndAvailable();
    // Reads the amount just set: 1.5 dollars are 1,500,000 micros, at 1000 a credit 1500 credits,
    // and low without a threshold of the account's own.
    updated.lowBalance = updated.availableMicros == 0 ||
                         updated.creditsAvailable() < lowBalanceThresholdCredits.value_or(usualLowBalanceCredits);
    return updated;
}
