#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// What this application has spent today and this month against its caps, and the gateway's warnings.
UI::View VexoAppBudgetSummaryBlock(const VexoCreditsContext& context);
