#include "VexoVM/Inspector/VMLiveInspectorTabsView.h"
#include "VexoVM/Inspector/Compute/VMComputeBootTabView.h"
#include "VexoVM/Inspector/Storage/VMStorageDisksTabView.h"
#include "VexoVM/Inspector/VMGuestExecTabView.h"
#include "VexoVM/Inspector/VMSerialConsoleTabView.h"
#include "VexoVM/Look/NotAvailableYetView.h"

using namespace UI;

static View inspectorTab(VMInspectorTab tab, const InspectedMachine& shown) {
    switch (tab) {
    case VMInspectorTab::computeAndBoot: return VMComputeBootTabView(shown);
    case VMInspectorTab::storageAndDisks: return VMStorageDisksTabView(shown);
    case VMInspectorTab::serialConsole: return VMSerialConsoleTabView(shown);
    case VMInspectorTab::guestExec: return VMGuestExecTabView(shown);
    case VMInspectorTab::networkAndShares:
    case VMInspectorTab::portForwards: return NotAvailableYetView(title(tab, VexoLanguage::current()), "network");
    }
    Q_UNREACHABLE();
}

View VMLiveInspectorTabsView(const InspectedMachine& shown) {
    const VMInspectorTab tab = *shown.studio.selectedInspectorTab;
    return inspectorTab(tab, shown).key(keyText(tab));
}
