#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// For a top bar: the account's health and balance. A click opens the wallet.
UI::View VexoCreditsHeaderPill(const VexoCreditsContext& context);
