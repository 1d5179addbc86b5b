#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/AccountViews/VexoCreditsContext.h"

// What the pill, the wallet and the settings have in common.
namespace AccountPieces {

QColor healthColor(VexoCreditsHealthStatus health);

// The credits in letters of that size, and what they are worth in dollars.
UI::View balance(const VexoCreditAccountProfile& profile, double size, VexoLanguage language);
UI::View email(const VexoCreditAccountProfile& profile);
UI::View lastError(const VexoCreditsAccountStore& store);

UI::View topUpButton(const VexoCreditsContext& context, bool primary);
UI::View budgetsButton(const VexoCreditsContext& context, const QString& title);
UI::View signOutButton(const VexoCreditsContext& context);

// Brings the account up to date when the view appears.
UI::View refreshingIfStale(const UI::View& view, VexoCreditsAccountStore& store);

} // namespace AccountPieces
