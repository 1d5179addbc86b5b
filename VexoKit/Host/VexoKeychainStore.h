#pragma once
#include "Platform/Foundation/Error.h"
#include <QString>
#include <optional>

class VexoKeychainError : public Platform::Error {
public:
    using Error::Error;
};

// Short secrets in the desktop's keyring, one for each service and account. Any thread may call, but the keyring may
// ask the user for its password first: not on the main thread.
namespace VexoKeychainStore {

// Replaces the earlier secret. When it throws VexoKeychainError, that one is still there.
void save(const QString& secret, const QString& service, const QString& account);
// Nothing where none is saved. Throws VexoKeychainError where one may be, but can't be read: never make a new one then.
std::optional<QString> read(const QString& service, const QString& account);
std::optional<QString> load(const QString& service, const QString& account); // nothing also where it can't be read
bool exists(const QString& service, const QString& account);                 // never asks the user anything
// True if the keyring holds no such secret afterwards; false if it does, or can't be asked.
bool remove(const QString& service, const QString& account);

} // namespace VexoKeychainStore
