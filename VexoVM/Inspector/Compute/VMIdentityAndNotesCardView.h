#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// A machine's name, tags and notes: a line, which opens to their editor.
UI::View VMIdentityAndNotesCardView(const InspectedMachine& shown);
