/*
 * Wraps a row in padding, then a minimum height, then a fill, in that order, so that the fill lies
 * behind the padding too.
 */
#include "VexoKit/Look/VexoUnifiedHeaderBar.h"

using namespace UI;

View vexoUnifiedHeaderBar(const View& row, const VexoUnifiedHeaderBarOptions& options) {
    const double vertical = options.verticalPadding;
    return row.padding({VexoUnifiedTitlebarMetrics::leadingClearance, vertical, options.trailingPadding, vertical})
        .frame({.minHeight = options.minHeight})
        .background(Rectangle().fill(options.backgroundColor));
}
