#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoVM/Controller/Studio.h"

QCoro::Task<Declined> VMStudioViewModel::Private::presentMissingQEMUAlert(bool forDiskConversion, QString vmName) {
    const QString command =
        forDiskConversion ? Platform::QEMUPackages::installDiskTool : Platform::QEMUPackages::installX86;
    Platform::Alert alert;
    alert.message =
        forDiskConversion
            ? vexoText("QEMU Tools Needed for Disk Conversion", "Disk Dönüştürme İçin QEMU Gerekli")
            : vexoText("Install QEMU to Boot Intel x86_64 VMs", "Intel x86_64 VM Başlatmak İçin QEMU Gerekli");
    alert.information =
        (forDiskConversion
             ? vexoText("Converting .qcow2 / .vhdx / .vmdk / .vdi disks for '" + vmName +
                            "' uses `qemu-img`. Install it once in Terminal with:",
                        "'" + vmName +
                            "' için .qcow2 / .vhdx / .vmdk / .vdi disklerini dönüştürmek `qemu-img` aracını kullanır. "
                            "Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:")
             : vexoText("'" + vmName +
                            "' uses the Hybrid QEMU x86_64 engine, which is not installed on this Mac yet. Install it "
                            "once in Terminal with:",
                        "'" + vmName +
                            "' Hibrit QEMU x86_64 motorunu kullanıyor ancak bu Mac'te henüz QEMU kurulu değil. "
                            "Terminal'de bir kez şu komutu çalıştırmanız yeterlidir:")) +
        "\n\n" + command;
    alert.buttons = {{.title = vexoText("Copy `" + command + "`", "`" + command + "` Kopyala")},
                     {.title = vexoText("Close", "Kapat"), .cancels = true}};
    const Platform::AlertAnswer answer = co_await studio.desktop.ask(alert);
    if (answer.button != 0) co_return Declined(alert.message);
    studio.desktop.setClipboardText(command);
    co_return Declined(vexoText("Copied `" + command + "` — paste in Terminal, then click Start again.",
                                "`" + command +
                                    "` panoya kopyalandı — Terminal'de çalıştırıp ardından VM'i yeniden "
                                    "başlatabilirsiniz."));
}
