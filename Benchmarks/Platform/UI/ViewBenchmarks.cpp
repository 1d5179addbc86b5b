/*
 * Measures what the view layer rebuilds, paints and keeps when state changes, with lists of
 * made-up machines as the content. A component's body reads published values, the benchmarks write
 * to them, and running the event loop lets the resulting work happen within the measured time. The
 * growth of ComponentElement::builds shows how many bodies ran. Rows hold references into the
 * Studio, so it is declared before the Root that shows them.
 */
#include "Platform/UI/Layout.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/Scroll.h"
#include <benchmark/benchmark.h>
#include <malloc.h>

using namespace UI;

namespace {

struct Machine {
    int id;
    QString name;
    Published<bool> running{false}, selected{false};
    Published<QString> serial;
};

struct Studio {
    // Each machine has its own allocation, so references held by rows stay good while the vector
    // grows.
    std::vector<std::unique_ptr<Machine>> machines;
    Published<int> running{0};
    explicit Studio(int count) {
        for (int i = 0; i < count; ++i) {
            machines.push_back(std::make_unique<Machine>());
            machines.back()->id = i;
            machines.back()->name = QString("Machine %1").arg(i);
        }
    }
};

View machineRow(Machine& machine) {
    // The body reads running and selected, and these are what a row has to follow. It doesn't read
    // serial, and name is a plain string that can't announce a change.
    return Component([&machine] {
        return Row(9,
                   {
                       Circle().fill(machine.running.get() ? "#3ddc84" : "#667788").size(8, 8),
                       Column(2, Leading,
                              {Text(machine.name).font(12.5, QFont::Medium).lineLimit(1),
                               Text("Debian 12 · 4c / 8 GB").font(10.5).foreground("#99aabb").lineLimit(1)}),
                       Spacer(),
                       when(machine.running.get(), [] { return Text("ON").font(TextStyle::Caption2).bold(); }),
                   })
            .padding(10, 6)
            .background(Rounded(8).fill(faded(Qt::white, machine.selected.get() ? 0.18 : 0.05)))
            .onPress([&machine] { machine.selected = !machine.selected.get(); });
    });
}

// All of the window's work for what has changed, up to the painted picture.
void showFrame(Root& root) {
    // Pending events come first, so that the picture is painted from what they have changed.
    QCoreApplication::processEvents();
    root.repaint();
}

// One machine of many starts: its row and the count are all that is built anew.
void oneMachineStarts(benchmark::State& state) {
    Studio studio(int(state.range(0)));
    Views rows;
    for (auto& machine : studio.machines) rows.push_back(machineRow(*machine));
    // The count has a component of its own, so a new count needn't rebuild the column or the rows.
    Root root(Column(8, {Component([&] { return Text(QString("%1 ON").arg(studio.running.get())); }),
                         Scroll(Column(6, rows)).width(256)}));
    root.resize(1000, 700);
    root.show();
    QCoreApplication::processEvents();
    // Taken after the first events are processed, which keeps the initial builds out of the
    // figure.
    const auto before = ComponentElement::builds;
    size_t next = 0;
    for (auto _ : state) {
        // Goes round the first 12 machines, so the 13th iteration turns the first one off again.
        auto& machine = *studio.machines[next++ % 12];
        machine.running = !machine.running.get();
        // Grows even when a machine is turned off, so the text of the count differs in each
        // iteration.
        studio.running = studio.running.get() + 1;
        QCoreApplication::processEvents();
    }
    // One row and the count make 2 bodies for each iteration.
    state.counters["bodies"] = double(ComponentElement::builds - before) / double(state.iterations());
}
BENCHMARK(oneMachineStarts)->Arg(500)->Unit(benchmark::kMicrosecond);

void firstPaintOfALongList(benchmark::State& state) {
    Studio studio(int(state.range(0)));
    QList<int> ids;
    for (auto& machine : studio.machines) ids << machine->id;
    qsizetype widgets = 0;
    for (auto _ : state) {
        // The root is made and destroyed inside the loop, so both are in the time. An id is also
        // the machine's index, as Studio numbers them from 0.
        Root root(Scroll(LazyColumn(
            6, ids, [](int id) { return id; }, [&](int id) { return machineRow(*studio.machines[size_t(id)]); })));
        root.resize(256, 700);
        root.show();
        showFrame(root);
        // Stays far below what 5000 rows would need as long as the column makes only the rows near
        // the view.
        widgets = root.findChildren<QWidget*>().size();
    }
    state.counters["widgets"] = double(widgets);
}
BENCHMARK(firstPaintOfALongList)->Arg(5000)->Unit(benchmark::kMillisecond);

void scrollingALongList(benchmark::State& state) {
    Studio studio(5000);
    QList<int> ids;
    for (auto& machine : studio.machines) ids << machine->id;
    Scroller scroller;
    Root root(Scroll({.scroller = &scroller}, LazyColumn(
                                                  6, ids, [](int id) { return id; },
                                                  [&](int id) { return machineRow(*studio.machines[size_t(id)]); })));
    root.resize(256, 700);
    root.show();
    showFrame(root);
    int row = 0;
    for (auto _ : state) {
        // Rows are addressed by their id as text. The target moves on by two and wraps from 4998
        // to 0.
        scroller.toRow(QString::number(row = (row + 2) % 5000), Top);
        QCoreApplication::processEvents();
    }
}
BENCHMARK(scrollingALongList)->Unit(benchmark::kMicrosecond);

// A guest's serial text changes all the time; nobody who doesn't show it may notice.
void thousandChangesNobodyReads(benchmark::State& state) {
    Studio studio(500);
    Views rows;
    for (auto& machine : studio.machines) rows.push_back(machineRow(*machine));
    Root root(Scroll(Column(6, rows)));
    root.resize(256, 700);
    root.show();
    showFrame(root);
    const auto before = ComponentElement::builds;
    int line = 0;
    for (auto _ : state) {
        // With 500 machines, each gets two new texts in an iteration, and the growing number makes
        // them all different.
        for (int i = 0; i < 1000; ++i) studio.machines[size_t(i) % 500]->serial = QString::number(++line);
        QCoreApplication::processEvents();
    }
    // A total over all iterations, not a mean: a single needless build would show.
    state.counters["bodies"] = double(ComponentElement::builds - before);
}
BENCHMARK(thousandChangesNobodyReads)->Unit(benchmark::kMicrosecond);

void openingAndClosingASheet(benchmark::State& state) {
    Published<bool> shown{false};
    Studio studio(40);
    Root root(Component([&] {
        return Text("Studio").fillBoth().sheet(shown, [&] {
            Views rows;
            for (auto& machine : studio.machines) rows.push_back(machineRow(*machine));
            return Column(6, rows).width(400);
        });
    }));
    root.resize(800, 600);
    root.show();
    const auto turn = [&] {
        shown = !shown.get();
        QCoreApplication::processEvents();
        // processEvents() doesn't delete objects handed to deleteLater() while no event loop is
        // running; without this line closed sheets would pile up and count as kept.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    };
    // An even number of turns leaves the sheet closed, and what is allocated once on first use is
    // already there before the first reading.
    for (int i = 0; i < 20; ++i) turn();
    const auto before = mallinfo2().uordblks;
    // Opens and closes once, so both memory readings are taken with the sheet closed.
    for (auto _ : state) {
        turn();
        turn();
    }
    state.counters["bytes kept each"] = (double(mallinfo2().uordblks) - double(before)) / double(state.iterations());
}
BENCHMARK(openingAndClosingASheet)->Iterations(200)->Unit(benchmark::kMillisecond);

} // namespace
