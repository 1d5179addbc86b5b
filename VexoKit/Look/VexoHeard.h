#pragma once
#include "Platform/UI/View.h"

// What people see by a control's look, screen readers say beside its name.
UI::View heardAsSelected(const UI::View& control, bool isSelected);
UI::View heardAsOn(const UI::View& control, bool isOn);
UI::View heardAsOpen(const UI::View& control, bool isOpen);

// Says `words` each time they change, for what a person sees happen beside that view.
UI::View heardBeside(const UI::View& view, const QString& words);
