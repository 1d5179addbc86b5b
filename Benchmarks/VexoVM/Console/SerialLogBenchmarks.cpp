#include "VexoVM/Look/SerialLogView.h"
#include <benchmark/benchmark.h>

// A guest writes without end into an open drawer: each step shows the latest 120,000 characters, of which `fresh` are
// new. Four guests do so at once, twenty times a second.
static void flood(benchmark::State& state, const QString& line) {
    const qsizetype fresh = state.range(0), whole = 120000;
    QString endless;
    for (int i = 0; endless.size() < 2 * whole + 64 * fresh; ++i) endless += QString::number(i) + line;
    SerialLogView view;
    view.resize(1280, 112);
    view.show();
    view.show(endless.left(whole));
    view.repaint();
    qsizetype at = 0;
    for (auto _ : state) {
        at += fresh;
        if (at + whole > endless.size()) at = 0;
        view.show(endless.mid(at, whole));
        QCoreApplication::processEvents();
        view.repaint();
    }
}
static void lines(benchmark::State& state) {
    flood(state, QStringLiteral(" usb 1-1: New USB device found, idVendor=1d6b, idProduct=0002\n"));
}
static void oneLineWithoutEnd(benchmark::State& state) { flood(state, QStringLiteral(" y")); }

// The whole text is one character, but for a letter here and there.
static void joinedCharacters(benchmark::State& state) {
    const qsizetype whole = 960000;
    const QString part = QStringLiteral("👨\u200D").repeated(int(state.range(0))) + u'b';
    const QString endless = part.repeated(int(2 * whole / part.size()) + 2);
    SerialLogView view;
    view.resize(1280, 112);
    view.show();
    view.show(endless.left(whole));
    view.repaint();
    qsizetype at = 0;
    for (auto _ : state) {
        at = (at + 100000) % whole;
        view.show(endless.mid(at, whole));
        QCoreApplication::processEvents();
        view.repaint();
    }
}
BENCHMARK(lines)->Arg(2000)->Arg(20000)->Arg(120000)->Unit(benchmark::kMillisecond);
BENCHMARK(oneLineWithoutEnd)->Arg(2000)->Arg(120000)->Unit(benchmark::kMillisecond);
BENCHMARK(joinedCharacters)->Arg(1000)->Arg(450000)->Unit(benchmark::kMillisecond);
