#pragma once
#include "VexoKit/Texts/VexoLanguage.h"

// Every text that people read: written where it is used, in English and Turkish. Other languages come from language
// packs, which know a text by its key or by its English form. Without a language it is the one in force.
//
//   vexoText("Start", "Başlat")
QString vexoText(const QString& en, const QString& tr, const QString& key = {},
                 std::optional<VexoLanguage> language = {});
