#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// Sets and removes this application's daily and monthly cap. The gateway's refusal is left to the view around.
UI::View VexoAppBudgetEditorBlock(const VexoCreditsContext& context);
