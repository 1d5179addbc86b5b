#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/VMConsole.h"

// Gives the keyboard back to the window: every other key is the guest's while its screen has the keyboard.
inline QString releaseChordText() { return QStringLiteral("Ctrl+Alt+G"); }
inline QString releaseHint() { return vexoText("Release keys: ", "Tuşları bırak: ") + releaseChordText(); }

// The guest's screen, scaled to the room it has.
//
// The widget paints by itself and so covers other views: `overlay` is what stands in front of it, while `isOverlaid`
// holds.
UI::View VZDisplayRepresentable(VMConsole& console, std::function<bool()> isOverlaid,
                                std::function<UI::View()> overlay);
