#pragma once
#include <QString>

// Sizes, rates and times as short texts, the same in every language. Units are decimal: 1 KB is 1,000 bytes.
namespace VexoByteFormatter {

QString format(qint64 bytes);              // 1.5 MB
QString formatRate(double bytesPerSecond); // 1.5 MB/s
QString formatDuration(double seconds);    // 05:07, 1:00:00
double savingsPercent(qint64 original, qint64 optimized);
QString csvSafeField(const QString& field); // quoted, and no formula to a spreadsheet

} // namespace VexoByteFormatter
