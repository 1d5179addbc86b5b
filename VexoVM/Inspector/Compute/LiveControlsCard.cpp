/*
 * Builds the card that changes a running machine's memory balloon and display size. Its buttons
 * only send requests to the studio; the badge shows the balloon target from the machine's status.
 */
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVMCore/Machines/VMHostFit.h"

using namespace UI;

static View liveDisplayMenu(const InspectedMachine& shown) {
    // Copies shown, because the menu may ask for its items after this function has returned.
    const auto presets = [shown] {
        MenuItems items;
        for (const auto& preset : VMDisplayPreset::allPresets())
            items.append({preset.label, shown.request(&VMStudioViewModel::applyLiveDisplayResolution, preset)});
        return items;
    };
    return MenuButton(vexoText("Resize Display Live", "Ekranı Canlı Boyutlandır"), "display", presets)
        .with(VexoGlassButtonStyle());
}

View liveRuntimeHotControlsCard(const InspectedMachine& shown) {
    // Bytes to MB by a shift of 20 bits: 8589934592 bytes give 8192.
    const qint64 totalMB = VMHostFit::memoryHere(shown.machine) >> 20;
    // Multiplies before it divides, as 75 / 100 would be 0 in whole numbers. Of 8192 MB, 75
    // percent is 6144.
    const auto share = [&](int percent) {
        return shown.request(&VMStudioViewModel::applyLiveMemoryBalloon, totalMB * percent / 100);
    };
    // Without a balloon target the full memory is shown on both sides.
    const QString balloon =
        QString("Balloon RAM: %1 / %2 MB").arg(shown.status.balloonTargetMB.value_or(totalMB)).arg(totalMB);
    return VexoTitledCard(
        {.title =
             vexoText("Live Runtime Hot-Controls (Zero Reboot)", "Canlı Çalışma Anı Kontrolleri (Yeniden Başlatmasız)"),
         .symbol = "bolt.horizontal.circle.fill",
         .color = VexoGlassTokens::success,
         .trailing = VexoBadge(balloon, VMVisualStyle::accent(), {.size = 10.5})},
        {Flow(8, 6,
              {VexoButton(vexoText("Reclaim 50% RAM to Host", "%50 RAM'i Ana Makineye İade Et"), {}, share(50)),
               VexoButton(vexoText("75% RAM", "%75 RAM"), {}, share(75)),
               VexoPrimaryButton(vexoText("Restore 100% RAM", "%100 RAM Geri Ver"), {}, share(100)),
               liveDisplayMenu(shown)})});
}
