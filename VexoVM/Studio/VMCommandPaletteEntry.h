#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QColor>

// One thing that the command palette offers.
struct VMCommandPaletteEntry {
    QString id, title, subtitle;
    QString badge; // a shortcut or a state, at the end of the row
    QString symbolName;
    QColor tint;
    QString keywords; // searched, never shown
    QString machine;  // what its record says, folded: that can be much, and is the same for all of its entries
    std::function<void()> run;

    // All of them, as things stand now.
    static QList<VMCommandPaletteEntry> all(VMStudioViewModel& viewModel);
    // Those whose texts hold every word of the query; without a query the first few.
    static QList<VMCommandPaletteEntry> matching(VMStudioViewModel& viewModel, const QString& query);
};
