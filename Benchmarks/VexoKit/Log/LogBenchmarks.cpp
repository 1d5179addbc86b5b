/*
 * Measures how long eight threads are held up by writing to one shared logger, then reads the
 * entries back to count them.
 */
#include "VexoKit/Log/VexoAppLogger.h"
#include <benchmark/benchmark.h>
#include <thread>

// Eight threads write 10,000 entries each; none may be lost or mixed with another.
static void EightThreads(benchmark::State& state) {
    QLoggingCategory::setFilterRules(QStringLiteral("example.pellandon.*=false"));
    for (auto _ : state) {
        const QTemporaryDir folder;
        // The size limit is far above what 80,000 short entries need, so the file shouldn't reach
        // it during a run.
        VexoAppLogger logger(QStringLiteral("log"), {.directory = folder.path(), .maxFileBytes = 1 << 30});
        std::vector<std::thread> threads;
        const auto start = std::chrono::steady_clock::now();
        for (int t = 0; t < 8; ++t)
            threads.emplace_back([&logger, t] {
                for (int i = 0; i < 10'000; ++i)
                    logger.info(QStringLiteral("Entry %1 password=x").arg(i), QString::number(t));
            });
        for (auto& thread : threads) thread.join();
        // Taken once the threads are joined and before the entries are read back, so it covers the
        // callers' wait alone.
        state.counters["callers_ms"] =
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
        // The limit is above the 80,000 written, so it can't hide a surplus or cut the count
        // short.
        state.counters["readable"] = double(logger.recentEntries(100'000).size());
    }
    state.SetItemsProcessed(state.iterations() * 80'000);
}
BENCHMARK(EightThreads)->Unit(benchmark::kMillisecond)->UseRealTime();
