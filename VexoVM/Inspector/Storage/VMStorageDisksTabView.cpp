/*
 * Lays out the storage page: the hardware lock banner, a warning about host space, then the cards
 * for the primary, secondary, ISO and network disks. One form, drafted under the machine's id,
 * serves both cards that have entry fields.
 */
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMHardwareLockedBanner.h"
#include "VexoVMCore/Host/HostStorageHealth.h"

using namespace UI;
using namespace VexoGlassTokens;

static View hostFreeSpaceWarning(VMStudioViewModel& studio) {
    const qint64 bytes = studio.hostCapabilities->storageFreeBytes; // 0: not measured
    // An unmeasured size must not pass for a full drive, so zero gives no notice, just like enough
    // space. Below the warning threshold the notice appears, and below the critical one it changes
    // to the danger colour.
    if (bytes <= 0 || bytes >= HostStorageHealth::lowWarningThresholdBytes) return {};
    const QString free = VexoByteFormatter::format(bytes);
    return VexoNotice(
        vexoText("Host SSD free space is low ({0} free). Free at least 20 GB before OS installs or heavy writes to "
                 "avoid Read-only errors.",
                 "Ana makinenin SSD boş alanı düşük ({0} boş). Kurulum veya yoğun disk yazımında salt-okunur hatası "
                 "almamak için en az 20 GB yer açın.",
                 {free}),
        bytes < HostStorageHealth::criticalThresholdBytes ? danger : warning,
        {.symbol = "externaldrive.badge.exclamationmark",
         .trailing = VexoButton(vexoText("Reclaim Fleet SSD", "SSD Alanı Geri Kazan"), "sparkles",
                                [&studio] { studio.request(studio.disks().compactAllStoppedMachines()); })});
}

View VMStorageDisksTabView(const InspectedMachine& shown) {
    return Drafting<VMStorageFormState>(shown.machine.id, [shown](VMStorageFormState& form) {
        return VexoPage({VMHardwareLockedBanner(shown.studio, shown.machine, shown.status),
                         hostFreeSpaceWarning(shown.studio), primaryDiskCard(shown), secondaryDisksCard(shown, form),
                         isoMediaCard(shown), networkDisksCard(shown, form)});
    });
}
