#pragma once
#include "Platform/UI/View.h"

// The measures of a window's header row. The desktop's own frame stands around a window, not over its content, so the
// row has no window buttons to keep clear of.
namespace VexoUnifiedTitlebarMetrics {
inline constexpr double standardHeight = 52, leadingClearance = 16, trailingPadding = 14;
}

struct VexoUnifiedHeaderBarOptions {
    double minHeight = VexoUnifiedTitlebarMetrics::standardHeight;
    double trailingPadding = VexoUnifiedTitlebarMetrics::trailingPadding;
    double verticalPadding = 8;
    QColor backgroundColor = Qt::transparent;
};

// The row of controls along a window's top edge.
UI::View vexoUnifiedHeaderBar(const UI::View& row, const VexoUnifiedHeaderBarOptions& options);
