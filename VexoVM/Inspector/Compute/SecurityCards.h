#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// These work in every state: an operation that needs the machine at rest says so itself.
UI::View proSecurityAndAutomationCard(const InspectedMachine& shown);
UI::View actionsFooterCard(const InspectedMachine& shown);
