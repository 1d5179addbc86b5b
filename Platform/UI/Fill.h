#pragma once
#include <QBrush>
#include <QColor>
#include <QList>
#include <QPointF>
#include <QRectF>

namespace UI {

// What a shape or a text is filled with: a colour or a gradient. Points are fractions of what is filled.
class Fill {
public:
    Fill() = default;
    Fill(QColor color) : m_colors{color} {}
    Fill(Qt::GlobalColor color) : Fill(QColor(color)) {}
    Fill(const char* color) : Fill(QColor(color)) {}

    static Fill linear(QList<QColor> colors, QPointF from = {0, 0}, QPointF to = {0, 1});
    static Fill radial(QList<QColor> colors, QPointF center, double startRadius, double endRadius); // radii in pixels

    QBrush brush(const QRectF& bounds) const;
    QColor color() const { return m_colors.value(0); }
    Fill opacity(double factor) const; // the same, more transparent
    bool operator==(const Fill&) const = default;

private:
    enum Kind { Plain, Linear, Radial } m_kind = Plain;
    QList<QColor> m_colors;
    QPointF m_from, m_to;
    double m_start = 0, m_end = 0;
};

// `color` with that much of its opacity left: faded(Qt::white, 0.08).
QColor faded(QColor color, double opacity);

} // namespace UI
