#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <gtest/gtest.h>

namespace {

TEST(VexoText, IsFoundInEnglishAgainWithWhatItHoldsAndWhatFollows) {
    const auto turkish = [](const QString& en, const QString& tr) { return vexoText(en, tr, {}, VexoLanguage::tr); };
    const QString reason = turkish("'Ev' is away.", "'Ev' burada değil.");
    const QString text = turkish("It failed: " + reason, "Bu olmadı: " + reason) + " errno 5";
    EXPECT_EQ(text, "Bu olmadı: 'Ev' burada değil. errno 5");
    EXPECT_EQ(vexoTextInEnglish(text), "It failed: 'Ev' is away. errno 5");
}

} // namespace
