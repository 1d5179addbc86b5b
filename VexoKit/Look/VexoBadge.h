#pragma once
#include "Platform/UI/View.h"

// A word or two on a capsule of their own colour: a state, a count, a tag.
//
//   VexoBadge("ONLINE", success, {.dot = true})      VexoBadge(address, textSecondary, {.plain = true})
struct VexoBadgeOptions {
    QString symbol = {};
    bool dot = false;
    double size = 9.5;  // of its letters; the capsule follows
    bool plain = false; // ordinary letters, for names and phrases, in place of bold ones of equal width
};
UI::View VexoBadge(const QString& text, const QColor& color, const VexoBadgeOptions& options = {});
UI::View VexoBadge(const UI::View& content, const QColor& color, const VexoBadgeOptions& options = {});

// A symbol on a rounded square of its own colour.
UI::View VexoTile(const QString& symbol, const QColor& color, double side = 34);

// A light that shows a state.
UI::View VexoDot(const QColor& color, double side = 8);
