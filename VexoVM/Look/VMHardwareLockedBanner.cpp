/*
 * Explains a hardware lock by the machine's state and puts a matching action beside the words. The
 * state's facts decide whether there is a lock at all; isLocked reads the same flag for single
 * fields, so both must go on using it.
 */
#include "VexoVM/Look/VMHardwareLockedBanner.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMActionButton.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using VexoGlassTokens::warning;

View VMHardwareLockedBanner(VMStudioViewModel& studio, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    if (!facts(status.state).locksHardwareMutations) return {};
    // Has to come before the general case: a hibernated machine is locked too, but would be called
    // active and offered a shutdown instead of discarding its memory.
    if (status.state == VMRunState::hibernated)
        return VexoNotice(vexoText("Saved RAM hibernation locks disk & network hardware layout. Resume & shut down or "
                                   "discard saved RAM to edit.",
                                   "Kayıtlı RAM hazırda bekletme durumu disk ve ağ donanımını kilitler. Düzenlemek "
                                   "için VM'i açıp kapatın veya kayıtlı RAM'i temizleyin."),
                          warning,
                          {.symbol = "moon.zzz.fill",
                           .trailing = VMActionButton(studio.action(VMMachineAction::discardMemory, machine.id))});
    // Where shutting down isn't available, the notice stays and only its button is left out.
    const auto shutDown = studio.action(VMMachineAction::shutDown, machine.id);
    return VexoNotice(
        vexoText(
            "VM is currently active — stop the VM to modify disk sizes, boot media, or network adapter hardware.",
            "VM şu an aktif — disk boyutları, boot medyası veya ağ donanımını değiştirmek için önce VM'i kapatın."),
        warning,
        {.symbol = "lock.fill", .trailing = when(shutDown.isAvailable(), [&] { return VMActionButton(shutDown); })});
}
