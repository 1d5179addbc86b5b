#include "Platform/UI/Fill.h"

namespace UI {

Fill Fill::linear(QList<QColor> colors, QPointF from, QPointF to) {
    Fill fill;
    fill.m_kind = Linear;
    fill.m_colors = std::move(colors);
    fill.m_from = from;
    fill.m_to = to;
    return fill;
}

Fill Fill::radial(QList<QColor> colors, QPointF center, double startRadius, double endRadius) {
    Fill fill = linear(std::move(colors), center, center);
    fill.m_kind = Radial;
    fill.m_start = startRadius;
    fill.m_end = endRadius;
    return fill;
}

QBrush Fill::brush(const QRectF& bounds) const {
    const auto at = [&](QPointF p) {
        return bounds.topLeft() + QPointF(p.x() * bounds.width(), p.y() * bounds.height());
    };
    const auto filled = [&](QGradient& gradient) {
        const double last = std::max(1.0, double(m_colors.size() - 1));
        for (qsizetype i = 0; i < m_colors.size(); ++i) gradient.setColorAt(double(i) / last, m_colors[i]);
        return QBrush(gradient);
    };
    if (m_kind == Linear) {
        QLinearGradient gradient(at(m_from), at(m_to));
        return filled(gradient);
    }
    if (m_kind == Radial) {
        QRadialGradient gradient(at(m_from), m_end, at(m_from), m_start);
        return filled(gradient);
    }
    return m_colors.isEmpty() ? QBrush(Qt::NoBrush) : QBrush(m_colors.first());
}

Fill Fill::opacity(double factor) const {
    Fill fill = *this;
    for (auto& color : fill.m_colors) color = faded(color, factor);
    return fill;
}

QColor faded(QColor color, double opacity) {
    color.setAlphaF(float(color.alphaF() * opacity));
    return color;
}

} // namespace UI
