#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVMCore/Guests/VMSSHConfigSyncEngine.h"

using namespace UI;
using namespace VexoGlassTokens;

// As it is typed: equal means that saving would change nothing.
struct Identity {
    QString name, tags, notes;
    bool operator==(const Identity& other) const {
        return name.trimmed() == other.name.trimmed() && notes.trimmed() == other.notes.trimmed() &&
               (tags == other.tags || VMMachineSpec::parseTags(tags) == VMMachineSpec::parseTags(other.tags));
    }
};
using IdentityForm = EditedForm<Identity>;

static View tagChip(VMStudioViewModel& studio, const QString& tag) {
    return VexoBadge(u'#' + tag, VMVisualStyle::accent(), {.size = 10})
        .onPress([&studio, tag] { studio.searchQuery = tag; })
        .tooltip(vexoText("Filter sidebar by #{0}", "Kenar çubuğunu #{0} ile filtrele", {tag}));
}

static View identitySummary(const InspectedMachine& shown, bool isExpanded) {
    const VMMachineSpec& machine = shown.machine;
    if (!machine.tags.isEmpty()) {
        const View chips =
            LazyRow(5, rowsOf(machine.tags, std::identity(),
                              [&studio = shown.studio](const QString& tag) { return tagChip(studio, tag); }));
        return Scroll({.axes = Qt::Horizontal, .indicators = false}, chips).fixedSize(false, true);
    }
    return VexoCaption(isExpanded ? QString() : machine.notes.section(u'\n', 0, 0)).lineLimit(1).fillWidth(Leading);
}

static View identityHeader(const InspectedMachine& shown, Published<bool>& expanded) {
    const bool isExpanded = *expanded;
    const auto toggle = [&expanded] { expanded = !*expanded; };
    const View title = Label(vexoText("Identity, Tags & Operator Notes", "Kimlik, Etiketler & Notlar"), "tag.fill")
                           .font(TextStyle::Headline)
                           .foreground(VMVisualStyle::accent());
    return Row(
        8,
        {Row(7, {DisclosureArrow(isExpanded), title}).onPress(toggle).fixedSize(), identitySummary(shown, isExpanded),
         VexoButton(isExpanded ? vexoText("Collapse", "Gizle") : vexoText("Edit Name / Notes", "Ad / Not Düzenle"), {},
                    toggle)
             .fixedSize()});
}

// What the machine would be called once that name is saved.
static View namesPreview(const InspectedMachine& shown, const QString& typed) {
    const QString wanted = plainName(typed),
                  name = wanted.isEmpty() ? shown.machine.name : shown.studio.work().freeName(wanted, shown.machine.id);
    QList<VMMachineSpec> machines = *shown.studio.machines;
    for (VMMachineSpec& machine : machines)
        if (machine.id == shown.machine.id) machine.name = name;
    const QString alias = VMSSHConfigSyncEngine::sshAlias(shown.machine.id, machines);
    return Text("SSH: ssh " + alias + "  ·  Web: " + alias + ".localhost")
        .font(TextStyle::Caption2)
        .monospaced()
        .foreground(textSecondary)
        .lineLimit(1)
        .truncation(Qt::ElideMiddle);
}

static View identityEditor(const InspectedMachine& shown, const IdentityForm& form) {
    const auto saveChanges = [&studio = shown.studio, id = shown.machine.id, form] {
        const auto [name, tags, notes] = form.now();
        studio.request(form.edits.savedBy(studio.saveIdentity(id, name, tags, notes)));
    };
    const QString notes = vexoText("Notes (setup hints, local URLs, reminders)",
                                   "Notlar (kurulum ipuçları, yerel adresler, hatırlatmalar)");
    const auto reset = [&] {
        return VexoButton(vexoText("Reset", "Sıfırla"), {}, [&edits = form.edits] { edits.changed.set({}); });
    };
    return Group({Row(8, {VexoField(vexoText("Display Name", "Görünen Ad"), "Ubuntu 24.04 LTS",
                                    form.field(&Identity::name), {.onSubmit = saveChanges}),
                          VexoField(vexoText("Tags (comma-separated)", "Etiketler (virgülle ayırın)"),
                                    "dev, docker, arm64", form.field(&Identity::tags), {.onSubmit = saveChanges})}),
                  VexoField(notes, TextArea(vexoText("Add notes for this VM…", "Bu VM için not ekleyin…"),
                                            form.field(&Identity::notes), {2, 5}, {.name = notes})),
                  VexoSpread(namesPreview(shown, form.now().name),
                             Group({when(form.now() != form.stored, reset),
                                    VexoPrimaryButton(vexoText("Save Changes", "Kaydet"), "checkmark.circle.fill",
                                                      saveChanges)}))})
        .key(keyText(shown.machine.id)); // what is typed on goes to no other machine
}

View VMIdentityAndNotesCardView(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    const Identity stored{machine.name, machine.tags.join(", "), machine.notes};
    return Editing(machine.id, stored, [shown](const IdentityForm& form) {
        return Component([shown, form](Published<bool>& isExpanded) {
            return VexoCard({identityHeader(shown, isExpanded),
                             when(*isExpanded, [&] { return identityEditor(shown, form); })})
                .onAppear([&isExpanded, form] {
                    if (form.now() != form.stored) isExpanded = true;
                });
        });
    });
}
