/*
 * Builds the page on which the selected machine's snapshots are taken, shown and gone back to,
 * with cards for the burner and for automatic snapshots. The page looks up the selected machine
 * whenever it is built and shows an empty state if there is none. The machine picker only writes
 * the studio's selectedMachineID; the cards then follow from the machine that the page passes
 * down. What is typed for a new snapshot lives in a draft for each machine, while the automatic
 * settings are fields of the machine itself.
 */
#include "VexoVM/Snapshots/VMSnapshotsAndBurnerView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMActionButton.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Snapshots/VMSnapshotTreeView.h"
#include "VexoVMCore/Machines/VMSmartGuardInterval.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The draft behind the new snapshot card. Both ways to take a snapshot go through take, so they
// share one isTaking.
struct SnapshotForm : Platform::TaskOwner {
    Published<QString> name, notes;
    Published<bool> isTaking;

    // What was typed stays when it fails.
    QCoro::Task<> take(VMStudioViewModel& studio, Operation operation, std::function<void()> emptyFields) {
        isTaking = true;
        // Failure::of hands a failure back as a value instead of letting it throw. That way the
        // fields are emptied only after success, and isTaking is reset after a failure too.
        if (!co_await Platform::Failure::of(studio.requested(std::move(operation)))) emptyFields();
        isTaking = false;
    }
};

View newSnapshotCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // The suggestion comes from the count, not from the names in use: with three snapshots it is
    // "Snapshot 4", and after deleting one of four it is "Snapshot 4" again.
    const QString usual = "Snapshot " + QString::number(machine.snapshots.size() + 1);
    // The card is built later and repeatedly, so it holds the id and the suggestion by value and
    // not the machine, which is only lent to this call.
    const auto card = [&studio, id = machine.id, usual](SnapshotForm& form) {
        // Read at the click, so it takes what the field holds then. A name of nothing but spaces
        // counts as empty and gives way to the suggestion.
        const auto name = [&form, usual] { return form.name->trimmed().isEmpty() ? usual : form.name->trimmed(); };
        const auto ofDisk = [&, id, name] {
            return form.take(studio, studio.snapshots().createSnapshot(id, name(), form.notes->trimmed()),
                             emptying(form.name, form.notes));
        };
        // No notes go with a live snapshot, so only the name is emptied and notes typed earlier
        // stay in the draft.
        const auto withMemory = [&, id, name] {
            return form.take(studio, studio.snapshots().captureLiveRAMAndDiskSnapshot(id, name()), emptying(form.name));
        };
        // The studio's own actions decide what is offered: quickSnapshot for the disk alone,
        // hibernate for disk and memory. If neither is available, both buttons are off and the
        // hint says to shut down.
        const bool isAtRest = studio.action(VMMachineAction::quickSnapshot, id).isAvailable();
        const bool canSaveMemory = studio.action(VMMachineAction::hibernate, id).isAvailable();
        const QString hint =
            isAtRest ? vexoText("Holds the main disk, and the memory of a hibernated machine.",
                                "Ana diski ve hazırda bekleyen makinenin belleğini saklar.")
            : canSaveMemory
                ? vexoText("A live snapshot hibernates the machine and holds its memory too.",
                           "Canlı snapshot makineyi hazırda bekletir ve belleğini de saklar.")
                : vexoText("Shut the machine down to take a snapshot.", "Snapshot almak için makineyi kapatın.");
        // The emphasis goes to the live button when memory can be saved, and otherwise to the
        // other one. Take Snapshot shows the busy state for both kinds, as isTaking doesn't tell
        // them apart.
        const View buttons = Row(8, {VexoBusyButton(vexoText("Live RAM + Disk", "Canlı RAM + Disk"), "memorychip.fill",
                                                    {.primary = canSaveMemory}, withMemory)
                                         .disabled(!canSaveMemory || *form.isTaking),
                                     VexoBusyButton(vexoText("Take Snapshot", "Snapshot Al"), "camera.fill",
                                                    {.busy = *form.isTaking, .primary = !canSaveMemory}, ofDisk)
                                         .disabled(!isAtRest)});
        return VexoTitledCard({vexoText("New Snapshot", "Yeni Snapshot"), "camera.on.rectangle.fill"},
                              {Row(10, {VexoField(vexoText("Name", "Ad"), usual, form.name),
                                        VexoField(vexoText("Notes", "Notlar"),
                                                  vexoText("Before the upgrade", "Güncellemeden önce"), form.notes)
                                            .disabled(!isAtRest)}),
                               VexoSpread(VexoCaption(hint), buttons)});
    };
    // Draft and view both go by the machine's id, so choosing another machine brings up that
    // machine's form and not the text typed for this one.
    return Drafting<SnapshotForm>(machine.id, card).key(keyText(machine.id));
}

// Takes the bytes by value and shows nothing when copyCost has no text for them. The burner card
// passes the allocated bytes, the automatic snapshots those of the primary disk.
View copyCostCaption(VMStudioViewModel& studio, qint64 bytes) {
    return Component([&studio, bytes] {
        const QString cost = copyCost(studio, bytes);
        return when(!cost.isEmpty(), [&] { return VexoCaption(cost); });
    });
}

View burnerCard(VMStudioViewModel& studio, const QUuid& id) {
    return Component([&studio, id] {
        // One action serves both as the button's content and as the test for whether it is
        // enabled, so the two can't disagree.
        const auto start = studio.action(VMMachineAction::startBurner, id);
        return VexoTitledCard({vexoText("Burner Sandbox", "Burner İzole Ortam"), "flame.fill", warning},
                              {VexoCaption(burnerMeaning()),
                               copyCostCaption(studio, studio.cachedAllocatedDiskBytes.value(id)),
                               VMActionButton(start).disabled(!start.isAvailable())});
    });
}

// With the stored number among them, whatever it is.
QList<Choice<qint64>> includingStored(QList<Choice<qint64>> choices, qint64 stored, const QString& unit = {}) {
    // Without this a picker would have no entry for a value outside its choices. A stored 7 among
    // 3, 5 and 10 gives 3, 5, 10, 7: it is added at the end, not sorted in.
    if (std::ranges::find(choices, stored, &Choice<qint64>::value) == choices.end())
        choices.append({stored, QString::number(stored) + unit});
    return choices;
}

View smartGuardCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // The machine stores plain minutes, not the enum, so a stored number may match none of these.
    // That is why the list passes through includingStored below.
    QList<Choice<qint64>> intervals;
    for (const auto interval : Platform::allCases<VMSmartGuardInterval>())
        intervals.append({facts(interval).minutes, vexoText(facts(interval).labelEN, facts(interval).labelTR)});
    return VexoTitledCard(
        {vexoText("SmartGuard Automatic Snapshots", "SmartGuard Otomatik Snapshot"), "clock.arrow.circlepath", success},
        {VexoPickerRow<qint64>(vexoText("While it runs", "Çalışırken"),
                               machineField(studio, machine, &VMMachineSpec::smartGuardIntervalMinutes),
                               includingStored(intervals, machine.smartGuardIntervalMinutes, vexoText(" min", " dk"))),
         VexoPickerRow<qint64>(vexoText("Keep the newest", "Saklanacak sayı"),
                               machineField(studio, machine, &VMMachineSpec::smartGuardMaxSnapshots),
                               includingStored({{3, "3"}, {5, "5"}, {10, "10"}}, machine.smartGuardMaxSnapshots)),
         copyCostCaption(studio, studio.cachedPrimaryDiskBytes.value(machine.id))});
}

View machinePicker(VMStudioViewModel& studio, const QUuid& selected) {
    return Component([&studio, selected] {
        QList<Choice<QUuid>> machines;
        for (const VMMachineSpec& machine : *studio.machines) machines.append({machine.id, machine.name});
        // The binding reads the fixed value `selected` and writes to the studio. The picker
        // therefore shows a new choice only once the page is built again with the new machine.
        const Binding<QUuid> chosen(selected, [&studio](QUuid id) { studio.selectedMachineID = id; });
        return Row(8, {VMRunStatePill(studio.status(selected)),
                       PopUp(vexoText("Machine", "Makine"), chosen, machines).width(220)});
    });
}

} // namespace

View VMSnapshotsAndBurnerView(VMStudioViewModel& studio) {
    return Component([&studio] {
        const auto section = VMStudioSection::snapshots;
        const auto machine = studio.selectedMachine();
        // Must come before the page below, which uses the machine without a further check.
        if (!machine)
            return VexoEmptyState(
                       {vexoText("No virtual machines yet.", "Henüz sanal makine yok."),
                        vexoText("Snapshots let a machine go back to an earlier state.",
                                 "Snapshot'lar bir makinenin önceki bir duruma dönmesini sağlar."),
                        symbolName(section),
                        {},
                        VexoPrimaryButton(vexoText("Create Virtual Machine", "Yeni Sanal Makine Oluştur"),
                                          "plus.circle.fill", [&studio] { studio.presentCreationWizard(); })})
                .fillBoth();
        return VexoPage(
            {VexoPageHeading({title(section, VexoLanguage::current()),
                              vexoText("Go back to an earlier state, branch from it, or try something on a copy.",
                                       "Önceki bir duruma dönün, ondan dallanın ya da bir kopyada deneyin."),
                              symbolName(section),
                              {},
                              machinePicker(studio, machine->id)}),
             newSnapshotCard(studio, *machine),
             VexoCardGrid({burnerCard(studio, machine->id), smartGuardCard(studio, *machine)}),
             VexoTitledCard({.title = vexoText("Snapshot Tree", "Snapshot Ağacı"),
                             .symbol = "arrow.triangle.branch",
                             .trailing = VexoBadge(QString::number(machine->snapshots.size()), textSecondary)},
                            {VMSnapshotTreeView(studio, *machine)})});
    });
}
