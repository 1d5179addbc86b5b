#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/PlatformTexts.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <QCache>
#include <QMutex>

namespace {

struct Said {
    QMutex lock;
    QCache<QString, QString> english{4000};
};
Said& lately() {
    static auto* said = new Said; // texts are asked for until the very end
    return *said;
}

} // namespace

QString vexoText(const QString& en, const QString& tr, const QString& key, std::optional<VexoLanguage> language) {
    // With its values already in it: CompiledTemplate tells how a pack knows it all the same.
    const QString text =
        VexoLocalizationStore::shared().resolve(key, en, tr, language.value_or(VexoLanguage::current()));
    // Single words are mere labels, and would be found in names.
    if (text != en && text.contains(u' ')) {
        const QMutexLocker locker(&lately().lock);
        const QString* known = lately().english.object(text);
        if (!known || *known != en) lately().english.insert(text, new QString(en));
    }
    return text;
}

QString vexoTextInEnglish(const QString& text) {
    QList<std::pair<QString, QString>> found;
    {
        const QMutexLocker locker(&lately().lock);
        for (const QString& said : lately().english.keys())
            if (text.contains(said)) found.append({said, *lately().english.object(said)});
    }
    // The longest first: a reason stands within the text that gives it, in both languages.
    std::ranges::sort(found, std::greater(), [](const auto& pair) { return pair.first.size(); });
    QString english = text;
    for (const auto& [said, meant] : found) english.replace(said, meant);
    return english;
}

Q_COREAPP_STARTUP_FUNCTION(installPlatformTexts)
