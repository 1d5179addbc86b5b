/*
 * Chooses between a welcome and the selected machine's inspector. With a machine selected, it
 * bundles the studio, the machine and its status into one `InspectedMachine` and hands that to the
 * header and the tab content. The tab picker between them writes the studio's
 * `selectedInspectorTab`, which the content reads to decide what to show.
 */
#include "VexoVM/Inspector/VMDetailAndConsoleCardView.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoVM/Inspector/InspectorViews.h"

using namespace UI;
using namespace VexoGlassTokens;

// Both buttons act on the studio by reference, so it has to outlive this view. One opens the
// creation wizard, the other just switches the section.
static View emptyWelcomeView(VMStudioViewModel& studio) {
    const View create = VexoPrimaryButton(vexoText("Create Virtual Machine", "Yeni Sanal Makine Oluştur"),
                                          "plus.circle.fill", [&] { studio.presentCreationWizard(); });
    const View templates =
        VexoButton(vexoText("OS Templates & Downloader", "OS Şablonları & İndirici"), "arrow.down.circle.fill",
                   [&] { studio.selectedSection = VMStudioSection::templates; });
    return Column(
               16,
               {VexoBrandMark(56, VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)),
                Text(vexoText("VexoVM Pro — Virtualization Studio", "VexoVM Pro — Sanallaştırma Stüdyosu"))
                    .font(TextStyle::Title2, QFont::Bold)
                    .foreground(Qt::white),
                Text(vexoText(
                         "Linux (+ Cloud-Init, RAM Hibernation) & Windows with Snapshots, TCP Port Forwarding, Serial "
                         "TTY & Burner Sandboxes.",
                         "Snapshot, TCP Port Yönlendirme, Seri TTY, Zero-Touch "
                         "Cloud-Init ve Burner İzole Ortamlarıyla Linux (+ RAM Hazırda Bekletme) & Windows."))
                    .font(TextStyle::Callout)
                    .foreground(textSecondary)
                    .frame({.maxWidth = 560}),
                Row(12, {create, templates})})
        .textAlign(Center)
        .padding(32)
        .fillBoth();
}

// The segments come from the enum itself, in its order: a new tab appears here without an edit,
// but needs its own case in `inspectorTab`.
static View inspectorTabPicker(VMStudioViewModel& studio) {
    QList<Choice<VMInspectorTab>> tabs;
    for (const auto tab : Platform::allCases<VMInspectorTab>()) tabs.append({tab, title(tab, VexoLanguage::current())});
    return Segments(vexoText("Inspector", "Denetçi"), studio.selectedInspectorTab, tabs);
}

View VMDetailAndConsoleCardView(VMStudioViewModel& studio) {
    return Component([&studio] {
        const auto machine = studio.selectedMachine();
        // Must come before the machine is dereferenced below; no selection is an ordinary state.
        if (!machine) return emptyWelcomeView(studio);
        const InspectedMachine shown{studio, *machine, studio.status(machine->id)};
        return Column(0,
                      {headerCard(shown).padding({16, 16, 16, 10}), inspectorTabPicker(studio).padding({16, 0, 16, 10}),
                       Divider(borderSubtle), VMLiveInspectorTabsView(shown).fillBoth()});
    });
}
