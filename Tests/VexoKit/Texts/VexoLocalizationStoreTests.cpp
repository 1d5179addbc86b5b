/*
 * Fills the folders that the store searches with small packs and checks which text wins. A lookup
 * goes through an override pack, the folders by rank and the parent language before the English
 * stays. Packs are kept after the first lookup, so files changed later need reloadCatalogs() to be
 * seen. The last test reloads while other threads read.
 */
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include <gtest/gtest.h>
#include <thread>

using namespace Platform;
using L = VexoLanguage;

namespace {

class VexoLocalizationStoreTest : public testing::Test {
protected:
    // Removes what an earlier test has written. The members below are already set when this body
    // runs.
    VexoLocalizationStoreTest() { QDir(shared).removeRecursively(); }
    static void write(const QString& folder, const char* name, const QByteArray& json) {
        Files::makeFolder(folder);
        Files::replace(folder + u'/' + QLatin1StringView(name), json);
    }
    // The Turkish is the same for every text, so "Türkçe" in a result shows that it came from the
    // call site.
    QString text(const char* en, L language = L::de, const char* key = "") {
        return store.resolve(QString::fromUtf8(key), QString::fromUtf8(en), QStringLiteral("Türkçe"), language);
    }
    const QString shared = VexoLocalizationStore::sharedSuiteLocalizationsDirectory();
    const QString custom = VexoLocalizationStore::customLanguagePacksDirectory();
    QTemporaryDir folder;
    // Declared after the folder, whose path it needs.
    VexoLocalizationStore store{{}, folder.filePath("sources")};
};

// The rank is b, a, custom, shared, sources: a folder registered later goes before an earlier one,
// and both before the fixed ones. The empty "Quit" in custom counts as missing, so the search goes
// on to shared. Packs may hold their texts directly or under "strings".
TEST_F(VexoLocalizationStoreTest, TheFolderOfHighestRankDecidesEachText) {
    write(folder.filePath("sources"), "de.json", R"({"Quit":"sources","Help":"sources"})");
    write(shared, "de.json", R"({"strings":{"Save":"shared","Open":"shared","Close":"shared","Quit":"shared"}})");
    write(custom, "de.json", R"({"Save":"custom","Open":"custom","Close":"custom","Quit":""})");
    write(folder.filePath("a"), "de.json", R"({"Save":"a","Open":"a"})");
    write(folder.filePath("b"), "de.json", R"({"Save":"b"})");
    store.registerSearchDirectory(folder.filePath("a"));
    store.registerSearchDirectory(folder.filePath("b"));
    EXPECT_EQ(text("Save"), "b");
    EXPECT_EQ(text("Open"), "a");
    EXPECT_EQ(text("Close"), "custom");
    EXPECT_EQ(text("Quit"), "shared");
    EXPECT_EQ(text("Help"), "sources");
    EXPECT_EQ(text("Other"), "Other");
    EXPECT_EQ(text("Save", L::en), "Save");
    EXPECT_EQ(text("Save", L::tr), "Türkçe");
}

TEST_F(VexoLocalizationStoreTest, PacksAreReadOnceUntilToldOtherwise) {
    EXPECT_EQ(text("Save"), "Save");
    write(custom, "de.json", R"({"Save":"Sichern"})");
    // The lookup above found nothing, and that is remembered too.
    EXPECT_EQ(text("Save"), "Save");
    store.reloadCatalogs();
    EXPECT_EQ(text("Save"), "Sichern");
}

TEST_F(VexoLocalizationStoreTest, GapsAreFilledByTheParentLanguage) {
    write(custom, "pt-PT.json", R"({"strings":{"Save":"PT"}})");
    write(custom, "pt-BR.json", R"({"strings":{"Save":"BR","Open":"BR"}})");
    EXPECT_EQ(text("Save", L::ptPT), "PT");
    EXPECT_EQ(text("Open", L::ptPT), "BR");
    EXPECT_EQ(text("Save", L::ptBR), "BR");
}

TEST_F(VexoLocalizationStoreTest, OverridesReplaceEveryLanguage) {
    write(custom, "de.json", R"({"Save":"Sichern","key":"Schlüssel"})");
    // An entry for the key goes before one for the English text.
    EXPECT_EQ(text("Save", L::de, "key"), "Schlüssel");
    write(folder.path(), "own.json", R"({"code":"en","strings":{"Start":"Launch","Stop":"","key":""}})");
    store.loadJSONPack(folder.filePath("own.json"));
    // The pack's own code does not matter; it overrides all languages, even English and Turkish.
    // Its entry for the key is empty, so the one for "Start" is used.
    for (const L language : {L::en, L::tr, L::de}) EXPECT_EQ(text("Start", language, "key"), "Launch");
    EXPECT_EQ(text("Stop", L::en), "Stop");
    EXPECT_THROW(store.loadJSONPack(folder.filePath("none.json")), Files::Error);
    write(folder.path(), "bad.json", R"({"strings":{"Start":1}})");
    EXPECT_THROW(store.loadJSONPack(folder.filePath("bad.json")), Json::Error);
    // The failed loads have left the earlier pack in place.
    EXPECT_EQ(text("Start", L::en), "Launch");
    store.clearCustomPack();
    EXPECT_EQ(text("Start", L::en), "Start");
}

TEST_F(VexoLocalizationStoreTest, FilesAreTakenAsFarAsTheyCanBeRead) {
    // A whole packed file goes before the plain one, a damaged one gives way to it. Cases without
    // a packed file must come first, because none is removed between rounds.
    const struct {
        const char *packed, *plain, *save;
    } cases[] = {
        {nullptr, R"({"Save":"flat"})", "flat"},
        {nullptr, R"({"strings":{"Save":1}})", "Save"},
        {nullptr, R"([1])", "Save"},
        {nullptr, "torn", "Save"},
        {"damaged", R"({"Save":"plain"})", "plain"},
        {"bvx-\x11\0\0\0{\"Save\":\"packed\"}bvx$", R"({"Save":"plain"})", "packed"},
    };
    for (const auto& [packed, plain, save] : cases) {
        // The length is given because the data holds zero bytes: 4 of magic, 4 of size, 17 of JSON
        // and 4 of end mark make 29.
        if (packed) write(custom, "de.json.lzfse", QByteArray(packed, packed[3] == '-' ? 29 : 7));
        write(custom, "de.json", plain);
        store.reloadCatalogs();
        EXPECT_EQ(text("Save"), save) << plain;
    }
}

TEST_F(VexoLocalizationStoreTest, TemplatesCarryValuesOver) {
    write(custom, "de.json", R"({"templates":{
        "Deleted {0} files":"{0} Dateien gelöscht", "{0} of {1}":"{0} von {1}", "{0}x":"?",
        "Copy {0} to {1}":"{1} erhält {0}", "Open {0}":"{0} öffnen", "Open {0} now":"{0} jetzt öffnen",
        "{0} is running":"{0} läuft {7}"}})");
    // A value must not be empty, and the first one ends at the earliest fit: "a", then "b to c".
    // "Open {0} now" goes before the shorter "Open {0}". Values are put in all at once; one after
    // the other, the names {1} and {0} would be replaced again. A placeholder without a value,
    // {7}, stays.
    const struct {
        const char *en, *de;
    } cases[] = {
        {"Deleted 12 files", "12 Dateien gelöscht"},
        {"Deleted  files", "Deleted  files"},
        {"Deleted files", "Deleted files"},
        {"3 of 4", "3 of 4"},
        {"Copy a to b to c", "b to c erhält a"},
        {"Copy {1} to {0}", "{0} erhält {1}"}, // a machine may have such a name
        {"Open X now", "X jetzt öffnen"},
        {"Open X", "X öffnen"},
        {"ü is running", "ü läuft {7}"},
    };
    for (const auto& [en, de] : cases) EXPECT_EQ(text(en), QString::fromUtf8(de));
}

TEST_F(VexoLocalizationStoreTest, ReloadingDisturbsNobody) {
    write(custom, "de.json", R"({"Save":"Sichern"})");
    std::atomic<bool> done = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            while (!done) EXPECT_EQ(text("Save"), "Sichern");
        });
    for (int i = 0; i < 200; ++i) store.reloadCatalogs();
    // Has to come before the joins, as the readers run until it is set.
    done = true;
    for (auto& reader : readers) reader.join();
}

} // namespace
