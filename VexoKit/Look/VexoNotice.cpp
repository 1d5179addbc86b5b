/*
 * Shows a message in a tinted VexoWell, with a symbol and words at the start and whatever can be
 * done about it at the end. One colour drives the ground, the symbol and the title.
 */
#include "VexoKit/Look/VexoNotice.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoCards.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoPage.h"

using namespace UI;
using namespace VexoGlassTokens;

static QString noticeSymbol(const QColor& color) {
    // Colours are compared whole, opacity included: a faded `warning` equals none of these and
    // gets the info symbol.
    if (color == warning || color == danger) return "exclamationmark.triangle.fill";
    return color == success ? "checkmark.circle.fill" : "info.circle.fill";
}

View VexoNotice(const QString& text, const QColor& color, const VexoNoticeOptions& options) {
    const bool titled = !options.title.isEmpty();
    // Under a title the text steps back to the secondary white; alone, it takes the primary one.
    const View words =
        Column(2, Leading,
               {when(titled, [&] { return Text(options.title).font(12, QFont::DemiBold).foreground(color); }),
                when(!text.isEmpty(),
                     [&] { return Text(text).font(11.5).foreground(titled ? textSecondary : textPrimary); })});
    const View symbol = Symbol(options.symbol.isEmpty() ? noticeSymbol(color) : options.symbol);
    return VexoWell(VexoSpread(Row(8, FirstBaseline, {symbol.font(12).foreground(color), words}), options.trailing),
                    {.color = color, .padding = 10});
}
