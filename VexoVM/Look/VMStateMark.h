#pragma once
#include "Platform/UI/View.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"

// The small sign of a machine's state in a row: each state has a shape of its own, not only a colour, and is read as a
// part of the row.
UI::View VMStateMark(VMRunState state);
