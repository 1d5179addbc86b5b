#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include <QDirIterator>

namespace {

QString packsFolder() { return VexoLocalizationStore::developmentDirectory(); }

// All of the program, with literals that go on in the next line joined, and those with arguments cut at them.
QString sources() {
    const QString top = QFileInfo(packsFolder()).canonicalFilePath() + "/../../../";
    QString text;
    for (const char* layer : {"Platform", "VexoKit", "VexoVMCore", "VexoVM"})
        for (QDirIterator files(top + layer, {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
             files.hasNext();)
            text += QString::fromUtf8(Platform::Files::read(files.next()));
    return text.remove(QRegularExpression(R"("\s+")")).replace("%1", R"(" + ")").replace("\\n", "\n");
}

// As one literal, or as two that the code puts together.
bool isAmong(const QSet<QString>& literals, const QString& text) {
    if (literals.contains(text)) return true;
    for (qsizetype cut = 1; cut < text.size(); ++cut)
        if (literals.contains(text.left(cut)) && literals.contains(text.mid(cut))) return true;
    return false;
}

const QRegularExpression placeholder(R"(\{\d\})");

QStringList placeholdersOf(const QString& text) {
    QStringList found;
    for (const auto& match : placeholder.globalMatch(text)) found << match.captured();
    found.sort();
    return found;
}

QMap<QString, QString> entriesOf(VexoLanguage language) {
    auto pack = VexoLocalizationPack::inFolder(packsFolder(), language.rawValue()).value();
    pack.strings.insert(pack.templates);
    return pack.strings;
}

TEST(LanguagePacks, EachTranslatesTheSameTextsWithTheirPlaceholders) {
    const QStringList english = entriesOf(VexoLanguage::de).keys();
    const auto filled = [](QString text) { return text.replace("{0}", "Box").replace("{1}", "7"); };
    VexoLocalizationStore store;
    for (const VexoLanguage language : VexoLanguage::allCases()) {
        if (language == VexoLanguage::en || language == VexoLanguage::tr) continue;
        SCOPED_TRACE(qPrintable(language.rawValue()));
        const auto entries = entriesOf(language);
        EXPECT_EQ(entries.size(), english.size());
        for (const QString& text : english) {
            EXPECT_EQ(placeholdersOf(entries[text]), placeholdersOf(text)) << qPrintable(text);
            // A template may be too short to be found, or hidden by another.
            EXPECT_EQ(store.resolve({}, filled(text), {}, language), filled(entries[text]));
        }
    }
}

// A text that is reworded in the code would fall back to English unnoticed.
TEST(LanguagePacks, TranslateTextsThatTheCodeHas) {
    const QStringList betweenQuotes = sources().split(u'"');
    const QSet<QString> literals(betweenQuotes.begin(), betweenQuotes.end());
    for (const QString& text : entriesOf(VexoLanguage::de).keys())
        for (const QString& literal : text.split(placeholder, Qt::SkipEmptyParts))
            EXPECT_TRUE(isAmong(literals, literal)) << qPrintable(text);
}

// "Hide {0}" would make "Serial Console Drawer ausblenden" of a text that has no entry.
TEST(LanguagePacks, TakeNoPartOfASentenceForAName) {
    const auto entries = entriesOf(VexoLanguage::de);
    const QString code = sources();
    VexoLocalizationStore store;
    for (const auto& match : QRegularExpression(R"re(vexoText\(\s*"([^"]+)",)re").globalMatch(code)) {
        const QString text = match.captured(1);
        EXPECT_EQ(store.resolve({}, text, {}, VexoLanguage::de), entries.value(text, text));
    }
}

// Left to the sentence around it, the name "3 Web" is shown as "Web 3", which may be another machine's.
TEST(LanguagePacks, KeepANameApartFromTextThatRunsFromTheRight) {
    const QRegularExpression isolated(R"(\x{2068}.*?\x{2069})");
    for (const VexoLanguage language : VexoLanguage::allCases()) {
        if (!language.isRTL()) continue;
        for (QString text : entriesOf(language))
            EXPECT_EQ(placeholdersOf(text.remove(isolated)), QStringList()) << qPrintable(text);
    }
}

TEST(LanguagePacks, TranslateAQuestionWithAName) {
    VexoLocalizationStore store;
    EXPECT_EQ(store.resolve({}, "Delete 'Box'?", "'Box' silinsin mi?", VexoLanguage::de), "„Box“ löschen?");
}

} // namespace
