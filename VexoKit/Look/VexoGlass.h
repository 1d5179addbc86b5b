#pragma once
#include "Platform/UI/Controls/ButtonStyle.h"
#include "Platform/UI/View.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoProductPalette.h"

// The suite's look. It is set up once, before the first window: fonts, colours and the language of all views.
void installVexoLook(VexoProductPalette palette);

// Behind a window's content, from edge to edge.
UI::View VexoGroundBackground(VexoProductPalette palette);

// A translucent card with a hairline border.
UI::View VexoGlassCard(double padding, double cornerRadius, const UI::View& content);

// The bright button of a main action, and the translucent one of all others: view.with(VexoGlassButtonStyle())
UI::ButtonStyle VexoPrimaryButtonStyle();
UI::ButtonStyle VexoGlassButtonStyle(bool isActive = false);

// Items at their ideal size, one after the other, that wrap as words do.
UI::View VexoFlowLayout(double spacing, double lineSpacing, const UI::Views& views);

// A short message of success or failure.
UI::View VexoToastBanner(const QString& message, bool isError);

// A text field in glass.
UI::View vexoGlassInputField(const UI::View& field, double cornerRadius, double horizontalPadding,
                             double verticalPadding);
