#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/UI/View.h"

// Every control and component of the look on one page, in the language in force.
UI::View gallery(Platform::Desktop& desktop);
