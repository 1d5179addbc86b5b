/*
 * Turns numbers into short texts for display and fields into CSV. Sizes and rates choose a unit by
 * thresholds and share scaled() for the division and the decimals; nothing is stored.
 */
#include "VexoKit/Host/VexoByteFormatter.h"
#include <charconv>
#include <cmath>

namespace VexoByteFormatter {
namespace {

QString scaled(double value, double unit, int decimals, const char* name) {
    char text[400]; // the longest double
    // to_chars() ignores the locale, so the decimal sign is a point everywhere.
    const auto end = std::to_chars(text, text + sizeof text, value / unit, std::chars_format::fixed, decimals).ptr;
    return QString::fromLatin1(text, end - text) + QString::fromLatin1(name);
}

} // namespace

QString format(qint64 bytes) {
    // Negative sizes show as 0 B.
    if (bytes < 1'000) return QStringLiteral("%1 B").arg(std::max<qint64>(bytes, 0));
    if (bytes < 1'000'000) return scaled(double(bytes), 1e3, 1, " KB");
    if (bytes < 1'000'000'000) return scaled(double(bytes), 1e6, 1, " MB");
    if (bytes < 1'000'000'000'000) return scaled(double(bytes), 1e9, 2, " GB");
    return scaled(double(bytes), 1e12, 2, " TB");
}

QString formatRate(double bytesPerSecond) {
    const double rate = bytesPerSecond > 0 ? bytesPerSecond : 0; // also where it is no number
    if (rate < 1e3) return QStringLiteral("%1 B/s").arg(std::llround(rate));
    if (rate < 1e6) return scaled(rate, 1e3, 1, " KB/s");
    if (rate < 1e9) return scaled(rate, 1e6, 1, " MB/s");
    return scaled(rate, 1e9, 2, " GB/s");
}

QString formatDuration(double seconds) {
    // Rounded before it is split, so 59.6 seconds read 01:00 and not 00:60. 3661 seconds give
    // 1:01:01, the hours without a leading zero.
    const qint64 total = std::max<qint64>(std::llround(seconds), 0);
    const auto two = [](qint64 number) { return QStringLiteral("%1").arg(number, 2, 10, QChar(u'0')); };
    const QString rest = two(total / 60 % 60) + u':' + two(total % 60);
    return total < 3600 ? rest : QString::number(total / 3600) + u':' + rest;
}

double savingsPercent(qint64 original, qint64 optimized) {
    // From 200 to 150 is 25; growth from 100 to 150 is -50. An original of zero would divide by
    // zero.
    return original <= 0 ? 0 : (double(original) - double(optimized)) / double(original) * 100;
}

QString csvSafeField(const QString& field) {
    QString text = field;
    if (!field.isEmpty() && QStringView(u"=+-@\t\r").contains(field[0]) && !field.startsWith(QStringLiteral("\r\n")))
        text.prepend(u'\'');
    // Inner quotes are doubled, so a"b is written as "a""b"; the outer ones hold commas and line
    // breaks within the field.
    return u'"' + text.replace(u'"', QStringLiteral("\"\"")) + u'"';
}

} // namespace VexoByteFormatter
