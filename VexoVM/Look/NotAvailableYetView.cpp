/*
 * Fills the offered room with an empty state under the given title.
 */
#include "VexoVM/Look/NotAvailableYetView.h"
#include "VexoKit/Look/VexoLook.h"

UI::View NotAvailableYetView(const QString& title, const QString& symbol) {
    return VexoEmptyState({title, vexoText("Not available yet", "Henüz kullanılamıyor"), symbol}).fillBoth();
}
