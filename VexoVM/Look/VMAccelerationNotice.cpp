/*
 * Chooses between no notice, a command to copy and a hint at the firmware setup, from the host's
 * capabilities and the state of /dev/kvm. The device is looked at anew on each call.
 */
#include "VexoVM/Look/VMAccelerationNotice.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMActionButton.h"
#include <QFileInfo>

using namespace UI;
using VexoGlassTokens::warning;

View VMAccelerationNotice(VMStudioViewModel& studio) {
    const HostVirtualizationCapabilities& host = *studio.hostCapabilities;
    if (host.hostPhysicalMemoryBytes == 0 || host.hasVirtualizationEntitlement) return {}; // not known yet, or all well
    const QFileInfo device("/dev/kvm");
    // The device exists, so the kernel offers KVM and only the permission is missing; the firmware
    // hint would mislead here.
    if (device.exists() && !device.isWritable())
        return VexoNotice(
            vexoText("Machines run many times slower than they could, because you may not use KVM. Run `sudo usermod "
                     "-aG kvm $USER`, then log out and in again.",
                     "KVM kullanma izniniz olmadığı için makineler olabileceğinden kat kat yavaş çalışıyor. `sudo "
                     "usermod -aG kvm $USER` komutunu çalıştırın, sonra oturumu kapatıp açın."),
            warning, {.trailing = copyCommandButton(studio, "sudo usermod -aG kvm $USER")});
    // A device that exists and is writable gets no notice, even without the entitlement. Apple
    // silicon is left out because VT-x, AMD-V and SVM belong to x86 processors.
    return when(!device.exists() && !host.isAppleSilicon, [] {
        return VexoNotice(
            vexoText("Machines run many times slower than they could: turn on virtualization (VT-x, AMD-V "
                     "or SVM) in your computer's firmware setup.",
                     "Makineler olabileceğinden kat kat yavaş çalışıyor: bilgisayarınızın donanım yazılımı "
                     "ayarlarında sanallaştırmayı (VT-x, AMD-V veya SVM) açın."),
            warning);
    });
}
