#pragma once
#include "Platform/UI/View.h"

class VMCreationWizard;

// Beside every step: the machine as the form describes it, its score, and its share of the host.
UI::View VMCreationSummarySidebarView(VMCreationWizard& wizard);
