#pragma once
#include <QString>
#include <optional>

// The address of one of the vendor's services: the one given here, else that of the environment variable, else that of
// the preferences, else the built-in one. Worked out anew at each call.
struct ServiceAddress {
    const char* environmentVariable;
    QString defaultsKey;
    QString builtIn;

    QString resolved(const std::optional<QString>& override = {}) const;
    QString resolvedBase(const std::optional<QString>& override = {}) const; // for a path to follow: no outer slashes
    static QString withoutOuterSlashes(QString address);
};
