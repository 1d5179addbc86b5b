/*
 * Declares a feedback button and its options; `desktop` is a reference, so a caller has to name
 * one and keep it alive, while the fields with defaults may be left out.
 */
#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/UI/View.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"

enum class VexoFeedbackButtonStyle { compactIcon, labeledPill };

struct VexoFeedbackButtonOptions {
    QString appName;
    VexoAppVersion version;
    VexoFeedbackKind kind = VexoFeedbackKind::feature;
    VexoLanguage language = VexoLanguage::current();
    VexoFeedbackButtonStyle style = VexoFeedbackButtonStyle::labeledPill;
    std::optional<QString> baseURL = {};
    Platform::Desktop& desktop;
};

// Opens the vendor's feedback form in the browser.
UI::View VexoFeedbackButton(const VexoFeedbackButtonOptions& options);
