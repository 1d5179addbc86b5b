#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/UI/View.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include "VexoKit/Log/VexoReleaseLog.h"
#include "VexoKit/Look/VexoProductPalette.h"

struct VexoVersionAndLogsOptions {
    QString appName;
    VexoAppVersion version;
    VexoAppLogger& logger;
    VexoProductPalette palette = VexoProductPalette::deepCobalt;
    VexoLanguage language = VexoLanguage::current();
    QList<VexoReleaseLogRecord> fallbackReleases = {}; // when the program brings no history of its own along
    std::function<void()> onClose = {}; // in a window of its own: gives it a title, a close button and a ground
    Platform::Desktop& desktop;
};

// The running version, the history of releases, and the newest lines of the log.
UI::View VexoVersionAndLogsView(const VexoVersionAndLogsOptions& options);
