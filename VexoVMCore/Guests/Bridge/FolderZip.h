#pragma once
#include "Platform/Foundation/Error.h"

// Folders travel between host and guest as zip archives, which every guest system can read and write. Both block, and
// throw Platform::Error.
namespace FolderZip {

// The folder itself, under that name, is the archive's one top entry. It lies out of guests' reach.
void pack(const QString& folder, const QString& name, const QString& archive);

// It is no archive, or holds a link, a device, or a path that would lead out of the folder or too deep into it.
struct Refused : Platform::Error {
    Refused() : Error(QStringLiteral("Rejected unsafe archive entries")) {}
};
// A small archive can hold enough to fill a disk.
struct TooLarge : Platform::Error {
    TooLarge() : Error(QStringLiteral("The unpacked folder would be too large")) {}
};
// Into a new folder, which may be left half filled, with `limit` bytes at most. Throws NoRoom unless `reserve` bytes
// are left besides.
void unpack(const QString& archive, const QString& folder, qint64 limit, qint64 reserve = 0);

} // namespace FolderZip
