#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/View.h"
#include "VexoKit/Texts/VexoLanguage.h"

// Offers the desktop's language and all of ours. It stores the choice itself, announces it, and then writes the
// language now in force into the binding.
struct VexoLanguagePickerOptions {
    QString title = {}; // "Language" when empty
    bool showTitle = true;
};
UI::View VexoLanguagePicker(const UI::Binding<VexoLanguage>& language, const VexoLanguagePickerOptions& options = {});

// A VexoLanguagePicker for title bars: a capsule with the language's short code.
UI::View VexoLanguageMenuButton(const UI::Binding<VexoLanguage>& language);

// Give a part of a window a language's formats, or its reading direction.
UI::View vexoLocaleEnvironment(const UI::View& view, VexoLanguage language);
UI::View vexoContentLayoutDirection(const UI::View& view, VexoLanguage language);
