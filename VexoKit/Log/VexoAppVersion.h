/*
 * Carries a program's version and build as plain text, which nothing checks until semVer parses
 * it; that gives nothing unless shortVersion is three numbers.
 */
#pragma once
#include "VexoKit/Log/VexoSemVer.h"

struct VexoAppVersion {
    QString shortVersion; // 1.4.2
    QString buildNumber;  // 57
    bool operator==(const VexoAppVersion&) const = default;

    static VexoAppVersion current(); // of the running program

    QString tag() const { return QStringLiteral("v") + shortVersion; }
    QString detailedDisplay() const { return QStringLiteral("v%1 (%2)").arg(shortVersion, buildNumber); }
    std::optional<VexoSemVer> semVer() const { return VexoSemVer::parsed(shortVersion); }
};
