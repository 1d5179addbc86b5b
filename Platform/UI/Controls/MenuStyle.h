#pragma once
#include <QProxyStyle>

namespace UI {

// How menus look: dark glass with round corners, the line under the mouse filled with the tint.
class MenuStyle : public QProxyStyle {
public:
    MenuStyle() : QProxyStyle(QStringLiteral("fusion")) {}
    static MenuStyle* shared();

    void polish(QWidget* widget) override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* more) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                           const QWidget* widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
};

} // namespace UI
