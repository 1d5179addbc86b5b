#pragma once
#include "Platform/UI/View.h"

namespace UI {

// The small arrows of controls, drawn as lines: symbols are too thin at this size.
void drawChevron(QPainter& painter, QPointF centre, double width, Qt::ArrowType way, const QColor& color);
View Chevron(Qt::ArrowType way, double width); // in the foreground colour

} // namespace UI
