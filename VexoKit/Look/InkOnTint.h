#pragma once
#include <QColor>
#include <cmath>

// A colour for small letters on a pale ground of that same colour: itself, made as light as it takes to read them.
inline QColor inkOnTint(const QColor& color) {
    constexpr double readable = 4.6, tint = 0.16;
    const auto mixed = [](const QColor& a, const QColor& b, double share) {
        const auto part = [&](float from, float to) { return float(from + (to - from) * share); };
        return QColor::fromRgbF(part(a.redF(), b.redF()), part(a.greenF(), b.greenF()), part(a.blueF(), b.blueF()),
                                a.alphaF());
    };
    const auto light = [](const QColor& c) {
        return 0.2126 * std::pow(c.redF(), 2.2) + 0.7152 * std::pow(c.greenF(), 2.2) +
               0.0722 * std::pow(c.blueF(), 2.2) + 0.05;
    };
    static const QColor card(0x27, 0x4D, 0x7E); // where the windows are lightest
    const double ground = light(mixed(card, color, tint));
    double white = 0;
    while (white < 1 && light(mixed(color, Qt::white, white)) < readable * ground) white += 0.05;
    return mixed(color, Qt::white, white);
}
