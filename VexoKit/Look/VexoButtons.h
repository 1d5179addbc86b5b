#pragma once
#include "Platform/UI/Controls/ButtonStyle.h"

// The suite's buttons. Without a symbol, give an empty one.
UI::View VexoButton(const QString& title, const QString& symbol, UI::Action action); // glass
UI::View VexoPrimaryButton(const QString& title, const QString& symbol, UI::Action action);
// Small and in a colour, for the rows of a list.
UI::View VexoTintedButton(const QString& title, const QString& symbol, const QColor& color, UI::Action action);
// A symbol alone; `help` is its tooltip and its name. In glass, or bare in a colour.
UI::View VexoSymbolButton(const QString& symbol, const QString& help, UI::Action action);
UI::View VexoSymbolButton(const QString& symbol, const QString& help, const QColor& color, UI::Action action);

// While it is busy a spinner stands in place of its symbol, and it can't be pressed.
struct VexoBusyOptions {
    bool busy = false;
    bool primary = false;
};
UI::View VexoBusyButton(const QString& title, const QString& symbol, const VexoBusyOptions& options, UI::Action action);
// One that is also busy for as long as the task that it started runs.
UI::View VexoTaskButton(const QString& title, const QString& symbol, std::function<QCoro::Task<>()> work,
                        const VexoBusyOptions& options = {});

// For a button or menu button with a label of one's own: view.with(VexoTintedButtonStyle(danger))
UI::ButtonStyle VexoTintedButtonStyle(const QColor& color);
