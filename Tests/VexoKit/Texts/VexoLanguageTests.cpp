/*
 * Covers how a language is found from a tag, named, stored, switched and announced. Tags from the
 * system or from preferences are matched loosely, and what fits nothing ends in English. The
 * current language follows from one stored preference, which several tests write, so they put it
 * back at the end. The subscription test also records which language is in force at the moment of
 * each announcement.
 */
#include "Platform/Foundation/Preferences.h"
#include "VexoKit/Texts/VexoText.h"
#include <gtest/gtest.h>

namespace {

using L = VexoLanguage;

// Case, blanks and underscores do not matter. For Chinese the region outweighs the script:
// zh-Hans-HK gives the traditional form. The old codes iw and in still lead to Hebrew and
// Indonesian. A known beginning is not enough, so ptx matches nothing.
TEST(VexoLanguage, TagsFindTheNearestLanguage) {
    const struct {
        const char* tag;
        std::optional<L> language;
    } cases[] = {
        {"en_US", L::en},
        {" de\n", L::de},
        {"EN", L::en},
        {"ZH", L::zhHans},
        {"zh-CN", L::zhHans},
        {"zh-TW", L::zhHant},
        {"zh-HK", L::zhHant},
        {"zh-MO", L::zhHant},
        {"ZH_hant", L::zhHant},
        {"pt", L::ptBR},
        {"zh-Hans-HK", L::zhHant},
        {"pt-AO", L::ptBR},
        {"pt_pt", L::ptPT},
        {"nn-NO", L::nb},
        {"no", L::nb},
        {"iw-IL", L::he},
        {"in", L::id},
        {"es-419", L::es},
        {"", {}},
        {"xx-YY", {}},
        {"C", {}},
        {"ptx", {}},
    };
    for (const auto& [tag, language] : cases) EXPECT_EQ(L::match(QString::fromUtf8(tag)), language) << tag;
    // The first tag that fits wins: xx is passed over, and fr-CA comes before de.
    EXPECT_EQ(L::resolve({"xx", "fr-CA", "de"}), L::fr);
    EXPECT_EQ(L::resolve({"xx"}), L::en);
}

TEST(VexoLanguage, NamesLabelPickers) {
    EXPECT_EQ(L(L::en).displayName(), "English");
    EXPECT_EQ(L(L::ptBR).displayName(), "Português (Brasil) (Portuguese (Brazil))");
    EXPECT_EQ(L(L::ptPT).shortCode(), "PT-PT");
    QStringList first;
    for (L language : L::sortedCases().first(7)) first.append(language.rawValue());
    // Sorted by the English names, not the codes: Chinese stands between Catalan and Croatian.
    EXPECT_EQ(first.join(u' '), "ar az bg ca zh-Hans zh-Hant hr");
}

TEST(VexoLanguage, StoredFormsAreReadWithTolerance) {
    const auto read = [](const QJsonValue& json) { return Json::decode<L>(json); };
    EXPECT_EQ(read(" pt-br "), L::ptBR);
    EXPECT_EQ(read("zh-Hant"), L::zhHant);
    // Unlike match(), decoding has no empty result; what names no language becomes English.
    for (const QJsonValue& json : {QJsonValue("system"), QJsonValue(""), QJsonValue(7)}) EXPECT_EQ(read(json), L::en);
    EXPECT_EQ(Json::encode(L(L::ptBR)), "pt-BR");
}

// The tests' desktop speaks English.
TEST(VexoLanguage, TheStoredChoiceDecides) {
    const struct {
        const char* stored;
        L current;
        // An unknown name gives English without following the system, whereas blanks count as no
        // choice at all.
        bool system;
    } cases[] = {{"de", L::de, false}, {"de-AT", L::de, false},   {"SYSTEM", L::en, true},
                 {"  ", L::en, true},  {"klingon", L::en, false}, {"tr", L::tr, false}};
    for (const auto& [stored, current, system] : cases) {
        Platform::Preferences::set(L::defaultsKey(), QString::fromUtf8(stored));
        EXPECT_EQ(L::current(), current) << stored;
        EXPECT_EQ(L::isFollowingSystem(), system) << stored;
    }
    // Relies on the last case of the table, which has left Turkish as the stored choice.
    EXPECT_EQ(vexoText("Start", "Başlat"), "Başlat");
    Platform::Preferences::remove(L::defaultsKey());
    EXPECT_EQ(L::current(), L::en);
}

TEST(VexoLanguage, ChangesAreAnnouncedOnceInForce) {
    QStringList heard;
    // Notes the announced language and the one then in force, which agree if the change comes
    // first.
    const auto subscription = vexoLanguageDidChange.subscribe(
        [&](L language) { heard.append(language.rawValue() + u'/' + L::current().rawValue()); });
    L::setCurrent(L::fr);
    EXPECT_EQ(VexoLanguageSelection::current(), VexoLanguageSelection{L::fr});
    // Following the system is announced first, as en/en. The switch inside the callback is
    // announced as tr, but English stays in force and "system" stays stored, hence tr/en.
    L::applyFollowSystem([] { L::setCurrent(L::tr); });
    EXPECT_EQ(L::storedPreferenceCode(), "system");
    EXPECT_EQ(VexoLanguageSelection::current(), VexoLanguageSelection{});
    L::setCurrent(L::tr);
    EXPECT_EQ(L::storedPreferenceCode(), "tr");
    EXPECT_EQ(heard, QStringList({"fr/fr", "en/en", "tr/en", "tr/tr"}));
    // Leaves the stored choice as the other tests expect it.
    L::setFollowSystem();
}

TEST(VexoText, EnglishAndTurkishComeFromTheCallSite) {
    EXPECT_EQ(vexoText("Start", "Başlat", {}, L::en), "Start");
    EXPECT_EQ(vexoText("Start", "Başlat", {}, L::tr), "Başlat");
    // An empty Turkish text counts as missing.
    EXPECT_EQ(vexoText("Start", "", {}, L::tr), "Start");
}

} // namespace
