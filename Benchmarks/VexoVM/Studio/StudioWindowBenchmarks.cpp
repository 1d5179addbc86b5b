/*
 * Measures the studio's window as a person meets it: its first frame, a new language, a changed
 * state, another selection, a long output and a scrolled tree. Inventory saves a store full of
 * machines, and Window builds the view model and the views on it and paints them once. The
 * benchmarks then change the model and call paint or settle themselves, so the cost falls into the
 * measured round and not into a later event.
 */
#include "Platform/UI/Root.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Studio/MainVMStudioView.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <benchmark/benchmark.h>

namespace {

// An inventory of many machines, and the studio's window on it.
struct Inventory {
    explicit Inventory(int count = 500) {
        VMStore::PersistedState state;
        state.settings.vmStorageRootPath = folder.filePath("VMs");
        state.settings.imagesCacheDirectory = folder.filePath("Images");
        for (int i = 0; i < count; ++i) {
            // The six kinds take turns, so machine 7 is of kind 1. Only descriptions are saved:
            // nothing is created at the bundle paths.
            auto machine = VMMachineSpec::forGuest(VMGuestOS(i % 6));
            machine.name = QStringLiteral("Machine %1").arg(i);
            machine.tags = {QStringLiteral("tag")};
            machine.bundlePath = folder.filePath(QStringLiteral("VMs/%1.vexovm").arg(i));
            state.machines.append(machine);
        }
        VMStore(folder.path()).save(state);
    }
    ~Inventory() { Platform::blockingPool().waitForDone(); } // what still runs writes into the folder
    QTemporaryDir folder;
    ScriptedDesktop desktop;
};

// Refers to the inventory's folder and desktop, so it must be declared after the inventory. Its
// own members build on each other in their order: store, studio, views, picture.
struct Window {
    explicit Window(Inventory& inventory)
        : store(inventory.folder.path())
        , studio(store, inventory.desktop)
        , root(MainVMStudioView(studio)) {
        root.resize(1320, 800);
        root.show();
        paint();
    }
    // The views are taken down while the studio they look at still exists.
    ~Window() { root.dismantle(); }
    void paint() {
        // First the views catch up with the model, then they are drawn. The other way round the
        // picture would show the state before the change.
        root.settle();
        static_cast<QWidget&>(root).render(&picture);
    }
    VMStore store;
    VMStudioViewModel studio;
    UI::Root root;
    QPixmap picture{1320, 800};
};

void StartToFirstPaintedWindow(benchmark::State& state) {
    Inventory inventory(200);
    for (auto _ : state) {
        Window window(inventory);
        state.PauseTiming();
        // What the start has left in the queue is handled unmeasured. The window's destruction
        // follows the resume and is counted.
        QCoreApplication::processEvents();
        state.ResumeTiming();
    }
}
BENCHMARK(StartToFirstPaintedWindow)->Unit(benchmark::kMillisecond);

// With its pack still to be read.
void ChangingTheLanguage(benchmark::State& state) {
    Inventory inventory(200);
    Window window(inventory);
    for (auto _ : state) {
        state.PauseTiming();
        VexoLocalizationStore::shared().reloadCatalogs();
        // Each round must bring a real change: from English it goes to French, then to German and
        // back to French.
        const bool isFrench = VexoLanguage::current() == VexoLanguage::fr;
        state.ResumeTiming();
        VexoLanguage::setCurrent(isFrench ? VexoLanguage::de : VexoLanguage::fr);
        window.paint();
    }
    // The language belongs to the whole process, and the benchmarks that run after this one should
    // find English.
    VexoLanguage::setCurrent(VexoLanguage::en);
}
BENCHMARK(ChangingTheLanguage)->Unit(benchmark::kMillisecond);

// From the engine's report to the rebuilt views, and a click's way to another machine.
void AMachineChangesItsState(benchmark::State& state) {
    Inventory inventory;
    Window window(inventory);
    const QUuid id = window.studio.machines->at(2).id;
    bool runs = false;
    for (auto _ : state) {
        runs = !runs;
        // Calls the handler as the engine would, without a guest. Running and paused take turns,
        // so that no report repeats the one before.
        window.studio.runtimeController.onStatusChange(id, {.state = runs ? VMRunState::running : VMRunState::paused});
        // No painting here: the figure is that of rebuilding the views alone.
        window.root.settle();
    }
}
BENCHMARK(AMachineChangesItsState)->Unit(benchmark::kMillisecond);

void ChoosingAMachine(benchmark::State& state) {
    Inventory inventory;
    Window window(inventory);
    int i = 0;
    for (auto _ : state) {
        // The first five take turns, so the selection is a new one in each round.
        window.studio.selectedMachineID = window.studio.machines->at(i++ % 5).id;
        window.paint();
    }
}
BENCHMARK(ChoosingAMachine)->Unit(benchmark::kMillisecond);

// The longest output that is kept, in the tab that shows it.
void ShowingACommandsOutput(benchmark::State& state) {
    Inventory inventory;
    Window window(inventory);
    window.studio.selectedInspectorTab = VMInspectorTab::guestExec;
    // The piece has two characters, so half as many of them fill the kept length.
    const QString output = QString("y\n").repeated(VMGuestSSHExecEngine::keptOutput / 2);
    for (auto _ : state) {
        // A new identifier in each round makes it a new entry, though the text stays the same.
        window.studio.guests().guestExecLogs.set(window.studio.machines->first().id,
                                                 {{QUuid::createUuid(), "yes", 0, output}});
        window.paint();
    }
}
BENCHMARK(ShowingACommandsOutput)->Unit(benchmark::kMillisecond);

// One turn of the wheel, to its painted frame, among 5,000 snapshots that branch now and then.
void ScrollingATreeOfSnapshots(benchmark::State& state) {
    Inventory inventory;
    Window window(inventory);
    window.studio.updateMachine(window.studio.machines->first().id, [](VMMachineSpec& machine) {
        for (int i = 0; i < 5000; ++i) {
            machine.snapshots.append({.id = QUuid::createUuid(), .name = QStringLiteral("Snapshot %1").arg(i)});
            // The parent is the snapshot before, but for multiples of 7 the one at half the index:
            // 13 hangs on 12, 14 on 7 and 15 on 14, so 7 has two children, 8 and 14. A parent
            // always comes earlier in the list, so there is no circle.
            if (i > 0) machine.snapshots[i].parentSnapshotID = machine.snapshots[i % 7 ? i - 1 : i / 2].id;
        }
    });
    window.studio.selectedSection = VMStudioSection::snapshots;
    // The first frame builds the tree and isn't part of the scrolling.
    window.paint();
    const QPointF global = window.root.mapToGlobal(QPointF(700, 700));
    for (auto _ : state) {
        // Begins at the innermost widget under the point and goes up until one accepts the turn.
        // The position is worked out anew for each, as it counts from that widget's own corner.
        for (auto* target = window.root.childAt(700, 700); target; target = target->parentWidget()) {
            QWheelEvent turn(target->mapFromGlobal(global), global, {0, -120}, {0, -240}, Qt::NoButton, Qt::NoModifier,
                             Qt::NoScrollPhase, false);
            if (QCoreApplication::sendEvent(target, &turn) && turn.isAccepted()) break;
        }
        window.paint();
    }
}
BENCHMARK(ScrollingATreeOfSnapshots)->Unit(benchmark::kMillisecond)->Iterations(500);

} // namespace
