#include "VexoKit/Texts/VexoText.h"

QString vexoText(const QString& en, const QString& tr, const QString& key, std::optional<VexoLanguage> language) {
    return language.value_or(VexoLanguage::current()) == VexoLanguage::tr && !tr.isEmpty() ? tr : en;
}
