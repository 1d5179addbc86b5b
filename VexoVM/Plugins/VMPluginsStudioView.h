#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The plug-ins' section: what is installed, the starter packs and the catalogue.
UI::View VMPluginsStudioView(VMStudioViewModel& studio);
