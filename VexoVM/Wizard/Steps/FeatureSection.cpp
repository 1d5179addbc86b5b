/*
 * Builds the card of switches for what a new machine can do beyond its sizes and media. Each
 * switch is bound straight to a field of the form, so turning it runs none of the form's
 * operations. Which ones appear follows from the guest, the architecture and the host, while the
 * audio, clipboard and serial console switches appear regardless.
 */
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Machines/VMHostFit.h"

using namespace UI;

// Takes the field itself and not its value, because the switch writes to it; the field has to
// outlive the view.
static View featureToggle(const QString& title, const QString& subtitle, Published<bool>& isOn) {
    return VexoWell(VexoSwitchRow(title, isOn, subtitle));
}

// Both variants turn the same field on and off, and only the words differ: an answer file for
// Windows, cloud-init for the others. The caller has already asked canProvision, so it isn't
// checked again here.
static View provisioningToggle(VMCreationFormState& form) {
    if (*form.guestOS == VMGuestOS::windows)
        return featureToggle(vexoText("Windows Unattend ISO (OEMDRV)", "Windows Katılımsız ISO (OEMDRV)"),
                             vexoText("Skip TPM/MSA checks & enable RDP", "TPM/MSA atla & RDP etkinleştir"),
                             form.autoProvisionSeedISO);
    return featureToggle(vexoText("Zero-Touch Cloud-Init ISO", "Sıfır-Dokunuş Cloud-Init ISO"),
                         vexoText("Auto SSH key & VirtioFS", "Oto SSH anahtarı & VirtioFS"), form.autoProvisionSeedISO);
}

View hypervisorFeaturesSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        // A guest that meets none of the conditions sees three switches, one that meets all of
        // them six. Hiding a switch doesn't reset its field.
        const Views switches{
            when(form.isLinuxInStudio() && VMHostFit::canNest(*form.architecture, wizard.host()),
                 [&] {
                     // Nesting needs the host's support for the chosen architecture as well as a
                     // Linux guest, so choosing another architecture can remove this switch.
                     return featureToggle(vexoText("Nested KVM (Docker / VMs)", "İç İçe KVM (Docker / VM)"),
                                          vexoText("Expose /dev/kvm in the guest", "Misafirde /dev/kvm aç"),
                                          form.enableNestedVirt);
                 }),
            when(form.isLinuxInStudio(),
                 [&] {
                     // Depends on the guest alone, so it can remain where nesting isn't offered.
                     return featureToggle(
                         vexoText("Headless Server Mode", "Headless Sunucu Modu"),
                         vexoText("Boot silently with Serial TTY only", "Yalnızca Seri TTY ile sessiz açılış"),
                         form.headlessByDefault);
                 }),
            featureToggle(vexoText("VirtIO Audio (In/Out)", "VirtIO Ses (Giriş/Çıkış)"),
                          vexoText("Bidirectional speaker & microphone", "Çift yönlü hoparlör ve mikrofon"),
                          form.enableAudio),
            featureToggle(
                vexoText("Clipboard Sync (Spice)", "Pano Eşitleme (Spice)"),
                vexoText("Copy & paste between host and guest", "Ana makine ile misafir arasında kopyala/yapıştır"),
                form.enableClipboardSync),
            featureToggle(vexoText("Interactive Serial Console", "Etkileşimli Seri Konsol"),
                          vexoText("Attach VirtIO TTY terminal stream", "VirtIO TTY terminal akışı bağla"),
                          form.enableSerialConsole),
            when(form.canProvision(), [&] { return provisioningToggle(form); })};
        return wizardCard({.title = vexoText("Hypervisor & Hardware Features", "Sanallaştırma ve Donanım Özellikleri"),
                           .symbol = "switch.2"},
                          VexoCardGrid(switches, 240, 9));
    });
}
