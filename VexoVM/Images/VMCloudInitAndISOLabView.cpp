/*
 * Builds the page on which a guest's first start is prepared: passwords for new guests, a choice
 * of machine, and two forms for its seed disc. When the page appears it starts the lookup of the
 * first-boot login, and a spinner stands in until there is one; the password card and the forms
 * are built only after that. The machine being set up is the studio's own selection, not state of
 * this page. Saving passwords and detaching a disc go through the studio's request calls, with the
 * work itself done by images().
 */
#include "VexoVM/Images/VMCloudInitAndISOLabView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;
using Platform::Published;

static View labMachineCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    QList<Choice<QUuid>> machines;
    for (const VMMachineSpec& other : *studio.machines) machines.append({other.id, other.name});
    // The picker shows this machine's id but writes a choice to the studio's selection, which is
    // where labForms() gets its machine from.
    const Binding<QUuid> chosen(machine.id, [&studio](QUuid id) { studio.selectedMachineID = id; });
    // The id is copied because the machine belongs to the optional in labForms(), which is gone by
    // the time of the click.
    const auto detach = [&studio, id = machine.id] { studio.request(studio.images().detachCloudInitISO(id)); };
    return VexoCard({
        VexoPickerRow<QUuid>(vexoText("Target machine", "Hedef makine"), chosen, machines),
        machine.cloudInitSeedISOPath
            ? VexoNotice(vexoText("The guest reads it at its next start. A new disc takes its place.",
                                  "Misafir bunu bir sonraki açılışta okur. Yeni bir disk bunun yerini alır."),
                         success,
                         {.title = QFileInfo(*machine.cloudInitSeedISOPath).fileName(),
                          .symbol = "opticaldisc.fill",
                          .trailing = VexoTintedButton(vexoText("Detach", "Ayır"), "eject.fill", danger, detach)})
            : VexoCaption(vexoText("No seed disc is attached.", "Bağlı tohum diski yok.")),
    });
}

// Without a selected machine there is nothing to fill the forms from, so the card offers the
// creation wizard instead. The check has to come before every use of the optional below.
static View labForms(VMStudioViewModel& studio) {
    return Component([&studio] {
        const auto machine = studio.selectedMachine();
        if (!machine)
            return VexoCard(
                {VexoEmptyState({.title = vexoText("No machine to set up yet", "Kurulacak makine henüz yok"),
                                 .symbol = "opticaldisc",
                                 .trailing = VexoPrimaryButton(vexoText("New VM", "Yeni VM"), "plus",
                                                               [&] { studio.presentCreationWizard(); })})});
        // Both forms are offered whatever the guest's system is. The swap only puts the Windows
        // form first for a Windows guest.
        Views forms{VMCloudInitForm(studio, *machine), VMWindowsUnattendForm(studio, *machine)};
        if (machine->guestOS == VMGuestOS::windows) std::swap(forms[0], forms[1]);
        // The key ties the forms to one machine. Choosing another machine changes the key, so the
        // grid counts as a new one and the text typed for the previous machine isn't carried over.
        return Group({labMachineCard(studio, *machine), VexoCardGrid(forms, 380).key(keyText(machine->id))});
    });
}

static View firstBootPasswordsCard(VMStudioViewModel& studio, const FirstBootPasswords& kept) {
    // One empty password is enough to count as unread. This only chooses the title of the notice
    // at the end of the card; whether the notice shows at all depends on whyNotKept.
    const bool isUnread = kept.linuxGuests.isEmpty() || kept.windowsGuests.isEmpty();
    return Component([&studio, kept, isUnread](Published<bool>& isShown) {
        const View reveal = VexoButton(*isShown ? vexoText("Hide", "Gizle") : vexoText("Show", "Göster"),
                                       *isShown ? "lock.fill" : "lock.open.fill", [&] { isShown = !*isShown; });
        const auto fields = [&studio, &isShown](const EditedForm<FirstBootPasswords>& form) {
            // The pointer to member selects which password a field edits, so both fields share
            // this builder and are masked or shown together by isShown.
            const auto field = [&](const QString& caption, QString FirstBootPasswords::*password) {
                const TextFieldOptions options{.masked = !*isShown, .name = caption};
                return VexoField(caption, TextField({}, form.field(password), options).monospaced());
            };
            // Save is disabled only when the stored passwords are really kept and the form still
            // equals them. If they could not be kept, the button stays enabled without any edit,
            // so saving can be tried again.
            const bool isSaved = form.stored.areKept && form.now() == form.stored;
            // The form is captured by value because saving runs after this builder has returned.
            // What to save is read through form.now() at that time, not when the button is built.
            const auto save = [&studio, form] {
                return studio.requestAndWait(form.edits.savedBy(studio.images().saveFirstBootPasswords(form.now())));
            };
            return Row(10, Bottom,
                       {
                           field(vexoText("Linux guests", "Linux misafirleri"), &FirstBootPasswords::linuxGuests),
                           field(vexoText("Windows guests", "Windows misafirleri"), &FirstBootPasswords::windowsGuests),
                           VexoTaskButton(vexoText("Save", "Kaydet"), "checkmark", save).disabled(isSaved),
                       });
        };
        return VexoTitledCard(
            {.title = vexoText("First-Boot Passwords", "İlk Açılış Parolaları"),
             .symbol = "key.fill",
             .subtitle = vexoText(
                 "New guests get these unless you give another. Changing them leaves existing guests as they are.",
                 "Başkasını vermezseniz yeni misafirler bunları alır. Değiştirmek mevcut misafirleri etkilemez."),
             .trailing = reveal},
            {Editing(QString(), kept, fields), when(kept.whyNotKept.has_value(), [&] {
                 return VexoNotice(
                     *kept.whyNotKept, warning,
                     {.title = isUnread ? vexoText("The saved passwords can't be read", "Kayıtlı parolalar okunamıyor")
                                        : vexoText("Not in the keyring: note them before you quit",
                                                   "Anahtarlıkta değil: çıkmadan önce not edin")});
             })});
    });
}

View VMCloudInitAndISOLabView(VMStudioViewModel& studio) {
    const auto page = [&studio] {
        const VMStudioSection section = VMStudioSection::cloudInitAndDiskLab;
        // This is the optional inside the published value. It must be tested before its passwords
        // are read, which the choice between the group and the spinner below does.
        const auto& login = *studio.images().firstBootLogin;
        return VexoPage({
            VexoPageHeading(
                {.title = title(section, VexoLanguage::current()),
                 .subtitle = vexoText(
                     "Build a small disc that gives a guest its user, key and software without a question.",
                     "Misafire kullanıcısını, anahtarını ve yazılımlarını sormadan veren küçük bir disk üretin."),
                 .symbol = symbolName(section)}),
            login ? Group({firstBootPasswordsCard(studio, login->passwords), labForms(studio)}) : Spinner().fillWidth(),
        });
    };
    return Component(page).tint(VMVisualStyle::accent()).onAppear([&studio] {
        return studio.images().lookUpFirstBootLogin();
    });
}
