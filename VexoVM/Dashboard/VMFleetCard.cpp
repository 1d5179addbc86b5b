#include "VexoVM/Dashboard/VMFleetCard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

static QString fleetSummary(const VMMachineSpec& machine) {
    return QStringLiteral("%1c · %2 GB RAM · %3 GB %4 · %5 snaps · %6 fwd")
        .arg(machine.cpuCount)
        .arg(machine.memoryGB)
        .arg(machine.diskSizeGB)
        .arg(machine.diskBusName())
        .arg(machine.snapshots.size())
        .arg(machine.portForwards.size());
}

static View fleetIdentity(VMStudioViewModel& viewModel, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    const View marks =
        Row(6, {VMRunStatePill(status),
                when(status.guestIPAddress.has_value(),
                     [&] { return Text(*status.guestIPAddress).font(10.5).monospaced().foreground(success); }),
                when(viewModel.guests().connectedGuestToolsVMIDs.contains(machine.id),
                     [] { return VexoBadge("● VexoTools", success); })});
    return Row(12, {VexoTile(facts(machine.guestOS).symbolName, VMVisualStyle::color(machine.guestOS)),
                    Column(3, Leading,
                           {Row(6, {Text(machine.name).font(13, QFont::DemiBold), marks.fixedSize()}),
                            VexoCaption(fleetSummary(machine)).monospaced()})
                        .lineLimit(1)});
}

static View fleetButtons(VMStudioViewModel& viewModel, const QUuid& id, const VMRuntimeStatus& status) {
    using enum VMMachineAction::Kind;
    const auto action = [&](VMMachineAction::Kind kind) { return viewModel.action(kind, id); };
    if (status.isLive())
        return Row(8, {when(action(openConsole).isAvailable(),
                            [&] { return VexoPrimaryButton(vexoText("Display", "Ekran"), {}, action(openConsole)); }),
                       when(action(hibernate).isAvailable(), [&] {
                           return VexoSymbolButton(action(hibernate).symbol(),
                                                   vexoText("Hibernate RAM State", "RAM Durumunu Kaydet"),
                                                   action(hibernate));
                       })});
    const QString boot =
        status.state == VMRunState::hibernated ? vexoText("Resume", "Devam") : vexoText("Boot", "Başlat");
    return Row(8, {VexoPrimaryButton(boot, action(start).symbol(), action(start)),
                   VexoSymbolButton(action(startHeadless).symbol(),
                                    vexoText("Boot Headless (Serial TTY)", "Headless Başlat (Seri TTY)"),
                                    action(startHeadless)),
                   VexoSymbolButton(action(startBurner).symbol(), "Burner Sandbox", action(startBurner))
                       .tooltip(burnerHelp(viewModel, id))})
        .disabled(!action(start).isAvailable());
}

static View fleetRow(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    const VMRuntimeStatus status = viewModel.status(machine.id);
    const auto open = [&viewModel, id = machine.id] {
        viewModel.selectedMachineID = id;
        viewModel.selectedSection = VMStudioSection::machines;
    };
    const View identity = fleetIdentity(viewModel, machine, status).fillWidth(Leading).padding(10).onPress(open);
    return VexoWell(
        Row(0, {identity, fleetButtons(viewModel, machine.id, status).fixedSize().padding({.trailing = 10})}),
        {.padding = 0});
}

View VMFleetCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const View buttons =
            Group({VexoPrimaryButton(vexoText("Create VM", "Yeni VM"), "plus",
                                     [&viewModel] { viewModel.presentCreationWizard(); }),
                   VexoButton(vexoText("Download Linux", "Linux İndir"), "arrow.down.circle.fill",
                              [&viewModel] { viewModel.selectedSection = VMStudioSection::templates; })});
        const View list =
            viewModel.machines->isEmpty()
                ? Text(vexoText("No VMs created yet. Pick an Ubuntu, Debian, Kali, Alpine, or Windows "
                                "template to get started in seconds.",
                                "Henüz VM yok. Saniyeler içinde Ubuntu, Debian, Kali, Alpine veya Windows "
                                "şablonundan başlayın."))
                      .font(TextStyle::Callout)
                      .foreground(textSecondary)
                      .padding(0, 16)
                : LazyColumn(8, *viewModel.machines, &VMMachineSpec::id,
                             [&viewModel](const VMMachineSpec& machine) { return fleetRow(viewModel, machine); });
        return VexoTitledCard({.title = vexoText("Virtual Machine Fleet", "Sanal Makine Filosu"),
                               .symbol = "square.grid.2x2.fill",
                               .color = textPrimary,
                               .trailing = buttons},
                              list);
    });
}
