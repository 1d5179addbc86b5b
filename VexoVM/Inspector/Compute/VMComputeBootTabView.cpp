#include "VexoVM/Inspector/InspectorViews.h"

using namespace UI;

View VMComputeBootTabView(const InspectedMachine& shown) {
    return Component([shown] {
        const bool isLinux = shown.machine.guestOS == VMGuestOS::linux;
        return VexoPage({performanceAdvisorCard(shown), VMIdentityAndNotesCardView(shown),
                         VexoCardGrid({computeDisplayCard(shown), hypervisorHardwareCard(shown)}, 360),
                         when(shown.status.state == VMRunState::running && shown.abilities().balloon,
                              [&] { return liveRuntimeHotControlsCard(shown); }),
                         when(isLinux, [&] { return linuxBootloaderCard(shown); }), proSecurityAndAutomationCard(shown),
                         actionsFooterCard(shown)});
    });
}
