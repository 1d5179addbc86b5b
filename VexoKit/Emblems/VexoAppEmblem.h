#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/Identity/VexoAppIdentity.h"

// A product's emblem, `size` pixels square: in its own white inks, or as a template in the foreground colour.
UI::View VexoAppEmblem(VexoAppIdentity app, double size, bool asTemplate);
