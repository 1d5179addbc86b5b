/*
 * Defines what the logger writes for each message and reads back, with fields tying the members to
 * their names in JSON.
 */
#pragma once
#include "Platform/Foundation/Json.h"

// The order is that of severity: recentEntries compares levels with >=, so a new one must stand at
// its rank.
enum class VexoLogLevel { debug, info, warn, error };

// In upper case, as in exported text: "WARN".
inline QString label(VexoLogLevel level) { return Platform::rawValue(level).toUpper(); }

// One line of the log.
struct VexoLogEntry {
    QString id;
    QString timestamp; // 2026-01-02T03:04:05.678Z
    VexoLogLevel level = VexoLogLevel::info;
    QString category; // vm, disk, store, network …
    QString message;
    QString version;
    QString build;
    bool operator==(const VexoLogEntry&) const = default;
    static void fields(auto& f) {
        f.required("id", &VexoLogEntry::id);
        f.required("timestamp", &VexoLogEntry::timestamp);
        f.required("level", &VexoLogEntry::level);
        f.required("category", &VexoLogEntry::category);
        f.required("message", &VexoLogEntry::message);
        f.required("version", &VexoLogEntry::version);
        f.required("build", &VexoLogEntry::build);
    }
};
