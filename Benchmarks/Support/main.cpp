/*
 * Runs the registered benchmarks under a temporary home directory, which is set before the
 * application object exists so that nothing made later starts out with the user's own.
 */
#include "Platform/Foundation/Tasks.h"
#include "Tests/Support/OwnHome.h"
#include <benchmark/benchmark.h>
#ifdef VEXO_HAS_LOOK
#include "VexoKit/Look/VexoGlass.h"
#endif

int main(int argc, char** argv) {
    const QTemporaryDir home;
    moveHomeTo(home);
    Platform::usePlainEventLoopsInThreads();
#ifdef QT_WIDGETS_LIB
    const QApplication application(argc, argv);
#else
    const QCoreApplication application(argc, argv);
#endif
#ifdef VEXO_HAS_LOOK
    installVexoLook(VexoProductPalette::deepCobalt);
#endif
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
