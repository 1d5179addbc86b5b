/*
 * Checks the language packs of the checkout, first with the tools/texts command and then through
 * the store that looks texts up. Entries are filled with known values and compared with what the
 * store makes of the English text, either with the values given apart or with the finished
 * sentence alone. Sentences that match no entry as a whole have to come back unchanged.
 */
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Command.h"
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include <gtest/gtest.h>

namespace {

// Such as a value that a translation drops. English stands in for what is missing: tools/texts lists it.
TEST(LanguagePacks, HoldNothingWrong) {
    const CommandResult result = runCommand(inCheckout("tools/texts"), {});
    EXPECT_TRUE(result.ok) << (result.output + result.error).toStdString();
}

// Plain texts and templates in one map; a template replaces a plain text of the same key. The pack
// must exist, as the pointer is not checked.
QMap<QString, QString> entriesOf(VexoLanguage language) {
    auto pack = VexoLocalizationPack::inFolder(VexoLocalizationStore::developmentDirectory(), language.rawValue());
    pack->strings.insert(pack->templates);
    return pack->strings;
}

// Puts `first` for {0} and n1 to n5 for {1} to {5}, the same values that the store is given below.
QString filled(QString text, const QString& first) {
    text.replace("{0}", first);
    for (int i = 1; i < 6; ++i) text.replace(QStringLiteral("{%1}").arg(i), QStringLiteral("n%1").arg(i));
    return text;
}

TEST(LanguagePacks, GiveEachTextItsOwnTranslation) {
    VexoLocalizationStore store;
    for (const VexoLanguage language : VexoLanguage::allCases()) {
        // These two come from the call site, not from a pack.
        if (language == VexoLanguage::en || language == VexoLanguage::tr) continue;
        SCOPED_TRACE(qPrintable(language.rawValue()));
        for (const auto& [en, text] : entriesOf(language).asKeyValueRange())
            EXPECT_EQ(store.resolve({}, en, {}, language, {"Box", "n1", "n2", "n3", "n4", "n5"}), filled(text, "Box"));
    }
}

// "Quit {0}" would say "before this was finished: Exporting 'Debian'… beenden".
TEST(LanguagePacks, TakeNoPartOfASentenceForAName) {
    VexoLocalizationStore store;
    const QString work = "Exporting 'Debian'…";
    for (const auto& [en, text] : entriesOf(VexoLanguage::de).asKeyValueRange()) {
        const QString whole = filled(en, work), shown = store.resolve({}, whole, {}, VexoLanguage::de);
        // Either the whole sentence is translated with the name carried over, or it stays English.
        // A mixture of both fails.
        EXPECT_TRUE(shown == filled(text, work) || shown == whole) << shown.toStdString();
    }
    for (const char* unknown : {"Quit before nobody knows what: Exporting 'Debian'…", "Copy that, and go on."})
        EXPECT_EQ(store.resolve({}, unknown, {}, VexoLanguage::de), unknown);
}

TEST(LanguagePacks, TranslateOfForeignTextsOnlyTheWhole) {
    VexoLocalizationStore store;
    EXPECT_EQ(store.resolveForeign("Quit", "Çık", VexoLanguage::tr), "Çık");
    // Without an entry for the whole text the English stays; the Turkish at hand is not used for
    // German.
    EXPECT_EQ(store.resolveForeign("Hide and seek", "Saklambaç", VexoLanguage::de), "Hide and seek");
    EXPECT_EQ(store.resolveForeign("Install", "Kur", VexoLanguage::de),
              store.resolve({}, "Install", {}, VexoLanguage::de));
}

TEST(LanguagePacks, TranslateAQuestionWithAName) {
    VexoLocalizationStore store;
    // The name is found in the finished question, and the quotation marks become German ones.
    EXPECT_EQ(store.resolve({}, "Delete 'Box'?", "'Box' silinsin mi?", VexoLanguage::de), "„Box“ löschen?");
}

} // namespace
