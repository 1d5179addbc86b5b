#pragma once
#include "Platform/UI/View.h"

// A field whose lines go to a machine's serial console. While it has the focus a screen reader says what comes back.
UI::View HeardSerialField(std::function<QString()> log, const UI::View& field, bool takesFocus = false);
