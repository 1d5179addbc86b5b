#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Network/VMNetworkSharesTabView.h"
#include "VexoVM/Network/VMPortForwardsTabView.h"

using namespace UI;

static View inspectorTab(VMInspectorTab tab, const InspectedMachine& shown) {
    switch (tab) {
    case VMInspectorTab::computeAndBoot: return VMComputeBootTabView(shown);
    case VMInspectorTab::storageAndDisks: return VMStorageDisksTabView(shown);
    case VMInspectorTab::serialConsole: return VMSerialConsoleTabView(shown);
    case VMInspectorTab::guestExec: return VMGuestExecTabView(shown);
    case VMInspectorTab::networkAndShares: return VMNetworkSharesTabView(shown.studio, shown.machine, shown.status);
    case VMInspectorTab::portForwards: return VMPortForwardsTabView(shown.studio, shown.machine);
    }
    Q_UNREACHABLE();
}

View VMLiveInspectorTabsView(const InspectedMachine& shown) {
    const VMInspectorTab tab = *shown.studio.selectedInspectorTab;
    // What is typed for one machine never stands in another's fields. The first tab keeps that by itself, and stays
    // open where it was.
    const bool keepsItself = tab == VMInspectorTab::computeAndBoot;
    return inspectorTab(tab, shown).key(keyText(tab) + (keepsItself ? QString() : keyText(shown.machine.id)));
}
