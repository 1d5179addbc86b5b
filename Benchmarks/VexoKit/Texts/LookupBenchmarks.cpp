/*
 * Times vexoText for a plain hit, a template, a miss and an English request, on one thread and on
 * eight, and the preloading of a language in a store of its own. The first lookup in the process
 * writes a German pack of made-up texts, and the lookups after it share that pack. Their patterns
 * are built to fit it, or just to miss it, so the two must change together.
 */
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoKit/Texts/VexoText.h"
#include <benchmark/benchmark.h>
#include <mutex>

// One language with 3,000 texts and 500 templates.
static void writePack() {
    QJsonObject strings, templates;
    for (int i = 0; i < 3000; ++i)
        strings.insert(QStringLiteral("Text number %1").arg(i), QStringLiteral("Text Nr. %1").arg(i));
    // For i = 27 the key is "B action 27: {0} of {1} done" and the value "{0} von {1} erledigt
    // (27)".
    for (int i = 0; i < 500; ++i)
        templates.insert(QStringLiteral("%1 action %2: {0} of {1} done").arg(QChar(u'A' + i % 26)).arg(i),
                         QStringLiteral("{0} von {1} erledigt (%1)").arg(i));
    const QString folder = Platform::Files::applicationSupport() + QStringLiteral("/PellandOn/Localizations/Custom");
    Platform::Files::makeFolder(folder);
    Platform::Files::replace(folder + QStringLiteral("/de.json"),
                             Json::write(QJsonObject{{"strings", strings}, {"templates", templates}}));
}

static void lookup(benchmark::State& state, const char* pattern, VexoLanguage language) {
    static std::once_flag packIsWritten;
    // Eight threads may come here at once: one writes, and the others wait until the pack is in
    // place.
    std::call_once(packIsWritten, writePack);
    QStringList texts;
    // Built ahead, so that the loop times the lookup alone. The template pattern gives "B action
    // 27: 3 of 5 done" for i = 27, which fits the key made in writePack.
    for (int i = 0; i < 500; ++i)
        texts.append(QString::fromUtf8(pattern).replace(u'#', QString::number(i)).replace(u'@', QChar(u'A' + i % 26)));
    const QString tr = QStringLiteral("Metin");
    // Threads begin seven texts apart, so that they don't ask for the same one in step: thread 0
    // starts at text 1, thread 3 at text 22.
    qsizetype i = state.thread_index() * 7;
    for (auto _ : state) benchmark::DoNotOptimize(vexoText(texts[++i % texts.size()], tr, {}, language));
    state.SetItemsProcessed(state.iterations());
}

static void English(benchmark::State& state) { lookup(state, "Text number #", VexoLanguage::en); }
static void Hit(benchmark::State& state) { lookup(state, "Text number #", VexoLanguage::de); }
static void Template(benchmark::State& state) { lookup(state, "@ action #: 3 of 5 done", VexoLanguage::de); }
// It begins as a template does but has no colon after the number, so neither a string nor a
// template fits.
static void Miss(benchmark::State& state) { lookup(state, "@ action # that no pack knows", VexoLanguage::de); }
BENCHMARK(English)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(Hit)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(Template)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(Miss)->Threads(1)->Threads(8)->UseRealTime();

// What a person waits for who changes the language, before the windows are drawn anew.
static void ReadingAPack(benchmark::State& state) {
    for (auto _ : state) VexoLocalizationStore().preloadIfNeeded(VexoLanguage::fr);
}
BENCHMARK(ReadingAPack)->Unit(benchmark::kMillisecond);
