/*
 * Pairs a grade with the change that it argues for: audit() gives a machine its score and a list
 * of recommendations, and optimizedSpec() takes the machine by value and returns the altered copy,
 * so the caller's own stays as it was.
 */
#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"

struct VMMachineSpec;

struct VMPerformanceRecommendation {
    QString id;
    QString title;
    QString impactBadge;
    bool isApplied = true; // by optimizedSpec()
    bool operator==(const VMPerformanceRecommendation&) const = default;
};

struct VMPerformanceAudit {
    int score = 100, optimizedScore = 100; // now, and with what optimizedSpec() changes
    qint64 optimalCPUCount = 1, optimalMemoryGB = 2;
    QList<VMPerformanceRecommendation> recommendations;
    bool operator==(const VMPerformanceAudit&) const = default;

    qsizetype optimizations() const {
        // Entries with isApplied false stay in the list but aren't counted, so this can be less
        // than recommendations.size().
        return std::ranges::count(recommendations, true, &VMPerformanceRecommendation::isApplied);
    }
};

// Grades a machine's hardware against what the host has.
namespace VMPerformanceAdvisor {

VMPerformanceAudit audit(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host);
VMMachineSpec optimizedSpec(VMMachineSpec machine, const HostVirtualizationCapabilities& host);

} // namespace VMPerformanceAdvisor
