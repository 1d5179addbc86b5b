#pragma once
#include "Tests/Support/Unpacked.h"
#include <benchmark/benchmark.h>

// A program that ours is measured beside, out of the Debian package of its name. Where that can't be had, this is empty
// and the benchmark says so in place of its figures.
inline QString peer(benchmark::State& state, const QString& package) {
    const CommandResult folder = unpacked(package);
    for (const char* place : {"/usr/sbin/", "/usr/bin/"})
        if (const QString program = folder.output + QLatin1StringView(place) + package; QFile::exists(program))
            return program;
    state.SkipWithError(qPrintable(QStringLiteral("no %1 here. %2").arg(package, folder.error)));
    return {};
}
