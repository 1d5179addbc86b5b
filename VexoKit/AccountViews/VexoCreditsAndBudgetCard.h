#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// The account as the first card of the AI settings.
UI::View VexoCreditsAndBudgetCard(const VexoCreditsContext& context);
