#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"

QString vexoText(const QString& en, const QString& tr, const QString& key, std::optional<VexoLanguage> language) {
    return VexoLocalizationStore::shared().resolve(key, en, tr, language.value_or(VexoLanguage::current()));
}
