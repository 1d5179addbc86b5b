/*
 * Builds the two forms that gather first-boot settings and turn them into a seed ISO, one for
 * Linux guests and one for Windows. Each form starts a draft from the machine's record and the
 * studio's first-boot login, hands it to Editing and binds its fields to members of that draft.
 * The button at the bottom reads the draft as it stands at the press, turns it into a plain config
 * with finished() and gives that to VMStudioImages together with the machine's id. The small
 * helpers keep the password, key and button rows alike in both forms.
 */
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Images/VMCloudInitAndISOLabView.h"
#include "VexoVM/Images/VMSeedDrafts.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;

namespace {

// Takes a binding, not a form, so that both drafts can use it though their types differ.
View seedPasswordField(const Binding<QString>& password) {
    return VexoField(vexoText("Password", "Parola"), vexoText("The first-boot password", "İlk açılış parolası"),
                     password, {.masked = true});
}

// For texts of more than one line. The caption is passed twice: to the field around the text area,
// and to the text area as its own name.
View seedLinesField(const QString& caption, const QString& placeholder, const Binding<QString>& text) {
    return VexoField(caption, TextArea(placeholder, text, {2, 5}, {.name = caption}).monospaced());
}

// The two drafts keep the key in different members, sshAuthorizedKey for Linux and key for
// Windows, so the caller passes the binding.
View seedKeyField(const Binding<QString>& key) {
    return seedLinesField(vexoText("SSH public key", "SSH açık anahtarı"), "ssh-ed25519 AAAA…", key);
}

// Takes a function that makes the operation, not a finished operation: build() runs when the
// button's work runs, so the settings are read then and not when the form is drawn. The studio is
// held by reference and has to outlive the button.
View seedButton(VMStudioViewModel& studio, const QString& title, std::function<Operation()> build) {
    const auto work = [&studio, build] { return studio.requestAndWait(build()); };
    return VexoTaskButton(title, "wand.and.stars", work, {.primary = true});
}

} // namespace

// The fields bind to the draft that Editing holds, so typing changes neither the machine's record
// nor the stored draft made here.
View VMCloudInitForm(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    using Config = VMCloudInitConfig;
    VMStudioImages& images = studio.images();
    const VMCloudInitDraft stored(machine, **images.firstBootLogin);
    // The id is copied, since the machine is just a reference and may be gone by the time the form
    // is drawn again or the button is pressed. The studio and its images are kept by reference.
    return Editing(machine.id, stored, [&studio, &images, id = machine.id](const EditedForm<VMCloudInitDraft>& form) {
        // Takes a pointer to a bool of the config. The draft derives from the config, so
        // form.field() can use the same pointer on the draft.
        const auto option = [&](const QString& label, bool Config::*flag) {
            return VexoSwitchRow(label, form.field(flag));
        };
        // The form is captured by value because the button keeps this function after the card's
        // function has returned. form.now() is called inside, so the ISO gets what was typed last.
        const auto build = [&images, form, id] { // the record keeps no password: only the form does
            return images.buildAndAttachCloudInitISO(id, form.now().finished());
        };
        // Host name, user, password, key and switches bind to members of Config. Extra packages
        // and commands are named through VMCloudInitDraft instead, since they are edited as one
        // text each; finished() has to give the config from them.
        return VexoTitledCard(
            {.title = "Linux Cloud-Init (cidata)",
             .symbol = "terminal.fill",
             .color = VMVisualStyle::color(VMGuestOS::linux),
             .subtitle = vexoText(
                 "For cloud images. The user gets sudo without a password; with a key, SSH takes the key only.",
                 "Bulut imajları için. Kullanıcı parolasız sudo alır; anahtar varsa SSH yalnızca anahtarı kabul "
                 "eder.")},
            {
                VexoField(vexoText("Host name", "Ana makine adı"), "vexovm-linux", form.field(&Config::hostname)),
                Row(10, {VexoField(vexoText("User name", "Kullanıcı adı"), "ubuntu", form.field(&Config::username)),
                         seedPasswordField(form.field(&Config::password))}),
                seedKeyField(form.field(&Config::sshAuthorizedKey)),
                option(
                    vexoText("Mount shared folders at /mnt/VexoShare", "Paylaşılan klasörleri /mnt/VexoShare'e bağla"),
                    &Config::autoMountVirtioFS),
                option(vexoText("Install the OpenSSH server", "OpenSSH sunucusunu kur"), &Config::installOpenSSH),
                option(vexoText("Install the SPICE clipboard agent", "SPICE pano aracısını kur"),
                       &Config::installSpiceAgent),
                option(vexoText("Install Docker", "Docker kur"), &Config::installDocker),
                VexoField(vexoText("Extra packages", "Ek paketler"), "git, curl, htop",
                          form.field(&VMCloudInitDraft::packages)),
                seedLinesField(vexoText("Commands to run as root, one a line",
                                        "Root olarak çalışacak komutlar, her satıra bir tane"),
                               {}, form.field(&VMCloudInitDraft::commands)),
                seedButton(studio, vexoText("Build & Attach Cloud-Init ISO", "Cloud-Init ISO Üret & Bağla"), build),
            });
    });
}

// Runs the same way as the Linux form: stored draft, bound fields, then finished() at the press.
// The differences are the Windows settings and the key, which is a text of the draft itself.
View VMWindowsUnattendForm(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    using Config = VMWindowsUnattendConfig;
    VMStudioImages& images = studio.images();
    const VMWindowsUnattendDraft stored(machine, **images.firstBootLogin);
    // Kept by Editing and called with the form, so it copies the machine's id and doesn't hold on
    // to the machine.
    const auto card = [&studio, &images, id = machine.id](const EditedForm<VMWindowsUnattendDraft>& form) {
        const auto option = [&](const QString& label, bool Config::*flag) {
            return VexoSwitchRow(label, form.field(flag));
        };
        // Region and keyboard share this hint. Both may stay empty, and the example in it follows
        // the app's language: en-US in English, tr-TR in Turkish.
        const QString setupAsks = vexoText("en-US; if empty, Setup asks", "tr-TR; boşsa kurulum sorar");
        // The machine's record doesn't say what its disc was built from: only the form does.
        const auto build = [&images, form, id] {
            // finished() returns the plain VMWindowsUnattendConfig that the builder takes, so the
            // draft type stays within the form.
            return images.buildAndAttachWindowsUnattendISO(id, form.now().finished());
        };
        return VexoTitledCard(
            {.title = vexoText("Windows Unattended Setup (OEMDRV)", "Windows Katılımsız Kurulum (OEMDRV)"),
             .symbol = facts(VMGuestOS::windows).symbolName,
             .color = VMVisualStyle::color(VMGuestOS::windows),
             .subtitle =
                 vexoText("For a Windows installer. Setup still asks where to install: this disc never erases a disk.",
                          "Windows yükleyicisi için. Kurulum yine de hedefi sorar: bu disk hiçbir diski silmez.")},
            {
                VexoField(vexoText("Computer name", "Bilgisayar adı"), "VEXOVM-WIN11",
                          form.field(&Config::computerName)),
                Row(10, {VexoField(vexoText("Administrator", "Yönetici"), "Admin", form.field(&Config::username)),
                         seedPasswordField(form.field(&Config::password))}),
                seedKeyField(form.field(&VMWindowsUnattendDraft::key)),
                option(vexoText("Skip the TPM and Secure Boot checks", "TPM ve Secure Boot denetimlerini atla"),
                       &Config::bypassTPMAndSecureBoot),
                option(vexoText("No Microsoft account", "Microsoft hesabı olmadan"),
                       &Config::bypassMicrosoftAccountOOBE),
                option(vexoText("Enable Remote Desktop", "Uzak Masaüstü'nü aç"), &Config::enableRemoteDesktop),
                option(vexoText("Enable the OpenSSH server", "OpenSSH sunucusunu aç"), &Config::enableOpenSSHServer),
                option(vexoText("Turn telemetry down", "Telemetriyi kıs"), &Config::disableTelemetry),
                Row(10, {VexoField(vexoText("Region", "Bölge"), setupAsks, form.field(&Config::locale)),
                         VexoField(vexoText("Keyboard", "Klavye"), setupAsks, form.field(&Config::inputLocale))}),
                seedButton(studio, vexoText("Build & Attach Unattend ISO", "Katılımsız ISO Üret & Bağla"), build),
            });
    };
    // The machine's id goes in beside the draft, so that what is typed belongs to this machine.
    return Editing(machine.id, stored, card);
}
