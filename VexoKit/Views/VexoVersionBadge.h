#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/UI/View.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include "VexoKit/Texts/VexoLanguage.h"

// A small pill with the version, and its build if asked for.
UI::View VexoVersionBadge(const VexoAppVersion& version, bool showBuild);

struct VexoVersionBadgeButtonOptions {
    QString appName;
    VexoAppVersion version;
    VexoAppLogger* logger = nullptr; // none: the application's shared one
    VexoProductPalette palette = VexoProductPalette::deepCobalt;
    VexoLanguage language = VexoLanguage::current();
    bool showBuild = false;
    bool showFeedbackButton = false; // beside the pill
    Platform::Desktop& desktop;
};

// The pill with the version as a button: it opens the versions and the log above its window.
UI::View VexoVersionBadgeButton(const VexoVersionBadgeButtonOptions& options);
