#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/UI/View.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "VexoKit/Look/VexoProductPalette.h"

struct VexoFeedbackSheetOptions {
    QString appName;
    VexoAppVersion version;
    VexoProductPalette palette = VexoProductPalette::deepCobalt;
    VexoLanguage language = VexoLanguage::current();
    std::optional<QString> baseURL = {};
    UI::Action onClose = {}; // without one it has no button to close it
    Platform::Desktop& desktop;
};

// The form for a report to the vendor, with screenshots, and the thanks for it.
UI::View VexoFeedbackSheet(const VexoFeedbackSheetOptions& options);
