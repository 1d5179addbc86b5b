#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The section in which the selected machine's snapshots are taken, seen and gone back to.
UI::View VMSnapshotsAndBurnerView(VMStudioViewModel& studio);
