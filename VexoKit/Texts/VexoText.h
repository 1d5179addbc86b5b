#pragma once
#include "VexoKit/Texts/VexoLanguage.h"
#include <concepts>

// A name or a number in a text.
struct VexoTextValue : QString {
    template<std::convertible_to<QString> T> VexoTextValue(const T& text) : QString(text) {}
    template<std::integral T> VexoTextValue(T number) : QString(QString::number(number)) {}
};
using VexoTextValues = QList<VexoTextValue>;

// Every text that people read: written where it is used, in English and Turkish, with {0}, {1} and so on where values
// go. Other languages come from language packs, which know a text by its key or by its English form. Without a language
// it is the one in force.
//
//   vexoText("Start", "Başlat")
//   vexoText("Start '{0}'?", "'{0}' başlatılsın mı?", {machine.name})
QString vexoText(const QString& en, const QString& tr, const VexoTextValues& values = {},
                 std::optional<VexoLanguage> language = {}, const QString& key = {});
