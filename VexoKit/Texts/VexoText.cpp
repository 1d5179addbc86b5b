#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/CompiledTemplate.h"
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

// Whether a text can stand among others, judged by its English: Japanese has neither our blanks nor our full stops. A
// machine may be called like any label of ours, but not like a sentence, nor like what joins others with a blank.
static bool canStandAmongOthers(const QString& english) {
    const QString words = english.trimmed();
    return words.contains(u' ') && (words.size() < english.size() || QStringView(u".!?…").contains(words.back()));
}

QString vexoText(const QString& en, const QString& tr, const VexoTextValues& values,
                 std::optional<VexoLanguage> language, const QString& key) {
    const VexoLanguage spoken = language.value_or(VexoLanguage::current());
    QStringList inEnglish(values.begin(), values.end());
    const QString text = VexoLocalizationStore::shared().resolve(key, en, tr, spoken, inEnglish);
    // Single words are mere labels, and would be found in names.
    if (spoken == VexoLanguage::en || !en.contains(u' ')) return text;

    const QMutexLocker locker(&lately().lock);
    for (QString& value : inEnglish)
        if (const QString* meant = lately().english.object(value); meant && canStandAmongOthers(*meant)) value = *meant;
    const QString meant = withValues(en, {inEnglish.begin(), inEnglish.end()});
    const QString* known = lately().english.object(text);
    if (text != meant && (!known || *known != meant)) lately().english.insert(text, new QString(meant));
    return text;
}

QString vexoTextInEnglish(const QString& text) {
    QList<std::pair<QString, QString>> found;
    {
        const QMutexLocker locker(&lately().lock);
        if (const QString* whole = lately().english.object(text)) return *whole;
        for (const QString& said : lately().english.keys())
            if (const QString& meant = *lately().english.object(said);
                text.contains(said) && canStandAmongOthers(meant))
                found.append({said, meant});
    }
    // The longest first: a reason stands within the text that gives it, in both languages.
    std::ranges::sort(found, std::greater(), [](const auto& pair) { return pair.first.size(); });
    QString english = text;
    for (const auto& [said, meant] : found) english.replace(said, meant);
    return english;
}

Q_COREAPP_STARTUP_FUNCTION(installPlatformTexts)
