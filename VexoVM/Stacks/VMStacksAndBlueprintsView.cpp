/*
 * Builds the page for groups of machines that boot, hibernate and are snapshotted together: a card
 * for each stack, a form for a new one, and a card for blueprint and archive files. A card asks
 * the stack manager for the stack's machines whenever it is built, and its buttons are enabled by
 * what those machines can do at that moment. The buttons create operations that the studio runs;
 * the snapshot and the deletion of a stack ask first. The form keeps its picks in a draft until
 * the stack has been created.
 */
#include "VexoVM/Stacks/VMStacksAndBlueprintsView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The draft of a new stack. The place of an id in `members` is its only record of the boot order,
// so the list must not be sorted.
struct StackBuilder : Platform::TaskOwner {
    Published<QString> name, notes;
    Published<QList<QUuid>> members; // in boot order
    Published<qint64> staggerSeconds{2};

    // A second click removes the machine, and a third puts it at the end: A, B, C becomes B, C and
    // then B, C, A. Since removal is tried first, no id gets in twice.
    void toggle(const QUuid& id) {
        members.change([&](QList<QUuid>& list) {
            if (!list.removeOne(id)) list << id;
        });
    }
    // The deleted ones are dropped from a copy, and `members` itself stays as it is. Both the
    // numbers on the pills and the creation use this list, so the order shown is the order handed
    // over: if B of A, B, C is gone, C shows as 2.
    QList<QUuid> chosen(const VMStudioViewModel& studio) const { // one may have been deleted since
        QList<QUuid> there = *members;
        there.removeIf([&](const QUuid& id) { return !studio.machine(id); });
        return there;
    }
    QCoro::Task<> create(VMStudioViewModel& studio) {
        // The pause isn't among the fields to empty, so the next stack starts with the one set
        // last.
        const auto emptyFields = emptying(name, notes, members);
        // A failure comes back as a value here, and then the name, the notes and the picks stay
        // for another try.
        if (!co_await Platform::Failure::of(
                studio.requested(studio.stackManager().createStack(*name, *notes, chosen(studio), *staggerSeconds))))
            emptyFields();
    }
};

// The builder is held by reference, so it has to outlive this view; it is the draft of the card
// around it.
View memberChoices(VMStudioViewModel& studio, StackBuilder& builder) {
    return Component([&studio, &builder] {
        if (studio.machines->isEmpty())
            return VexoCaption(vexoText("No virtual machines yet.", "Henüz sanal makine yok."));
        const QList<QUuid> chosen = builder.chosen(studio);
        return Flow(6, 6, each(*studio.machines, &VMMachineSpec::id, [&](const VMMachineSpec& machine) {
                        // This is -1 for a machine that isn't picked, so the test is for 0 or
                        // more. The first pick has place 0 and is labelled "1.".
                        const qsizetype place = chosen.indexOf(machine.id);
                        return VexoSelectablePill(
                            {.selected = place >= 0}, [&builder, id = machine.id] { builder.toggle(id); },
                            place >= 0 ? QString::number(place + 1) + ". " + machine.name : machine.name,
                            facts(machine.guestOS).symbolName);
                    }));
    });
}

View newStackCard(VMStudioViewModel& studio) {
    // The draft isn't tied to an id: there is one for the whole section. Its pause starts at 2
    // seconds and can be set from 0 to 30.
    return Drafting<StackBuilder>([&studio](StackBuilder& builder) {
        return VexoTitledCard(
            {vexoText("New Stack", "Yeni Yığın"), "plus.circle.fill"},
            {Row(10, {VexoField(vexoText("Name", "Ad"), vexoText("Web Lab", "Web Laboratuvarı"), builder.name),
                      VexoField(vexoText("Notes", "Notlar"), vexoText("Optional", "Opsiyonel"), builder.notes)}),
             VexoField(vexoText("Members: pick them in the order in which they boot", "Üyeler: açılış sırasıyla seçin"),
                       memberChoices(studio, builder)),
             Row(24, {VexoStepperRow<qint64>(vexoText("Pause between boots", "Açılışlar arası bekleme"),
                                             builder.staggerSeconds, {0, 30}, vexoText(" s", " sn"))
                          .accessible({}, vexoText(" s", " sn"))
                          .frame({.maxWidth = 280}),
                      Spacer(),
                      VexoTaskButton(vexoText("Create Stack", "Yığın Oluştur"), "square.stack.3d.up.fill",
                                     [&] { return builder.create(studio); }, {.primary = true})
                          .fixedSize()})});
    });
}

// Holds the stack by value, as its card may be rebuilt or gone while the question is open. No
// machine is named to ask, because the question is about several.
Operation askAndSnapshotStack(VMStudioViewModel& studio, VMStackSpec stack) {
    const Platform::AlertAnswer answer = co_await studio.ask(
        {.message = vexoText("Snapshot every VM in '{0}'", "'{0}' yığınındaki her VM için snapshot al", {stack.name}),
         .information = vexoText(
             "Those that run are hibernated for it, one after the other. One with NVMe or a legacy BIOS must be shut "
             "down first.",
             "Çalışanlar bunun için sırayla hazırda bekletilir. NVMe'li veya eski BIOS'lu VM önce kapatılmalıdır."),
         .buttons = {{.title = vexoText("Take Snapshots", "Snapshot Al"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}},
         .field = Platform::Alert::Field{.placeholder = "Stack " + stack.name}},
        {});
    // 0 is Take Snapshots, the first button in the list above. Any other answer ends the operation
    // before the first snapshot.
    if (answer.button != 0) throw Declined();
    co_return co_await studio.stackManager().snapshotStack(stack.id, answer.text);
}

// Only the id is used after the question; the name serves for its text. A no has to leave
// confirmLoss as an exception, since nothing here checks for one.
Operation askAndDeleteStack(VMStudioViewModel& studio, VMStackSpec stack) {
    co_await studio.confirmLoss(vexoText("Delete the stack '{0}'?", "'{0}' yığını silinsin mi?", {stack.name}),
                                vexoText("Its machines stay as they are.", "Makineleri olduğu gibi kalır."),
                                vexoText("Delete Stack", "Yığını Sil"));
    co_return co_await studio.stackManager().deleteStack(stack.id);
}

View stackMember(VMStudioViewModel& studio, const VMMachineSpec& machine, qsizetype place) {
    return VexoWell(
        Row(8, {Text(QString::number(place)).font(11, QFont::Bold).monospaced().foreground(textSecondary),
                Symbol(facts(machine.guestOS).symbolName).foreground(VMVisualStyle::color(machine.guestOS)),
                // One above the other: beside a long state no room would be left for the name.
                Column(4, Leading,
                       {Text(machine.name).font(12.5, QFont::DemiBold).lineLimit(1).truncation(Qt::ElideMiddle),
                        VMRunStatePill(studio.status(machine.id)).fixedSize()})
                    .fillWidth(Leading)}));
}

// Decides for each button whether it is offered, from the members given. With no members all of
// them are off, because any_of over an empty list is false and the other two tests ask for a
// member.
View stackButtons(VMStudioViewModel& studio, const VMStackSpec& stack, const QList<VMMachineSpec>& members) {
    VMStudioStacks& stacks = studio.stackManager();
    const QUuid id = stack.id;
    // One member that can is enough: with two running and one stopped, the stack can still be
    // started. The operation then gets the id of the whole stack, not a list of those that can.
    const auto anyCan = [&](VMMachineAction::Kind kind) {
        return std::ranges::any_of(
            members, [&](const VMMachineSpec& machine) { return studio.action(kind, machine.id).isAvailable(); });
    };
    // Takes a function that makes the operation, not the operation, so nothing is created while
    // drawing and each click gets a new one. The function is copied into the handler, which
    // outlives this call. The button receives the task of requestAndWait and so has something to
    // wait for.
    const auto button = [&](const QString& title, const QString& symbol, bool isOffered,
                            std::function<Operation()> operation, bool primary = false) {
        const auto work = [&studio, operation] { return studio.requestAndWait(operation()); };
        return VexoTaskButton(title, symbol, work, {.primary = primary}).disabled(!isOffered);
    };
    // The three start buttons differ only in these options. The manager is held by reference, as
    // it belongs to the studio and not to this card.
    const auto start = [&stacks, id](VMStudioViewModel::StartOptions options) {
        return [&stacks, id, options] { return stacks.startStack(id, options); };
    };
    // The plain start action also decides for Headless and Burner; neither has a test of its own
    // here.
    const bool canStart = anyCan(VMMachineAction::start);
    return Flow(7, 7,
                {button(vexoText("Boot Stack", "Yığını Başlat"), "play.fill", canStart, start({}), true),
                 button("Headless", "terminal.fill", canStart, start({.headless = true})),
                 button("Burner", "flame.fill", canStart, start({.burner = true})).tooltip(burnerMeaning()),
                 button(vexoText("Hibernate", "Hazırda Beklet"), "moon.zzz.fill", anyCan(VMMachineAction::hibernate),
                        [&stacks, id] { return stacks.hibernateStack(id); }),
                 button(vexoText("Snapshot…", "Snapshot…"), "camera.fill", !members.isEmpty(),
                        [&studio, stack] { return askAndSnapshotStack(studio, stack); }),
                 button(vexoText("Shut Down", "Kapat"), "power",
                        std::ranges::any_of(members, [&](const auto& member) { return stacks.shutsDown(member.id); }),
                        [&stacks, id] { return stacks.stopStack(id); }),
                 button(vexoText("Export YAML…", "YAML Dışa Aktar…"), "doc.text", !members.isEmpty(), [&stacks, stack] {
                     // The members are looked up again at the click, so the export doesn't depend
                     // on the list from the last drawing. Name and pause come from the copied
                     // stack.
                     return stacks.exportBlueprintYAML(stack.name, stack.staggerSeconds, stacks.machines(stack));
                 })});
}

View stackCard(VMStudioViewModel& studio, const VMStackSpec& stack) {
    // The stack is copied because the component is built again after the reference has ended.
    return Component([&studio, stack] {
        const QList<VMMachineSpec> members = studio.stackManager().machines(stack);
        Views rows;
        // The number is taken before the row is added, so counting starts at 1. It counts the
        // machines found now: a deleted one leaves no gap.
        for (const VMMachineSpec& machine : members)
            rows.push_back(stackMember(studio, machine, qsizetype(rows.size()) + 1));
        const View trailing =
            Row(8, {VexoBadge(vexoText("{0} s between boots", "açılışlar arası {0} sn", {stack.staggerSeconds}),
                              textSecondary, {.symbol = "clock.fill", .plain = true}),
                    VexoSymbolButton("trash", vexoText("Delete Stack", "Yığını Sil"), danger,
                                     [&studio, stack] { studio.request(askAndDeleteStack(studio, stack)); })});
        // A stack that has lost all its machines keeps its card, with a caption in place of the
        // grid, so that it can still be deleted.
        return VexoTitledCard(
            {.title = stack.name, .symbol = "square.stack.3d.up.fill", .subtitle = stack.notes, .trailing = trailing},
            {members.isEmpty() ? VexoCaption(vexoText("The machines of this stack no longer exist.",
                                                      "Bu yığının makineleri artık yok."))
                               : Grid({.minimum = 250}, rows),
             stackButtons(studio, stack, members)});
    });
}

View filesCard(VMStudioViewModel& studio) {
    return Component([&studio] {
        const auto exportAll = [&studio] {
            // All machines together have no stack to take a name or a pause from, so both are
            // fixed here, the pause at 2 seconds. The list is read at the click.
            studio.request(studio.stackManager().exportBlueprintYAML("All-VexoVM-Fleet", 2, *studio.machines));
        };
        return VexoTitledCard(
            {.title = vexoText("Blueprints", "YAML Şablonları"),
             .symbol = "doc.text",
             .subtitle = vexoText(
                 "A blueprint describes machines in YAML. It holds no disks: importing it makes new, empty ones.",
                 "Bir şablon makineleri YAML ile tanımlar. Disk içermez: içe aktarınca yeni, boş makineler oluşur.")},
            {Flow(7, 7,
                  {VexoButton(vexoText("Import YAML Blueprint…", "YAML Şablonunu İçe Aktar…"), "square.and.arrow.down",
                              [&studio] { studio.request(studio.stackManager().importBlueprintYAML()); }),
                   VexoButton(vexoText("Export All VMs…", "Tüm VM'leri Dışa Aktar…"), "doc.text", exportAll)
                       .disabled(studio.machines->isEmpty()),
                   VexoButton(vexoText("Import Portable Archive…", "Taşınabilir Arşivi İçe Aktar…"), "archivebox.fill",
                              [&studio] { studio.request(studio.disks().pickAndImportPortableArchive()); })})});
    });
}

} // namespace

View VMStacksAndBlueprintsView(VMStudioViewModel& studio) {
    // The number of stack cards changes, so the two cards after them carry fixed keys. These
    // identify them apart from their place, which matters for the form, as it holds a draft.
    return Component([&studio] {
        const auto section = VMStudioSection::stacks;
        return VexoPage(
            {VexoPageHeading({title(section, VexoLanguage::current()),
                              vexoText("Boot, hibernate and snapshot a group of machines as one.",
                                       "Bir grup makineyi birlikte başlatın, bekletin ve snapshot'ını alın."),
                              symbolName(section)}),
             each(*studio.stacks, &VMStackSpec::id, [&](const VMStackSpec& stack) { return stackCard(studio, stack); }),
             newStackCard(studio).key("new"), filesCard(studio).key("files")});
    });
}
