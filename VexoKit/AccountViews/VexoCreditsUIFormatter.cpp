/*
 * Turns credits and sizes into text for display, and typed limits into numbers and back.
 */
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include <cmath>

namespace VexoCreditsUIFormatter {

// Half a hundredth: anything closer to a whole number would show .00 at two decimals.
static bool isNearlyWhole(double value) { return std::abs(value - std::round(value)) < 0.005; }

QString formatCredits(double value, VexoLanguage language) {
    if (!std::isfinite(value) || value <= 0) value = 0;
    const QLocale locale = language.locale();
    if (value >= 100 || isNearlyWhole(value)) return locale.toString(std::nearbyint(value), 'f', 0);
    const long hundredths = std::lrint(value * 100);
    return locale.toString(double(hundredths) / 100, 'f', hundredths % 10 == 0 ? 1 : 2);
}

QString creditsText(double value, VexoLanguage language) {
    return formatCredits(value, language) + u' ' + vexoText("cr", "kr", {}, language);
}

QString formatBytes(qint64 bytes) {
    if (bytes <= 0) return {};
    const double megabytes = double(bytes) / (1 << 20);
    return megabytes >= 1024 ? QString::asprintf("%.1f GB", megabytes / 1024) : QString::asprintf("%.0f MB", megabytes);
}

// People type the digits and the gaps that they are shown, which differ between languages.
LimitInput parseLimitInput(const QString& text) {
    QString number;
    for (const QChar character : text) {
        if (character.isSpace() || character == u'٬') continue;
        const bool isPoint = character == u',' || character == u'٫';
        number += isPoint ? QChar(u'.') : character.isDigit() ? QChar(u'0' + character.digitValue()) : character;
    }
    if (number.isEmpty()) return {.valid = true};
    bool isNumber = false;
    const double value = number.toDouble(&isNumber);
    if (!isNumber || !std::isfinite(value) || value < 0) return {};
    return {.valid = true, .value = value > 0 ? std::optional(value) : std::nullopt};
}

QString editableNumberText(std::optional<double> value) {
    if (!value || !std::isfinite(*value) || *value <= 0) return {};
    return QString::number(*value, 'f', isNearlyWhole(*value) ? 0 : 2);
}

} // namespace VexoCreditsUIFormatter
