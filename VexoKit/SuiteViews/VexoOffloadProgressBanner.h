#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMemoryLiveStatus.h"
#include "VexoKit/Texts/VexoLanguage.h"

struct VexoOffloadProgressOptions {
    VexoLanguage language = VexoLanguage::current();
    bool compact = false;
    UI::Action onCancel = {};  // offered while it runs
    UI::Action onDismiss = {}; // offered afterwards
};

// How far the memory tool has come with an offload, or how that ended.
UI::View VexoOffloadProgressBanner(const VexoSuiteMemoryOffloadProgress& progress,
                                   const VexoOffloadProgressOptions& options);
