#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/View.h"
#include "VexoKit/Texts/VexoLanguage.h"

// Both offer the desktop's language and all of ours. They store the choice themselves, announce it, and then write the
// language now in force into the binding.
struct VexoLanguagePickerOptions {
    QString title = {}; // "Language" when empty
    bool showTitle = true;
};
UI::View VexoLanguagePicker(const UI::Binding<VexoLanguage>& language, const VexoLanguagePickerOptions& options = {});

// A capsule with the language's short code, for title bars.
UI::View VexoLanguageMenuButton(const UI::Binding<VexoLanguage>& language);

// Give a part of a window a language's formats, or its reading direction.
UI::View vexoLocaleEnvironment(const UI::View& view, VexoLanguage language);
UI::View vexoContentLayoutDirection(const UI::View& view, VexoLanguage language);
