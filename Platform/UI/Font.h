#pragma once
#include <QFont>
#include <QStringList>
#include <optional>

namespace UI {

enum class TextStyle {
    LargeTitle,
    Title,
    Title2,
    Title3,
    Headline,
    Subheadline,
    Body,
    Callout,
    Footnote,
    Caption,
    Caption2
};

// A font as views ask for it. Sizes are pixels, halves included.
struct Font {
    double size = 13;
    QFont::Weight weight = QFont::Normal;     // the style's own
    std::optional<QFont::Weight> chosen = {}; // asked for beside it
    bool monospaced = false;
    bool monospacedDigits = false; // digits of equal width, so that counters don't tremble
    bool sized = false;            // a view asks for this size, where a control would choose its own

    static Font style(TextStyle style);
    bool operator==(const Font&) const = default;

    // The font to paint with.
    QFont resolved() const;

    // The families behind every font, the best first; set once, before the first window.
    static inline QStringList families, fixedFamilies;
};

} // namespace UI
