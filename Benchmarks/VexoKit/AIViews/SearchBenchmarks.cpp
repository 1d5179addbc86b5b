/*
 * Measures one key press in the model search of the settings card, on a test screen and with an
 * enlarged catalogue. The list is opened and the field chosen before the loop, so that the time is
 * that of the key alone.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/AIViews/VexoAIUnifiedSettingsCard.h"
#include "VexoKit/Look/VexoLook.h"
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

// From a key in the search field to its painted frame, with 5,000 models.
static void SearchKey(benchmark::State& state) {
    const QTemporaryDir folder;
    VexoCreditsAccountManager manager({.accountDirectory = folder.path()});
    VexoCreditsAccountStore account(manager);
    ScriptedDesktop desktop;
    VexoAIModelRegistry registry(folder.path());
    VexoAIModelCatalogStore catalog(registry);
    catalog.isSyncing = true; // keeps the card from refreshing it
    catalog.document.change([](VexoAIModelCatalogDocument& document) {
        // The label clicked below says 5000, so this number has to change along with it.
        for (int i = 0; document.models.size() < 4997; ++i) {
            // A copy, because append() may move the list's storage. The index trails the growing
            // end, so later rounds copy earlier copies.
            VexoAIModelSpec model = document.models[i];
            // Built from the family and not from the copied name, so names stay short while the
            // number tells them apart.
            model.id = model.apiModelId = model.displayName = model.family + " " + QString::number(i);
            document.models.append(model);
        }
    });
    Screen screen(
        VexoAIUnifiedSettingsCard(
            {.config = {}, .credits = {account, desktop, VexoGlassTokens::accentCyan}, .catalogStore = catalog}),
        {900, 1100});
    screen.click("Browse & search all models (5000 models)");
    screen.type("Search models (ChatGPT, Claude, Gemini, free…)", "");
    int turn = 0;
    for (auto _ : state) {
        // Even turns type "7" and odd ones erase it, so the search switches between one character
        // and none.
        if (turn++ % 2)
            screen.key(Qt::Key_Backspace);
        else
            screen.type("7");
    }
}
BENCHMARK(SearchKey)->Iterations(100)->Unit(benchmark::kMillisecond)->UseRealTime();
