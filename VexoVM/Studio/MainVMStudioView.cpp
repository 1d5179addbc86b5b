#include "VexoVM/Studio/MainVMStudioView.h"
#include "VexoKit/Look/VexoGlass.h"

UI::View MainVMStudioView(VMStudioViewModel& viewModel) {
    using namespace UI;
    return Column(8, each(viewModel.machines.get(), &VMMachineSpec::id, [](const auto& m) { return Text(m.name); }))
        .fillBoth()
        .background(VexoGroundBackground(VexoProductPalette::deepCobalt));
}
