#pragma once
#include <QPainter>
#include <functional>

namespace UI {

// Qt hands every fill of more than some thirty rows to its threads and waits for them. That takes many times as long as
// the fill, the more so while guests keep the processors busy. So `paint` is called for one low strip of `area` after
// the other; it must paint nothing outside of it.
void paintInStrips(QPainter& painter, const QRectF& area, const QRectF& visible, const std::function<void()>& paint);

} // namespace UI
