#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// The three ways to sign in; behind "Switch Account" for somebody who is. Failures are left to the view around.
UI::View VexoCreditsAuthBlock(const VexoCreditsContext& context);
