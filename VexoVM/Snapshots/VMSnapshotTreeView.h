#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// A machine's snapshots, each below the one that it descends from, with what can be done with it.
UI::View VMSnapshotTreeView(VMStudioViewModel& studio, const VMMachineSpec& machine);
