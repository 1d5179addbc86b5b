#pragma once
#include <QColor>
#include <cmath>

// A colour for small letters on a pale ground of that same colour: itself, made as light as it takes to read them.
inline QColor inkOnTint(const QColor& color) {
    constexpr double readable = 4.6, tint = 0.16;
    const auto mixed = [](const QColor& a, const QColor& b, double share) {
        const auto part = [&](float from, float to) { return float(from + (to - from) * share); };
        return QColor::fromRgbF(part(a.redF(), b.redF()), part(a.greenF(), b.greenF()), part(a.blueF(), b.blueF()));
    };
    const auto light = [](const QColor& c) {
        return 0.2126 * std::pow(c.redF(), 2.2) + 0.7152 * std::pow(c.greenF(), 2.2) +
               0.0722 * std::pow(c.blueF(), 2.2) + 0.05;
    };
    static const QColor card(0x27, 0x4D, 0x7E); // where the windows are lightest
    const double ground = light(mixed(card, color, tint));
    const QColor seen = mixed(card, color, color.alphaF());
    double white = 0;
    while (white < 1 && light(mixed(seen, Qt::white, white)) < readable * ground) white += 0.05;
    return mixed(seen, Qt::white, white);
}

// The fill of a chosen card: tinted, but no lighter than the ground below it, or such letters would drown in it.
inline QColor tintOfChosen(const QColor& color) {
    QColor tint = color.darker(280);
    tint.setAlphaF(0.32f);
    return tint;
}
