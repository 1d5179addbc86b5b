#pragma once
#include <QColor>

// 0xRRGGBB; higher bits are ignored.
inline QColor colorFromHex(quint32 hex, double opacity) {
    return QColor::fromRgbF(float((hex >> 16 & 0xFF) / 255.0), float((hex >> 8 & 0xFF) / 255.0),
                            float((hex & 0xFF) / 255.0), float(opacity));
}

// The colours of the glass look: translucent whites for surfaces, borders and texts, and a few signal colours.
namespace VexoGlassTokens {
inline const QColor surface1 = colorFromHex(0xFFFFFF, 0.06);
inline const QColor surface2 = colorFromHex(0xFFFFFF, 0.10);
inline const QColor surface3 = colorFromHex(0xFFFFFF, 0.16);
inline const QColor borderSubtle = colorFromHex(0xFFFFFF, 0.14);
inline const QColor borderStrong = colorFromHex(0xFFFFFF, 0.28);
inline const QColor textPrimary = colorFromHex(0xFFFFFF, 0.96);
inline const QColor textSecondary = colorFromHex(0xFFFFFF, 0.72);
inline const QColor textMuted = colorFromHex(0xFFFFFF, 0.50);
inline const QColor success = colorFromHex(0x3EE6A8, 1);
inline const QColor warning = colorFromHex(0xFFB84D, 1);
inline const QColor danger = colorFromHex(0xFF647C, 1);
inline const QColor accentViolet = colorFromHex(0xA98BFF, 1);
inline const QColor accentCyan = colorFromHex(0x38E8FF, 1);
} // namespace VexoGlassTokens
