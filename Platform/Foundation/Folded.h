#pragma once
#include <QString>

namespace Platform {

// For searches and for names in links: however a person types a name, without its case and accents. Turkish has four
// letters i, and which belong together depends on the language: here they are all one.
QString folded(const QString& text);

// In lower case, "İ" keeps its dot as a mark of its own, which no keyboard types: this one is without it.
QString lowered(const QString& text);

} // namespace Platform
