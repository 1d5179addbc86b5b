// Which architecture is the fast one depends on the host, and the section says what is true here.
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoVM/Look/VMAccelerationNotice.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Machines/VMHostFit.h"

using namespace UI;
using namespace VexoGlassTokens;

// ARM64 is asked about first, then x86_64. The last text is reached when the host runs neither
// natively, so both cards then stand for emulation.
static QString architecturesSubtitle(const HostVirtualizationCapabilities& host) {
    if (host.runsNatively(VMArchitecture::arm64Native))
        return vexoText(
            "Native ARM64 runs at bare-metal speed; QEMU TCG runs Intel x86_64 (UEFI or Legacy BIOS).",
            "Yerel ARM64 tam donanım hızında çalışır; QEMU TCG Intel x86_64 (UEFI veya Eski BIOS) çalıştırır.");
    if (host.runsNatively(VMArchitecture::x86_64QEMU))
        return vexoText("Intel x86_64 (UEFI or Legacy BIOS) runs at bare-metal speed; QEMU TCG runs ARM64.",
                        "Intel x86_64 (UEFI veya Eski BIOS) tam donanım hızında çalışır; QEMU TCG ARM64 çalıştırır.");
    return vexoText(
        "KVM is not available here: QEMU TCG emulates ARM64 and Intel x86_64 (UEFI or Legacy BIOS).",
        "Burada KVM kullanılamıyor: QEMU TCG, ARM64 ve Intel x86_64 (UEFI veya Eski BIOS) emülasyonu yapar.");
}

static QString emulatedWords() { return vexoText("Emulated, many times slower.", "Emüle edilir, kat kat yavaştır."); }

// Sorts by two questions: whether the architecture is the host's own, and whether the host runs it
// natively. The colour follows the answer, green for KVM and lavender for emulation, and
// engineCard reuses it for the badge.
static WizardChoice engineWords(VMArchitecture architecture, const HostVirtualizationCapabilities& host) {
    const bool isARM = architecture == VMArchitecture::arm64Native, isNative = host.runsNatively(architecture);
    // Settles the foreign architecture before isNative is looked at, so the cases below speak of
    // the host's own one. Only here does the text warn that emulation is many times slower.
    if (architecture != VMHostFit::ownArchitecture(host))
        return {
            "cpu", isARM ? "ARM64 (QEMU TCG)" : "Intel x86_64 (QEMU TCG)",
            emulatedWords() + u' ' +
                (isARM ? vexoText("For systems that exist only for ARM64.", "Yalnızca ARM64 için çıkan sistemler için.")
                       : vexoText("For Windows 10/7, Android-x86, FreeDOS & legacy ISOs.",
                                  "Windows 10/7, Android-x86, FreeDOS ve eski ISO'lar için.")),
            wizardLavender};
    if (isARM && isNative)
        return {"bolt.shield.fill", "ARM64 (QEMU KVM)",
                vexoText("Near-native CPU, NVMe or RAM hibernation.", "Donanım hızı, NVMe veya RAM hazırda bekletme."),
                success};
    // The host's own architecture without KVM: still QEMU TCG, but described as multi-threaded,
    // without the warning of the foreign one.
    if (isARM)
        return {"cpu", "ARM64 (QEMU TCG)",
                vexoText("Multi-threaded ARM64 emulation · NVMe or RAM hibernation.",
                         "Çok izlekli ARM64 emülasyonu · NVMe veya RAM hazırda bekletme."),
                wizardLavender};
    if (isNative)
        return {"bolt.shield.fill", "Intel x86_64 (QEMU KVM)",
                vexoText("Near-native CPU & RAM hibernation; a legacy BIOS for FreeDOS & Windows 7.",
                         "Donanım hızı ve RAM hazırda bekletme; FreeDOS ve Windows 7 için eski BIOS."),
                success};
    // What remains is x86_64 as the host's own architecture without KVM. An Intel host that lacks
    // KVM gets here for its first card, while its ARM64 card has returned at the first test.
    return {"cpu", "Intel x86_64 (QEMU TCG)",
            vexoText("Multi-threaded x86_64 emulation · RAM hibernation.",
                     "Çok izlekli x86_64 emülasyonu · RAM hazırda bekletme."),
            wizardLavender};
}

// Combines the words for an architecture with a badge for its state. The two are found separately:
// the words ask about KVM, the badge first asks whether QEMU is installed.
static View engineCard(VMCreationWizard& wizard, VMArchitecture architecture) {
    const bool isNative = wizard.host().runsNatively(architecture);
    WizardChoice choice = engineWords(architecture, wizard.host());
    // A missing QEMU outranks the rest, so a native architecture without it shows the need for
    // QEMU and not the native badge. The card can still be chosen, since a machine may be created
    // before QEMU is installed.
    choice.trailing = !wizard.host().hasQEMU(architecture)
                          ? VexoBadge(vexoText("NEEDS QEMU", "QEMU GEREKİR"), warning, {.size = 8.5})
                          : VexoBadge(isNative ? vexoText("NATIVE", "YEREL") : vexoText("QEMU READY", "QEMU HAZIR"),
                                      choice.color, {.size = 8.5});
    return choiceCard(choice, *wizard.form.architecture == architecture, [&wizard, architecture] {
        // Goes through the form's operation instead of writing the field, because an architecture
        // brings other defaults along.
        animated(0.16, [&] { wizard.form.selectArchitecture(architecture); });
    });
}

// Offers the two firmwares of an x86_64 machine; the section leaves the row out for ARM64.
static View firmwareRow(VMCreationFormState& form) {
    const auto firmwarePill = [&form](VMBootMode mode, const QString& title, const QColor& tint) {
        // The mode is captured by value, since it is a parameter that is gone when the pill is
        // pressed. The form is held by reference and has to outlive the row.
        return VexoSelectablePill(
            {.selected = *form.bootMode == mode, .color = tint}, [&form, mode] { form.bootMode = mode; }, title);
    };
    return VexoWell(Row(
        10,
        {Label(vexoText("x86_64 Firmware:", {}), "memorychip").font(11, QFont::DemiBold).foreground(textSecondary),
         firmwarePill(VMBootMode::efi, vexoText("UEFI (OVMF Modern)", {}), VMVisualStyle::accent()),
         firmwarePill(VMBootMode::legacyBIOS,
                      vexoText("Legacy BIOS (SeaBIOS · DOS / Win 7)", "Eski BIOS (SeaBIOS · DOS / Win 7)"), warning)}));
}

// Tells how to install the missing emulator without blocking the wizard. The program in the title
// and the command in the text both follow isX86, so they speak of the same architecture.
static View missingQEMUNotice(VMCreationWizard& wizard, bool isX86) {
    const QString program = isX86 ? "qemu-system-x86_64" : "qemu-system-aarch64";
    const QString command = Platform::QEMUPackages::install(isX86);
    // The button that copies the command appears only where copyInstallation finds that Debian
    // packages can be installed; the command stays readable in the text either way.
    return VexoNotice(
        vexoText("You can still create the VM now — install QEMU with `{0}` before booting it.",
                 "VM'i şimdi oluşturabilirsiniz — başlatmadan önce Terminal'de `{0}` çalıştırmanız yeterli.",
                 {command}),
        warning,
        {.title =
             vexoText("{0} was not detected on this computer yet.", "Bu bilgisayarda henüz {0} bulunamadı.", {program}),
         .trailing = copyInstallation(wizard, command)});
}

// Puts the cards, the notices and the firmware row together from the current choices of the form.
View architectureEngineSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        // A macOS guest leaves no architecture or firmware to choose, so the whole section is
        // empty.
        if (*form.guestOS == VMGuestOS::macOS) return View();
        const bool isX86 = *form.architecture == VMArchitecture::x86_64QEMU;
        // The host's own architecture takes the first card: ARM64 leads on an ARM64 host, x86_64
        // on an Intel one.
        const VMArchitecture own = VMHostFit::ownArchitecture(wizard.host());
        const VMArchitecture other =
            own == VMArchitecture::arm64Native ? VMArchitecture::x86_64QEMU : VMArchitecture::arm64Native;
        // The notice about QEMU looks at the chosen architecture, while the badges look at each
        // card's own. A missing emulator for the card that isn't chosen therefore shows on its
        // badge alone.
        return wizardSection(
            {.title = vexoText("CPU Architecture & Firmware", "CPU Mimarisi ve Önyükleyici"),
             .subtitle = architecturesSubtitle(wizard.host())},
            {VexoCardGrid({engineCard(wizard, own), engineCard(wizard, other)}, 240, 10),
             VMAccelerationNotice(wizard.studio), when(isX86, [&] { return firmwareRow(form); }),
             when(!wizard.host().hasQEMU(*form.architecture), [&] { return missingQEMUNotice(wizard, isX86); })});
    });
}
