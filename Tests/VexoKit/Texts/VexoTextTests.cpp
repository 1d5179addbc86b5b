/*
 * Renders texts in a fixed language and then hands the finished strings to vexoTextInEnglish,
 * expecting the English wording back. The lookup gets nothing but the rendered string, so each
 * test first renders the texts it will look for.
 */
#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <gtest/gtest.h>

namespace {

QString turkish(const QString& en, const QString& tr, const VexoTextValues& values = {}) {
    return vexoText(en, tr, values, VexoLanguage::tr);
}

TEST(VexoText, HasItsValuesWhereTheLanguageWantsThem) {
    // Value 0 itself contains "{1}". It has to come out as "{1}.txt" and not as "2.txt", so
    // inserted values must not be searched for placeholders again.
    EXPECT_EQ(turkish("Sent {0} to {1}.", "{1}: {0} gönderildi.", {"{1}.txt", 2}), "2: {1}.txt gönderildi.");
    // Two values are given, so {2} has none and {x} is no number: both stay as written, as do the
    // braces around {0}.
    EXPECT_EQ(vexoText("{{{0}}} of {2} {x}", {}, {"a", "b"}, VexoLanguage::en), "{{a}} of {2} {x}");
}

TEST(VexoText, IsFoundInEnglishAgainWithWhatItHoldsAndWhatFollows) {
    const QString reason = turkish("'{0}' is away.", "'{0}' burada değil.", {"Ev"});
    const QString text = turkish("It failed: {0}", "Bu olmadı: {0}", {reason});
    EXPECT_EQ(text, "Bu olmadı: 'Ev' burada değil.");
    EXPECT_EQ(vexoTextInEnglish(text), "It failed: 'Ev' is away.");
    EXPECT_EQ(vexoTextInEnglish(text + " errno 5"), "It failed: 'Ev' is away. errno 5");
}

TEST(VexoText, IsFoundInEnglishAgainAsAPartOfAnother) {
    const QString died = turkish("'{0}' stopped: ", "'{0}' durdu: ", {"Ali ve Veli"});
    const QString sent = turkish("{0} item(s) to {1}", "{0} öğe → {1}", {2, "web"});
    // The result is dropped on purpose. Now " ve " is a rendered text too, yet the "ve" inside the
    // value "Ali ve Veli" must not turn into "and".
    turkish(" and ", " ve ");
    EXPECT_EQ(vexoTextInEnglish(died + sent + turkish(" (but {0} MB are left)", " ({0} MB boş)", {3})),
              "'Ali ve Veli' stopped: 2 item(s) to web (but 3 MB are left)");
}

TEST(VexoText, IsFoundInEnglishAgainWithoutBlanksAndFullStops) {
    const QString text = vexoText("The transfer was cancelled.", {}, {}, VexoLanguage::ja);
    ASSERT_FALSE(text.contains(u' ') || text.contains(u'.')) << text.toStdString();
    EXPECT_EQ(vexoTextInEnglish("errno 5: " + text), "errno 5: The transfer was cancelled.");
}

TEST(VexoText, LeavesAMachineItsNameThatIsALabelToo) {
    const QString name = turkish("New VM", "Yeni VM");
    const QString text = turkish("Starting '{0}'…", "'{0}' başlatılıyor…", {name});
    // "Yeni VM" is also the rendering of "New VM", but here it is the machine's name and stays.
    EXPECT_EQ(vexoTextInEnglish(text), "Starting 'Yeni VM'…");
    EXPECT_EQ(vexoTextInEnglish(text + " 5 s"), "Starting 'Yeni VM'… 5 s");
}

} // namespace
