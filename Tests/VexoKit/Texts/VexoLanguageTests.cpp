#include "VexoKit/Texts/VexoText.h"
#include <gtest/gtest.h>

namespace {

using L = VexoLanguage;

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
    EXPECT_EQ(L::resolve({"xx", "fr-CA", "de"}), L::fr);
    EXPECT_EQ(L::resolve({"xx"}), L::en);
}

TEST(VexoLanguage, NamesLabelPickers) {
    EXPECT_EQ(L(L::en).displayName(), "English");
    EXPECT_EQ(L(L::ptBR).displayName(), "Português (Brasil) (Portuguese (Brazil))");
    EXPECT_EQ(L(L::ptPT).shortCode(), "PT-PT");
    QStringList first;
    for (L language : L::sortedCases().first(7)) first.append(language.rawValue());
    EXPECT_EQ(first.join(u' '), "ar az bg ca zh-Hans zh-Hant hr");
}

TEST(VexoText, EnglishAndTurkishComeFromTheCallSite) {
    EXPECT_EQ(vexoText("Start", "Başlat", {}, L::en), "Start");
    EXPECT_EQ(vexoText("Start", "Başlat", {}, L::tr), "Başlat");
    EXPECT_EQ(vexoText("Start", "", {}, L::tr), "Start");
}

} // namespace
