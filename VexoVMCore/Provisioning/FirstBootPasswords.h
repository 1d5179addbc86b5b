#pragma once
#include <QString>
#include <optional>

// The passwords that new guests get unless the user gives another. They are settings that live in the keyring, made at
// random the first time that they are needed. Not for the main thread.
struct FirstBootPasswords {
    QString linuxGuests, windowsGuests;
    bool areKept = true; // else they are gone when the application quits
    // Why the keyring doesn't have them, though it should. One that it has and doesn't give away is empty.
    std::optional<QString> whyNotKept;
    bool operator==(const FirstBootPasswords&) const = default;

    // Only looks: a desktop without a keyring would ask for the password of a new one. What is missing is made, the
    // same for as long as the application runs.
    static FirstBootPasswords load();
    static FirstBootPasswords loadAndKeep(); // for a guest that gets one
    void save() const; // throws VexoKeychainError
};
