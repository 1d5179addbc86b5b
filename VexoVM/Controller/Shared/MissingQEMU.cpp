/*
 * Builds the alert for missing QEMU programs, and ends in a Declined whatever the answer, because
 * the work that needed them can't go on. The caller's wording is set first, then offerToInstall()
 * completes it with the command and the buttons, and its result tells how the answer is to be
 * read. If copying was chosen, the command goes to the clipboard.
 */
#include "VexoVM/Controller/Shared/MissingQEMU.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Texts/VexoText.h"

// Set the alert's information before calling: the command is appended to it, and without apt the
// text is replaced altogether. The buttons are always replaced.
bool offerToInstall(Platform::Alert& alert, const QString& command) {
    const Platform::Alert::Button close{.title = vexoText("Close", "Kapat"), .cancels = true};
    if (!Platform::DebianPackages::canBeInstalled()) {
        alert.information = vexoText("There is no apt on this computer. Install what Debian calls:",
                                     "Bu bilgisayarda apt yok. Debian'daki adıyla şunu kurun:");
        alert.buttons = {close};
    } else {
        alert.buttons = {{.title = vexoText("Copy `{0}`", "`{0}` Kopyala", {command})}, close};
    }
    alert.information += "\n\n" + command;
    // Two buttons mean Copy and Close; one means Close alone, where there is no apt.
    return alert.buttons.size() > 1;
}

QCoro::Task<Declined> presentMissingQEMUAlert(VMStudioViewModel& studio, bool forDiskConversion, QString vmName,
                                              VMArchitecture architecture, Asker by) {
    const bool isPC = architecture == VMArchitecture::x86_64QEMU;
    const QString command =
        forDiskConversion ? Platform::QEMUPackages::installDiskTool() : Platform::QEMUPackages::install(isPC);
    Platform::Alert alert;
    alert.message =
        forDiskConversion
            ? vexoText("QEMU Tools Needed for Disk Conversion", "Disk Dönüştürme İçin QEMU Gerekli")
            : (isPC ? vexoText("Install QEMU to Boot Intel x86_64 VMs", "Intel x86_64 VM Başlatmak İçin QEMU Gerekli")
                    : vexoText("Install QEMU to Boot ARM64 VMs", "ARM64 VM Başlatmak İçin QEMU Gerekli"));
    alert.information = forDiskConversion
                            ? vexoText("Converting .qcow2 / .vhdx / .vmdk / .vdi disks for '{0}' uses `qemu-img`. "
                                       "Install it once in Terminal with:",
                                       "'{0}' için .qcow2 / .vhdx / .vmdk / .vdi disklerini dönüştürmek `qemu-img` "
                                       "aracını kullanır. Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:",
                                       {vmName})
                            : vexoText("'{0}' runs on QEMU, which is not completely installed on this computer yet. "
                                       "Install it once in Terminal with:",
                                       "'{0}' QEMU ile çalışıyor ancak bu bilgisayarda QEMU henüz eksiksiz kurulu "
                                       "değil. Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:",
                                       {vmName});
    const bool copies = offerToInstall(alert, command);
    // Whoever can't be asked sees no buttons, so the refusal has to carry the command itself.
    const Platform::AlertAnswer answer =
        co_await studio.ask(alert, {.by = by, .refusal = alert.message + ": " + command});
    // Both tests are needed: without the copy button, Close is the one at position 0, and choosing
    // it must not touch the clipboard.
    if (!copies || answer.button != 0) co_return Declined(alert.message);
    studio.desktop.setClipboardText(command);
    // Returned, not thrown, so it is up to the caller to throw it.
    co_return Declined(vexoText(
        "Copied `{0}` — paste in Terminal, then click Start again.",
        "`{0}` panoya kopyalandı — Terminal'de çalıştırıp ardından VM'i yeniden başlatabilirsiniz.", {command}));
}
