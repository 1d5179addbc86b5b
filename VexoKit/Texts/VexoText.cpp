#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/CompiledTemplate.h"
#include "VexoKit/Texts/PlatformTexts.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <QCache>
#include <QMutex>

namespace {

struct Meaning {
    QString english;
    bool standsAmongOthers; // and is found there
};
struct Said {
    QMutex lock;
    QCache<QString, Meaning> meanings{4000};
};
Said& lately() {
    static auto* said = new Said; // texts are asked for until the very end
    return *said;
}

} // namespace

// A machine may be called like any label of ours, but not like a sentence, nor like what joins others with a blank.
// Judged in English: Japanese has neither our blanks nor our full stops.
static bool isMereLabel(const QString& english) {
    const QString words = english.trimmed();
    return !words.contains(u' ') || (words.size() == english.size() && !QStringView(u".!?…").contains(words.back()));
}

QString vexoText(const QString& en, const QString& tr, const VexoTextValues& values,
                 std::optional<VexoLanguage> language, const QString& key) {
    const VexoLanguage spoken = language.value_or(VexoLanguage::current());
    QStringList inEnglish(values.begin(), values.end());
    const QString text = VexoLocalizationStore::shared().resolve(key, en, tr, spoken, inEnglish);
    // Single words would be found in names.
    if (spoken == VexoLanguage::en || !en.contains(u' ')) return text;

    const QMutexLocker locker(&lately().lock);
    for (QString& value : inEnglish)
        if (const Meaning* meaning = lately().meanings.object(value); meaning && meaning->standsAmongOthers)
            value = meaning->english;
    const QString meant = withValues(en, {inEnglish.begin(), inEnglish.end()});
    const Meaning* known = lately().meanings.object(text);
    if (text != meant && (!known || known->english != meant))
        lately().meanings.insert(text, new Meaning{meant, !values.isEmpty() || !isMereLabel(en)});
    return text;
}

void vexoTextIsAReason(const QString& text) {
    const QMutexLocker locker(&lately().lock);
    if (Meaning* meaning = lately().meanings.object(text)) meaning->standsAmongOthers = true;
}

QString vexoTextInEnglish(const QString& text) {
    QList<std::pair<QString, QString>> found;
    {
        const QMutexLocker locker(&lately().lock);
        if (const Meaning* whole = lately().meanings.object(text)) return whole->english;
        for (const QString& said : lately().meanings.keys())
            if (const Meaning* meaning = lately().meanings.object(said);
                meaning->standsAmongOthers && text.contains(said))
                found.append({said, meaning->english});
    }
    // The longest first: a reason stands within the text that gives it, in both languages.
    std::ranges::sort(found, std::greater(), [](const auto& pair) { return pair.first.size(); });
    QString english = text;
    for (const auto& [said, meant] : found) english.replace(said, meant);
    return english;
}

Q_COREAPP_STARTUP_FUNCTION(installPlatformTexts)
