#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// One form over a plug-in's manifest.
UI::View VMPluginEditorSheet(VMStudioViewModel& studio);
