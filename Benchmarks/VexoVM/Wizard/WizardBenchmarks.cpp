/*
 * Times how long the VM creation wizard needs to take in one input and paint the result. Each
 * benchmark builds a ShownWizard, which brings the sheet to a given step, and looks up the
 * controls it needs by their accessible names before the timed loop. Each turn of the loop then
 * sends a single click, key or edit and calls paintChanges(), so that the work the input causes is
 * counted in the same turn.
 */
#include "Platform/UI/Root.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Wizard/VMCreationSheetView.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QAbstractButton>
#include <QAbstractSlider>
#include <QKeyEvent>
#include <QLineEdit>
#include <benchmark/benchmark.h>

namespace {

// The wizard on one of its steps, with 5,000 images in the library.
struct ShownWizard {
    explicit ShownWizard(const QString& step) {
        root.resize(940, 680);
        root.show();
        await(studio.hostIsKnown());
        // The first turn finishes the background work and delivers its results here, which can
        // start the next look, so a second turn follows. Images set before these looks end could
        // be replaced by an empty result.
        for (int turn = 0; turn < 2; ++turn) { // the studio's and the wizard's own looks into the empty folder
            Platform::blockingPool().waitForDone();
            paintChanges();
        }
        QList<CachedImageEntry> images;
        for (int i = 0; i < 5000; ++i) images.append({QStringLiteral("/images/%1.iso").arg(i), 1 << 30});
        studio.images().cachedImages = images;
        control<QAbstractButton>(step).click();
        paintChanges();
    }
    ~ShownWizard() { root.dismantle(); }

    // Takes the first visible match and compares only the beginning, so "1." finds a step whatever
    // its title is. qFatal() ends the process, so no return is needed after it.
    template<class W> W& control(const QString& words) {
        for (auto* widget : root.findChildren<W*>())
            if (widget->isVisible() && widget->accessibleName().startsWith(words)) return *widget;
        qFatal("no control reads %s", qPrintable(words));
    }
    void paintChanges() {
        root.settle();
        QCoreApplication::processEvents();
    }

    // The order of these members matters: the store takes the folder's path, the studio takes the
    // store and the desktop, and the view in the root takes the studio. They are destroyed in
    // reverse, so the view goes before what it shows.
    QTemporaryDir folder;
    VMStore store{folder.path()};
    ScriptedDesktop desktop;
    VMStudioViewModel studio{store, desktop};
    UI::Root root{VMCreationSheetView(studio)};
};

void ChoosingOneOfTwo(benchmark::State& state, const char* step, const char* first, const char* second) {
    ShownWizard wizard(step);
    // The pointers are taken once, so both buttons must outlive the repaints that their clicks
    // cause.
    const std::array choices{&wizard.control<QAbstractButton>(first), &wizard.control<QAbstractButton>(second)};
    size_t turn = 0;
    for (auto _ : state) {
        choices[turn++ % 2]->click();
        wizard.paintChanges();
    }
}
BENCHMARK_CAPTURE(ChoosingOneOfTwo, system, "1.", "Windows", "Linux")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ChoosingOneOfTwo, template, "1.", "Ubuntu 24.04 LTS Server (x86_64)", "Ubuntu 24.04 LTS Server ARM64")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ChoosingOneOfTwo, tier, "2.", "Micro", "Pro")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ChoosingOneOfTwo, image, "3.", "0.iso", "1.iso")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ChoosingOneOfTwo, port, "3.", "HTTPS", "SSH")->Unit(benchmark::kMillisecond);

void MovingASlider(benchmark::State& state) {
    ShownWizard wizard("2.");
    auto& slider = wizard.control<QAbstractSlider>("Virtual CPU Cores");
    bool up = false;
    for (auto _ : state) {
        // The first key is Right, the next Left and so on, so the value swings between two
        // neighbours instead of running to the end of the slider, where a key would change
        // nothing.
        QKeyEvent key(QEvent::KeyPress, (up = !up) ? Qt::Key_Right : Qt::Key_Left, Qt::NoModifier);
        QCoreApplication::sendEvent(&slider, &key);
        wizard.paintChanges();
    }
}
BENCHMARK(MovingASlider)->Unit(benchmark::kMillisecond);

void TypingTheName(benchmark::State& state) {
    ShownWizard wizard("1.");
    auto& field = wizard.control<QLineEdit>("VM Name");
    for (auto _ : state) {
        // The name grows to 20 characters and then swings between 19 and 20, so the length hardly
        // changes however many turns the benchmark takes.
        field.text().size() < 20 ? field.insert("a") : field.backspace();
        wizard.paintChanges();
    }
}
BENCHMARK(TypingTheName)->Unit(benchmark::kMillisecond);

} // namespace
