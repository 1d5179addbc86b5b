#include "VexoVM/Controller/Shared/MissingQEMU.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Texts/VexoText.h"

QCoro::Task<Declined> presentMissingQEMUAlert(VMStudioViewModel& studio, bool forDiskConversion, QString vmName,
                                              VMArchitecture architecture) {
    const bool isPC = architecture == VMArchitecture::x86_64QEMU;
    const QString command = forDiskConversion ? Platform::QEMUPackages::installDiskTool
                            : isPC            ? Platform::QEMUPackages::installX86
                                              : Platform::QEMUPackages::installARM64;
    const QString kind = isPC ? "Intel x86_64" : "ARM64";
    Platform::Alert alert;
    alert.message = forDiskConversion
                        ? vexoText("QEMU Tools Needed for Disk Conversion", "Disk Dönüştürme İçin QEMU Gerekli")
                        : vexoText("Install QEMU to Boot " + kind + " VMs", kind + " VM Başlatmak İçin QEMU Gerekli");
    alert.information =
        (forDiskConversion
             ? vexoText("Converting .qcow2 / .vhdx / .vmdk / .vdi disks for '" + vmName +
                            "' uses `qemu-img`. Install it once in Terminal with:",
                        "'" + vmName +
                            "' için .qcow2 / .vhdx / .vmdk / .vdi disklerini dönüştürmek `qemu-img` aracını kullanır. "
                            "Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:")
             : vexoText("'" + vmName +
                            "' runs on QEMU, which is not completely installed on this computer yet. Install it once "
                            "in Terminal with:",
                        "'" + vmName +
                            "' QEMU ile çalışıyor ancak bu bilgisayarda QEMU henüz eksiksiz kurulu değil. "
                            "Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:")) +
        "\n\n" + command;
    alert.buttons = {{.title = vexoText("Copy `" + command + "`", "`" + command + "` Kopyala")},
                     {.title = vexoText("Close", "Kapat"), .cancels = true}};
    const Platform::AlertAnswer answer = co_await studio.ask(alert, {});
    if (answer.button != 0) co_return Declined(alert.message);
    studio.desktop.setClipboardText(command);
    co_return Declined(vexoText("Copied `" + command + "` — paste in Terminal, then click Start again.",
                                "`" + command +
                                    "` panoya kopyalandı — Terminal'de çalıştırıp ardından VM'i yeniden "
                                    "başlatabilirsiniz."));
}
