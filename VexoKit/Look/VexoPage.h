#pragma once
#include "Platform/UI/Scroll.h"

// A tab or a section: its cards under each other, scrolling. With `scroller` it can bring a new result into sight.
UI::View VexoPage(const UI::Views& cards, UI::Scroller* scroller = nullptr);

// What a section begins with.
struct VexoPageTitle {
    QString title, subtitle = {}, symbol = {};
    QColor color = {}; // of the symbol; none: the tint
    UI::View trailing = {};
};
UI::View VexoPageHeading(const VexoPageTitle& title);

// In place of a list without rows; `trailing` stands below, as the way to the first row.
UI::View VexoEmptyState(const VexoPageTitle& title);

// Small quiet text that explains.
UI::View VexoCaption(const QString& text);
// Small text of equal letters that can be selected: a path, an address, a command.
UI::View VexoCode(const QString& text);

// `leading` at the start of a line and `trailing`, never squeezed, at its end, or below where there is too little room.
UI::View VexoSpread(const UI::View& leading, const UI::View& trailing);
