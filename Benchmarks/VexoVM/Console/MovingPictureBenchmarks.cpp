/*
 * Measures what it costs to bring a guest's new picture into a console window. A ScreenPeer plays
 * the guest at one end of a socket, and the console's bridge shows the display at the other end.
 * Each round sends one full picture and turns the event loop until the damage has been reported
 * and handled.
 */
#include "Platform/UI/Root.h"
#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include "Tests/Support/ScreenPeer.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

// The processor time of one frame, on all threads; a guest sends up to thirty a second.
static void consoleWithMovingPicture(benchmark::State& state) {
    const QTemporaryDir folder;
    VMStore store(folder.path());
    ScriptedDesktop desktop;
    VMStudioViewModel studio(store, desktop);
    VMConsole console(VMMachineSpec::forGuest(VMGuestOS::linux), studio);
    console.ui.autoResizeDisplay = false;
    UI::Root window([&console] { return VMConsoleWindowView(console); });
    window.resize(int(state.range(0)), int(state.range(1)) + 40); // the toolbar's height
    window.show();
    constexpr quint32 width = 1920, height = 1200, format = 0x20020888;
    ScreenPeer guest;
    console.bridge.show(
        std::make_unique<Platform::GuestDisplay>(Platform::ScreenConnection::open(guest.takeSocket(), false)));
    QByteArray picture(4 * width * height, '\0');
    for (auto _ : state) {
        bool painted = false;
        // The bridge's own handler is still called, and is put back at the end of the round: the
        // wrapper refers to a local flag, and wrappers would otherwise pile up.
        const auto paint = console.bridge.onDamage;
        console.bridge.onDamage = [&](const QRegion& damage) {
            paint(damage);
            painted = true;
        };
        // Each byte goes up by one, so the whole frame differs from the last one. After 256 frames
        // the values begin again.
        picture.fill(char(picture[0] + 1));
        guest.tell("Scanout", "uuuuay", {width, height, 4 * width, format}, picture);
        while (!painted) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // One more turn for what the damage has posted, so that it counts for this frame.
        QCoreApplication::processEvents();
        console.bridge.onDamage = paint;
    }
}
BENCHMARK(consoleWithMovingPicture)
    ->Args({1920, 1200}) // pixel for pixel
    ->Args({1280, 800})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
