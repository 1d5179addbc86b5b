#pragma once
#include <QString>
#include <optional>

// The passwords that new guests get unless the user gives another. They are settings that live in the keyring, made at
// random the first time that they are needed. Not for the main thread.
struct FirstBootPasswords {
    QString linuxGuests, windowsGuests;
    std::optional<QString> whyNotKept; // the keyring doesn't have these: they are gone when the application quits
    bool operator==(const FirstBootPasswords&) const = default;

    static FirstBootPasswords loadOrMake();
    void save() const; // throws VexoKeychainError
};
