#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include <QDirIterator>

namespace {

QString packsFolder() { return VexoLocalizationStore::developmentDirectory(); }

// All of the program, with literals that go on in the next line joined.
QString sources() {
    const QString top = QFileInfo(packsFolder()).canonicalFilePath() + "/../../../";
    QString text;
    for (const char* layer : {"Platform", "VexoKit", "VexoVMCore", "VexoVM"})
        for (QDirIterator files(top + layer, {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
             files.hasNext();)
            text += QString::fromUtf8(Platform::Files::read(files.next()));
    return text.remove(QRegularExpression(R"("\s+")"));
}

const QRegularExpression placeholder(R"(\{\d\})");

QStringList placeholdersOf(const QString& text) {
    QStringList found;
    for (const auto& match : placeholder.globalMatch(text)) found << match.captured();
    found.sort();
    return found;
}

// A text that is reworded in the code would fall back to English unnoticed.
TEST(LanguagePacks, EachLanguageTranslatesTextsThatTheCodeHas) {
    QSet<QString> english;
    for (const VexoLanguage language : VexoLanguage::allCases()) {
        if (language == VexoLanguage::en || language == VexoLanguage::tr) continue;
        SCOPED_TRACE(qPrintable(language.rawValue()));
        const auto pack = VexoLocalizationPack::inFolder(packsFolder(), language.rawValue());
        ASSERT_TRUE(pack);
        for (const auto& entries : {pack->strings, pack->templates})
            for (const auto& [text, translation] : entries.asKeyValueRange()) {
                english << text;
                EXPECT_EQ(placeholdersOf(translation), placeholdersOf(text)) << qPrintable(text);
            }
    }
    const QString code = sources();
    for (QString text : english)
        for (const QString& literal : text.replace(u'\n', "\\n").split(placeholder, Qt::SkipEmptyParts))
            EXPECT_TRUE(code.contains(u'"' + literal + u'"')) << qPrintable(text);
}

TEST(LanguagePacks, TranslateAQuestionWithAName) {
    VexoLocalizationStore store;
    EXPECT_EQ(store.resolve({}, "Delete 'Box'?", "'Box' silinsin mi?", VexoLanguage::de), "„Box“ löschen?");
}

} // namespace
