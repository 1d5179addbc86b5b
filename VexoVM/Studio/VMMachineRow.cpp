/*
 * Draws one machine as a row of the sidebar and builds the menu of what can be done with it. A
 * click writes the machine's id to viewModel.selectedMachineID, and a row is highlighted when
 * selectedMachine() has its id, so rows needn't know of each other. The menu is made in two steps:
 * menuGroups proposes actions by the machine's status, and machineMenu drops those that aren't
 * available.
 */
#include "VexoVM/Studio/VMMachineRow.h"
#include "Platform/UI/TextScale.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMStateMark.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using VMVisualStyle::accent;

// Reads "4c · 8 GB · 64 GB", for example. It has a higher priority than the tag that may stand
// beside it, so the tag is cut first.
static View sizeLine(const VMMachineSpec& machine) {
    return Text(QStringLiteral("%1c · %2 GB · %3 GB")
                    .arg(machine.cpuCount)
                    .arg(machine.memoryGB)
                    .arg(machine.diskSizeGB))
        .font(10)
        .monospaced()
        .lineLimit(1)
        .foreground(VexoGlassTokens::textSecondary)
        .priority(1);
}

static ButtonStyle rowStyle(bool isSelected) {
    const Shape shape = Rounded(9);
    return {.look =
                [=](const ButtonState& state) {
                    // Selected goes before pressed, and pressed before hovered. A selected row
                    // stays at 0.12 whatever the pointer does; another goes from 0.04 to 0.08
                    // under the pointer and to 0.11 when pressed.
                    const double fill = isSelected ? 0.12 : state.pressed ? 0.11 : state.hovered ? 0.08 : 0.04;
                    const QColor border = isSelected ? faded(accent(), 0.6) : Qt::transparent;
                    return state.label.padding(9, 8).background(shape.fill(faded(Qt::white, fill)).border(border, 1));
                },
            .shape = shape};
}

View VMMachineRow(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    // machine is captured as a copy, since the reference is only sure to hold during this call,
    // while the component is built from the lambda.
    return Component([&viewModel, machine] {
        const auto selected = viewModel.selectedMachine();
        const VMRunState state = viewModel.status(machine.id).state;
        View sizes = sizeLine(machine);
        if (!machine.tags.isEmpty()) { // cut where need be, but not down to nothing
            const View tag = VexoBadge(u'#' + machine.tags.first(), accent(), {.size = 8.5})
                                 .frame({.idealWidth = 40 * textScale(), .maxWidth = Infinity, .align = Leading});
            // Without room for the sizes and a tag at its ideal width, the sizes stand alone. Only
            // the first tag is ever tried.
            sizes = FirstThatFits({Row(4, {sizes, tag}), sizes});
        }
        const View label =
            Row(9, {VexoTile(facts(machine.guestOS).symbolName, VMVisualStyle::color(machine.guestOS), 28),
                    Column(2, Leading,
                           {Text(machine.name)
                                .font(12.5, QFont::DemiBold)
                                .foreground(Qt::white)
                                .lineLimit(1)
                                .truncation(Qt::ElideMiddle),
                            sizes})
                        .fillWidth(Leading),
                    VMStateMark(state)});
        // From the machines or the snapshots a click changes just the selection; from any other
        // section it also leads to the machines.
        const auto choose = [&viewModel, id = machine.id] {
            viewModel.selectedMachineID = id;
            const auto section = *viewModel.selectedSection;
            if (section != VMStudioSection::machines && section != VMStudioSection::snapshots)
                viewModel.selectedSection = VMStudioSection::machines;
        };
        const bool isSelected = selected && selected->id == machine.id;
        const View row = Button(label, choose).with(rowStyle(isSelected));
        return ContextMenu(heardAsSelected(row, isSelected),
                           [&viewModel, id = machine.id] { return machineMenu(viewModel, id); });
    });
}

// Those that can't be done now are left out.
static QList<QList<VMMachineAction::Kind>> menuGroups(const VMRuntimeStatus& status) {
    using enum VMMachineAction::Kind;
    // Offered in each state. remove has a group of its own, so that a divider sets it apart from
    // the harmless ones.
    QList<QList<VMMachineAction::Kind>> groups{{rename, clone, revealBundle}, {remove}};
    if (status.isLive())
        return QList<QList<VMMachineAction::Kind>>{
                   {openConsole, sendFiles, copyDropPortal, openReceivedFiles, installGuestTools, openRemoteDesktop},
                   {hibernate, close}} +
               groups;
    // Prepended, so that what belongs to the state comes above the general groups, as in the live
    // case.
    if (status.state == VMRunState::stopping) groups.prepend({openConsole, giveUpShutdown});
    if (!facts(status.state).isActive) groups.prepend({start, startBurner});
    return groups;
}

MenuItems machineMenu(VMStudioViewModel& viewModel, const QUuid& id) {
    MenuItems items;
    // A machine that is no longer known gets an empty menu, before its status or actions are asked
    // for.
    if (!viewModel.machine(id)) return items;
    for (const auto& group : menuGroups(viewModel.status(id))) {
        if (!items.isEmpty()) items << MenuDivider();
        for (const auto kind : group)
            if (const auto action = viewModel.action(kind, id); action.isAvailable())
                items << MenuItem{.title = action.title(),
                                  .action = action,
                                  .symbol = action.symbol(),
                                  .role = kind == VMMachineAction::remove ? Role::Destructive : Role::Normal};
    }
    return items;
}
