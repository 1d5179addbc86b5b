#include "VexoVM/Studio/VMCommandLineCard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

using namespace UI;

static const char commandLineHelp[] =
    "vexovm list [--json]                  # List all VMs, ARCH, RAM/Disk & live IPs\n"
    "vexovm start <name> [--headless]      # Boot or instant-resume VM\n"
    "vexovm hibernate <name>               # Save RAM state\n"
    "vexovm burner <name>                  # Disposable CoW Burner VM\n"
    "vexovm snapshot <name> [label]        # Instant snapshot\n"
    "vexovm branch <vm> <snap> <new-name>  # Zero-copy CoW fork from snapshot\n"
    "vexovm compact <name>                 # Reclaim SSD space in-place (hole punching)\n"
    "vexovm optimize <name>                # Auto-tune cores & NVMe\n"
    "vexovm pull <oci-ref> [name]          # Pull ready-to-boot Tart OCI VM (ghcr.io/...)\n"
    "vexovm oci <oci-ref>                  # Inspect remote Tart/OCI v2 manifest\n"
    "vexovm url <name> [port] [--open]     # Open *.vexovm.localhost web gateway URL\n"
    "vexovm plugins [open|install|start|stop <id>]  # Manage 24 plug-and-play VM plugins\n"
    "vexovm drop <vm> <file>               # Send file/folder into VM (VexoTools / USB Drop)\n"
    "vexovm tools <vm>                     # Install / mount Universal VexoTools on VM\n"
    "vexovm stop <name>                    # Graceful shutdown (VZ or QEMU QMP ACPI)\n"
    "vexovm ip|ssh|exec|cp                 # Guest IP, SSH, remote Exec & SCP transfer\n"
    "vexovm ssh-sync | doctor              # Sync ~/.ssh/config or run diagnostics";

View VMCommandLineCard(VMStudioViewModel& viewModel) {
    const View absence = Component([&viewModel] {
        if (viewModel.hostCapabilities->hasCompanionCLI) return View();
        return VexoNotice(
            vexoText(
                "This tool isn't installed. It doesn't come with VexoVM, and the commands below work only with it.",
                "Bu araç kurulu değil. VexoVM ile birlikte gelmez; aşağıdaki komutlar yalnızca onunla çalışır."),
            VexoGlassTokens::warning);
    });
    const View help = VexoCode(commandLineHelp).foreground(colorFromHex(0xC8E6FF, 1)).mirrored(false);
    return VexoTitledCard(
        {.title = vexoText("Companion CLI (`~/.local/bin/vexovm`)", "Komut Satırı Aracı (`~/.local/bin/vexovm`)"),
         .symbol = "terminal.fill"},
        {absence, VexoWell(help, {.dark = true})});
}
