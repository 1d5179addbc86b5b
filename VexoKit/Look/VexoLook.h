#pragma once
// All that a view is written with: the controls, the suite's shared words, and texts. The gallery among the tests of
// VexoKit/Views shows each of them.
// IWYU pragma: begin_exports
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Disclosure.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Progress.h"
#include "Platform/UI/Controls/Toggle.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Scroll.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoBadge.h"
#include "VexoKit/Look/VexoButtons.h"
#include "VexoKit/Look/VexoCards.h"
#include "VexoKit/Look/VexoForms.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Look/VexoNotice.h"
#include "VexoKit/Look/VexoPage.h"
#include "VexoKit/Texts/VexoText.h"
// IWYU pragma: end_exports
