/*
 * Knows the interface languages by their codes and names, finds the nearest one for a language
 * tag, and decides which is in force. The choice lives in the preferences as a code or as
 * "system". Effective caches the language worked out from it and drops the result when that
 * preference changes, so the next call of current() resolves it again. A change made through
 * setCurrent or setFollowSystem also loads the language's texts and notifies listeners.
 */
#include "VexoKit/Texts/VexoLanguage.h"
#include "Platform/Foundation/Preferences.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include <QCollator>
#include <algorithm>
#include <array>
#include <atomic>

namespace {

struct Names {
    QStringView code, native, english;
};
// The enum value is the index into this table, so the rows must stand in the order of
// VexoLanguage::Case: ar is 0, de is 6.
constexpr std::array names{
    Names{u"ar", u"العربية", u"Arabic"},
    Names{u"az", u"Azərbaycanca", u"Azerbaijani"},
    Names{u"bg", u"Български", u"Bulgarian"},
    Names{u"ca", u"Català", u"Catalan"},
    Names{u"cs", u"Čeština", u"Czech"},
    Names{u"da", u"Dansk", u"Danish"},
    Names{u"de", u"Deutsch", u"German"},
    Names{u"el", u"Ελληνικά", u"Greek"},
    Names{u"en", u"English", u"English"},
    Names{u"es", u"Español", u"Spanish"},
    Names{u"fa", u"فارسی", u"Persian"},
    Names{u"fi", u"Suomi", u"Finnish"},
    Names{u"fr", u"Français", u"French"},
    Names{u"he", u"עברית", u"Hebrew"},
    Names{u"hi", u"हिन्दी", u"Hindi"},
    Names{u"hr", u"Hrvatski", u"Croatian"},
    Names{u"hu", u"Magyar", u"Hungarian"},
    Names{u"id", u"Bahasa Indonesia", u"Indonesian"},
    Names{u"it", u"Italiano", u"Italian"},
    Names{u"ja", u"日本語", u"Japanese"},
    Names{u"ko", u"한국어", u"Korean"},
    Names{u"ms", u"Bahasa Melayu", u"Malay"},
    Names{u"nb", u"Norsk Bokmål", u"Norwegian Bokmål"},
    Names{u"nl", u"Nederlands", u"Dutch"},
    Names{u"pl", u"Polski", u"Polish"},
    Names{u"pt-BR", u"Português (Brasil)", u"Portuguese (Brazil)"},
    Names{u"pt-PT", u"Português (Portugal)", u"Portuguese (Portugal)"},
    Names{u"ro", u"Română", u"Romanian"},
    Names{u"ru", u"Русский", u"Russian"},
    Names{u"sk", u"Slovenčina", u"Slovak"},
    Names{u"sv", u"Svenska", u"Swedish"},
    Names{u"th", u"ไทย", u"Thai"},
    Names{u"tr", u"Türkçe", u"Turkish"},
    Names{u"uk", u"Українська", u"Ukrainian"},
    Names{u"vi", u"Tiếng Việt", u"Vietnamese"},
    Names{u"zh-Hans", u"简体中文", u"Chinese (Simplified)"},
    Names{u"zh-Hant", u"繁體中文", u"Chinese (Traditional)"},
};
// Catches a row that was forgotten or added on one side, but not two rows that were swapped.
static_assert(names.size() == VexoLanguage::zhHant + 1);

std::optional<VexoLanguage> byCode(QStringView code, Qt::CaseSensitivity sensitivity) {
    for (VexoLanguage language : VexoLanguage::allCases())
        if (names[language].code.compare(code, sensitivity) == 0) return language;
    return {};
}

// The language in force, worked out once after each change of the stored choice: a count of the changes, and the
// language plus one (nothing yet: 0) in the lowest byte.
class Effective {
public:
    VexoLanguage get() {
        quint64 seen = m_state.load(std::memory_order_acquire);
        // A state of 0x207 means two changes so far and a low byte of 7, hence Case(6), which is
        // de.
        if (const auto known = seen & 0xff) return VexoLanguage::Case(known - 1);
        const VexoLanguage language = resolve();
        // If forget() ran during resolve(), the count differs from the one in `seen` and the
        // exchange fails. This caller still gets its result, but it isn't kept, and the next call
        // resolves afresh.
        m_state.compare_exchange_strong(seen, seen | quint64(language + 1)); // unless the choice changed meanwhile
        return language;
    }

private:
    static VexoLanguage resolve() {
        // A stored code that matches no language falls through to the desktop's.
        if (!VexoLanguage::isFollowingSystem())
            if (const auto stored = VexoLanguage::match(VexoLanguage::storedPreferenceCode())) return *stored;
        return VexoLanguage::systemResolved();
    }
    void forget() {
        quint64 seen = m_state.load();
        // Turns 0x207 into 0x300: one change more, and no known language. Clearing the low byte
        // alone wouldn't do, as a get() that began while it was 0 could then store an outdated
        // language. A failed exchange reloads `seen`, so the loop needs no body.
        while (!m_state.compare_exchange_weak(seen, ((seen >> 8) + 1) << 8)) {
        }
    }
    std::atomic<quint64> m_state = 0;
    // Declared after m_state, so that the state exists before a callback can touch it.
    const Platform::Subscription m_subscription =
        Platform::Preferences::didChange.subscribe([this](const QString& key) {
            if (key == VexoLanguage::defaultsKey()) forget();
        });
};

// A count rather than a flag, so that nested calls of applyFollowSystem work: the inner one goes
// from 2 back to 1, and storing stays off until the outer one ends.
std::atomic<int> storingSuppressed = 0;

void announce(VexoLanguage language) {
    VexoLocalizationStore::shared().preloadIfNeeded(language);
    vexoLanguageDidChange.post(language);
}

} // namespace

const QList<VexoLanguage>& VexoLanguage::allCases() {
    static const QList<VexoLanguage> cases = [] {
        QList<VexoLanguage> all;
        for (size_t i = 0; i < names.size(); ++i) all.append(Case(i));
        return all;
    }();
    return cases;
}

const QList<VexoLanguage>& VexoLanguage::sortedCases() {
    static const QList<VexoLanguage> sorted = [] {
        QList<VexoLanguage> all = allCases();
        // English rules whatever the desktop's locale, so the list has the same order for
        // everyone.
        QCollator collator{QLocale(QLocale::English)};
        collator.setCaseSensitivity(Qt::CaseInsensitive);
        std::stable_sort(all.begin(), all.end(), [&](VexoLanguage a, VexoLanguage b) {
            return collator.compare(names[a].english, names[b].english) < 0;
        });
        return all;
    }();
    return sorted;
}

std::optional<VexoLanguage> VexoLanguage::fromRawValue(QStringView code) { return byCode(code, Qt::CaseSensitive); }

// "de_AT" becomes "de-at", which no row has, and its base "de" then finds German. Exact codes go
// first, so "pt-PT" is settled before the rules for families of languages.
std::optional<VexoLanguage> VexoLanguage::match(const QString& text) {
    const QString tag = text.trimmed().replace(u'_', u'-').toLower();
    if (tag.isEmpty()) return {};
    if (const auto exact = byCode(tag, Qt::CaseInsensitive)) return exact;

    const QString base = tag.section(u'-', 0, 0, QString::SectionSkipEmpty);
    const auto isOneOf = [&](std::initializer_list<QStringView> bases) {
        // The dash is required so that a longer code which merely begins alike doesn't match. The
        // index is in range, because a tag that starts with `b` and isn't equal to it must be
        // longer.
        return std::any_of(bases.begin(), bases.end(),
                           [&](QStringView b) { return tag == b || (tag.startsWith(b) && tag[b.size()] == u'-'); });
    };
    if (isOneOf({u"zh"})) {
        for (QStringView traditional : {u"hant", u"-tw", u"-hk", u"-mo"})
            if (tag.contains(traditional)) return zhHant;
        return zhHans;
    }
    // The table has no plain "pt", so the base alone would find nothing. "pt" and "pt-AO" both
    // give ptBR.
    if (isOneOf({u"pt"})) return tag.startsWith(u"pt-pt") ? ptPT : ptBR;
    if (isOneOf({u"no", u"nb", u"nn"})) return nb;
    if (base == u"iw") return he; // codes that were in use before 1989
    if (base == u"in") return id;
    return byCode(base, Qt::CaseInsensitive);
}

VexoLanguage VexoLanguage::resolve(const QStringList& tags) {
    // The order of the tags is the order of preference: "eu-ES", "fr-FR" gives French, as Basque
    // has no row.
    for (const QString& tag : tags)
        if (const auto language = match(tag)) return *language;
    return en;
}

VexoLanguage VexoLanguage::systemResolved() { return resolve(QLocale::system().uiLanguages()); }

VexoLanguage VexoLanguage::current() {
    // Changes made before the first call need no notice, since the first get() reads the
    // preference anyway.
    static auto* effective = new Effective; // texts are asked for until the very end
    return effective->get();
}

QString VexoLanguage::defaultsKey() { return vexoIdentifier(QStringLiteral("preferredLanguage")); }

QString VexoLanguage::storedPreferenceCode() {
    // A missing or blank preference counts as "system".
    const QString stored = Platform::Preferences::get<QString>(defaultsKey()).value_or(QString()).trimmed();
    return stored.isEmpty() ? systemPreferenceCode() : stored;
}

bool VexoLanguage::isFollowingSystem() {
    return storedPreferenceCode().compare(systemPreferenceCode(), Qt::CaseInsensitive) == 0;
}

void VexoLanguage::setCurrent(VexoLanguage language) {
    // Inside applyFollowSystem the store keeps "system", while listeners are still told of
    // `language`.
    if (storingSuppressed == 0) Platform::Preferences::set(defaultsKey(), language.rawValue());
    announce(language);
}

void VexoLanguage::setFollowSystem() {
    Platform::Preferences::set(defaultsKey(), systemPreferenceCode());
    announce(systemResolved());
}

void VexoLanguage::applyFollowSystem(const std::function<void()>& body) {
    setFollowSystem();
    ++storingSuppressed;
    // Lowers the count even if `body` throws; otherwise later choices would no longer be stored.
    const auto restore = qScopeGuard([] { --storingSuppressed; });
    body();
}

VexoLanguageSelection VexoLanguageSelection::current() {
    if (VexoLanguage::isFollowingSystem()) return {};
    return {VexoLanguage::current()};
}

QString VexoLanguage::rawValue() const { return names[m_case].code.toString(); }
QString VexoLanguage::nativeName() const { return names[m_case].native.toString(); }
QString VexoLanguage::englishName() const { return names[m_case].english.toString(); }

QString VexoLanguage::displayName() const {
    const auto& [code, native, english] = names[m_case];
    // Gives "English" rather than "English (English)".
    if (native.compare(english, Qt::CaseInsensitive) == 0) return native.toString();
    return QStringLiteral("%1 (%2)").arg(native, english);
}

QString VexoLanguage::shortCode() const {
    switch (m_case) {
    case ptBR: return QStringLiteral("PT");
    case zhHans: return QStringLiteral("ZH");
    case zhHant: return QStringLiteral("ZH-TW");
    // The cases above are exceptions to the upper-cased code: ptPT comes out here as "PT-PT",
    // while ptBR has the short "PT".
    default: return rawValue().toUpper();
    }
}

bool VexoLanguage::isRTL() const { return m_case == ar || m_case == fa || m_case == he; }
QLocale VexoLanguage::locale() const { return QLocale(rawValue()); }

// Neither parent has a parent of its own, so a walk along this chain ends after one step.
std::optional<VexoLanguage> VexoLanguage::fallbackParent() const {
    if (m_case == ptPT) return ptBR;
    if (m_case == zhHant) return zhHans;
    return {};
}

VexoLanguage Json::Coder<VexoLanguage>::read(const QJsonValue& json) {
    // A value that isn't a string becomes an empty text here, which matches nothing and so gives
    // the desktop's language.
    const QString text = json.toString();
    if (const auto language = VexoLanguage::match(text)) return *language;
    return VexoLanguage::systemResolved();
}
