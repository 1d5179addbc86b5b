#pragma once
#include "VexoKit/Suite/LiveStatus/VexoSuiteProcessLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoVirtualMemorySummary.h"
#include "VexoKit/SuiteViews/SuiteTools.h"

struct VexoSuiteQuickActionsOptions {
    VexoSuiteApp currentApp; // its own chips are left out
    std::optional<VexoVirtualMemorySummary> vmSummary = {};
    std::optional<VexoSuiteProcessLiveStatus> processStatus = {};
    VexoLanguage language = VexoLanguage::current();
    bool compact = false;
    VexoSuiteFeedback onFeedback = {};
};

// A row of chips for the common commands of the suite's core tools; nothing where the host has none of them.
UI::View VexoSuiteQuickActionsStrip(const VexoSuiteQuickActionsOptions& options);
