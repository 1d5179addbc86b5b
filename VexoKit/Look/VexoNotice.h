#pragma once
#include "Platform/UI/View.h"

// A message on a ground of its colour, as wide as the room: a warning, a failure, a hint.
//
//   VexoNotice(problem, warning, {.title = "QEMU is missing", .trailing = copyButton})
struct VexoNoticeOptions {
    QString title = {};
    QString symbol = {};    // none: one that suits the colour
    UI::View trailing = {}; // what can be done about it
};
UI::View VexoNotice(const QString& text, const QColor& color, const VexoNoticeOptions& options = {});
