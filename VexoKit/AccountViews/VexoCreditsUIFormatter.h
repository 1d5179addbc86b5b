#pragma once
#include "VexoKit/Texts/VexoLanguage.h"

// Amounts as people read and type them.
namespace VexoCreditsUIFormatter {

QString formatCredits(double value, VexoLanguage language); // 12.5
QString creditsText(double value, VexoLanguage language);   // 12.5 cr
QString formatBytes(qint64 bytes);                          // 1.5 GB; empty for none

struct LimitInput {
    bool valid = false;
    std::optional<double> value; // none: no limit
    bool operator==(const LimitInput&) const = default;
};
LimitInput parseLimitInput(const QString& text); // a comma is a decimal point
QString editableNumberText(std::optional<double> value);

} // namespace VexoCreditsUIFormatter
