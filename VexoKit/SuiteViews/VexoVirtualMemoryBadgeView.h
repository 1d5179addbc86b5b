#pragma once
#include "VexoKit/Suite/LiveStatus/VexoVirtualMemorySummary.h"
#include "VexoKit/SuiteViews/SuiteTools.h"

// For a window's header. Without an action of its own it brings up the memory tool.
UI::View VexoVirtualMemoryHeaderPill(const VexoVirtualMemorySummary& summary, VexoLanguage language,
                                     UI::Action onTap = {});

struct VexoVirtualMemoryGaugeOptions {
    VexoLanguage language = VexoLanguage::current();
    QColor accentColor;     // of the physical memory
    VexoSuiteApp sourceApp; // the sender of its commands
    VexoSuiteFeedback onFeedback = {};
};
// Memory, swap and the memory tool's pools, with that tool's commands where the host has it.
UI::View VexoVirtualMemoryGaugeCard(const VexoVirtualMemorySummary& summary,
                                    const VexoVirtualMemoryGaugeOptions& options);
