#pragma once
#include "Platform/UI/View.h"

// Rows under each other on glass, as wide as the room.
UI::View VexoCard(const UI::Views& rows);

// A card under a title.
//
//   VexoTitledCard({.title = "Disks", .symbol = "internaldrive.fill", .trailing = addButton}, {row, row})
struct VexoTitle {
    QString title, symbol = {};
    QColor color = {}; // none: the tint with a symbol, white without
    QString subtitle = {};
    UI::View trailing = {}; // badges or buttons at the end of the title's line
};
UI::View VexoTitledCard(const VexoTitle& title, const UI::Views& rows);
// A title by itself, above a part of a card or a sheet.
UI::View VexoHeading(const VexoTitle& title);

// Cards of one width and height beside each other; those that would get less than `leastWidth` go to the next line.
UI::View VexoCardGrid(const UI::Views& cards, double leastWidth = 320, double spacing = 14);

// A quiet ground inside a card, as wide as the room: for a row of a list, a group of controls, a command.
struct VexoWellOptions {
    QColor color = {}; // with one, it is tinted and has a border
    bool dark = false; // for code and output
    double padding = 9;
};
UI::View VexoWell(const UI::View& content, const VexoWellOptions& options = {});

// One of several to choose from: all of it takes the click, and the chosen one is lit.
struct VexoSelection {
    bool selected = false;
    QColor color = {}; // none: the tint
    double padding = 11;
};
UI::View VexoSelectableCard(const VexoSelection& selection, UI::Action choose, const UI::View& content);
// One of several to choose from, as a capsule with a few words: for filters and presets.
UI::View VexoSelectablePill(const VexoSelection& selection, UI::Action choose, const QString& title,
                            const QString& symbol = {});
