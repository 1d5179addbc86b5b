#include "VexoVM/Studio/NotAvailableYetView.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;

View NotAvailableYetView(const QString& title, const QString& symbol) {
    const View tile = Symbol(symbol)
                          .font(26)
                          .foreground(VMVisualStyle::accent())
                          .size(60, 60)
                          .background(Rounded(16).fill(faded(VMVisualStyle::accent(), 0.12)));
    return Column(6, {tile.padding({.bottom = 8}), Text(title).font(TextStyle::Title3, QFont::Bold),
                      Text(vexoText("Not available yet", "Henüz kullanılamıyor"))
                          .font(TextStyle::Callout)
                          .foreground(VexoGlassTokens::textSecondary)})
        .textAlign(Center)
        .padding(32)
        .fillBoth();
}
