#include "Platform/UI/Font.h"
#include "Platform/UI/TextScale.h"
#include <QFontDatabase>
#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <map>

namespace UI {

Font Font::style(TextStyle style) {
    switch (style) {
    case TextStyle::LargeTitle: return {26};
    case TextStyle::Title: return {22};
    case TextStyle::Title2: return {17};
    case TextStyle::Title3: return {15};
    case TextStyle::Headline: return {13, QFont::DemiBold};
    case TextStyle::Subheadline: return {11.5};
    case TextStyle::Body: return {13};
    case TextStyle::Callout: return {12};
    case TextStyle::Footnote: return {11};
    case TextStyle::Caption: return {11};
    case TextStyle::Caption2: return {10};
    }
    return {};
}

double textScale() {
    constexpr double usual = 11, largest = 2; // points
    static const double ofFont =
        std::max(1.0, QFontDatabase::systemFont(QFontDatabase::GeneralFont).pointSizeF() / usual);
    return std::clamp(ofFont * *textSizeFactor, 1.0, largest);
}

QFont Font::resolved() const {
    using Key = std::tuple<double, int, bool>;
    static std::map<Key, QFont> known;
    // Only a size in points may have a fraction, so pixels are turned into points of this screen.
    const auto* screen = QGuiApplication::primaryScreen();
    const double dpi = screen ? screen->logicalDotsPerInchY() : 96;
    const auto weight = chosen.value_or(this->weight);
    const double points = size * textScale() * 72 / dpi;
    const auto [at, isNew] = known.try_emplace({points, int(weight), monospaced});
    QFont& font = at->second;
    if (isNew) {
        font = QFontDatabase::systemFont(monospaced ? QFontDatabase::FixedFont : QFontDatabase::GeneralFont);
        const auto& wanted = monospaced ? fixedFamilies : families;
        if (!wanted.isEmpty()) font.setFamilies(wanted + font.families());
        font.setPointSizeF(points);
        font.setWeight(weight);
        font.setHintingPreference(QFont::PreferNoHinting);
        // No ligatures in addresses and commands.
        const auto strategy = monospaced ? QFont::PreferNoShaping : QFont::PreferDefault;
        // What a font leaves open, a painter takes from its widget, whose own font may be of the other kind.
        font.setStyleHint(font.styleHint(), strategy);
        font.setFixedPitch(font.fixedPitch());
    }
    return font;
}

} // namespace UI
