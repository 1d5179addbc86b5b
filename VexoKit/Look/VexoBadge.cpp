/*
 * Builds badges, tiles and dots from one colour each, with measures that follow the size given. A
 * badge from text wraps it in a view and goes the way of any other content.
 */
#include "VexoKit/Look/VexoBadge.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/InkOnTint.h"
#include <cmath>

using namespace UI;

View VexoBadge(const QString& text, const QColor& color, const VexoBadgeOptions& options) {
    return VexoBadge(Text(text), color, options);
}

View VexoBadge(const View& content, const QColor& color, const VexoBadgeOptions& options) {
    const double size = options.size;
    // At the default size of 9.5 the dot is 7 wide.
    const View row = Row(4.5, {when(options.dot, [&] { return VexoDot(color, std::round(size * 0.7)); }),
                               when(!options.symbol.isEmpty(), [&] { return Symbol(options.symbol); }), content});
    // inkOnTint reckons with a ground tinted by 0.16, the same share as the capsule's fill, so the
    // two must change together. The second padding is rounded before it is halved: 9.5 * 0.55
    // gives 5, then 2.5, and both sides together stay whole.
    return (options.plain ? row.font(size, QFont::DemiBold) : row.font(size, QFont::Bold).monospaced())
        .lineLimit(1)
        .foreground(inkOnTint(color))
        .padding(std::round(size * 0.75), std::round(size * 0.55) / 2)
        .background(Capsule().fill(faded(color, 0.16)));
}

View VexoTile(const QString& symbol, const QColor& color, double side) {
    return Symbol(symbol)
        .font(side * 0.46)
        .foreground(color)
        .size(side, side)
        .background(Rounded(side * 0.27).fill(faded(color, 0.16)));
}

View VexoDot(const QColor& color, double side) { return Circle().fill(color).size(side, side); }
