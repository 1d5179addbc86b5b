#include "VexoVM/Console/VMConsoleWindowView.h"
#include "VexoVM/Console/VMConsoleSerialDrawerView.h"
#include "VexoVM/Console/VMConsoleToolbarView.h"
#include "VexoVM/Console/VZDisplayRepresentable.h"

using namespace UI;

View VMConsoleWindowView(VMConsole& console) {
    return Column(0, {
                         VMConsoleToolbarView(console),
                         VZDisplayRepresentable(console).fillBoth(),
                         Component([&console] {
                             return when(console.ui.isSerialDrawerOpen.get(),
                                         [&] { return VMConsoleSerialDrawerView(console); });
                         }),
                     });
}
