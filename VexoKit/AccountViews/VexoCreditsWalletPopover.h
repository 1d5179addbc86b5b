#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// The balance, this application's spending and caps, and the ways in and out of the account.
UI::View VexoCreditsWalletPopover(const VexoCreditsContext& context);
