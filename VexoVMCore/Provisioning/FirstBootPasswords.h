#pragma once
#include <QString>
#include <optional>

// The passwords that new guests get unless the user gives another. They are settings that live in the keyring, made at
// random the first time that they are needed. Not for the main thread.
struct FirstBootPasswords {
    QString linuxGuests, windowsGuests;
    // Why the keyring doesn't have these, and they are gone when the application quits. One that it has and doesn't
    // give away is empty.
    std::optional<QString> whyNotKept;
    bool operator==(const FirstBootPasswords&) const = default;

    // What was made earlier without a keyring is kept as soon as there is one, since guests may have it.
    static FirstBootPasswords loadOrMake(const std::optional<FirstBootPasswords>& earlier = {});
    void save() const; // throws VexoKeychainError
};
