#pragma once
#include "Platform/Foundation/Files.h"
#include <memory>
#include <optional>

namespace Platform {

struct NoRoom : Files::Error {
    NoRoom(const QString& folder, qint64 needed, qint64 left)
        : Error(folder, systemError(ENOSPC))
        , needed(needed)
        , left(left) {}
    const qint64 needed, left;
};

// Whoever is about to write much to a drive is promised the room for it, or is refused before the first byte: a write
// that can't end well would first fill the drive, on which other machines run, and take what others were promised. What
// isn't written yet is given back at the end. A drive that doesn't answer keeps only those waiting who write to it.
class PromisedRoom {
public:
    // Quitting ends whatever else was promised room. Promises for that moment are counted among themselves, to ask what
    // will fit then: nothing may be written on them.
    enum class When { now, afterQuitting };
    // As a reserve: a sixteenth of the drive, but at most 256 MB. Whoever sends without end leaves that to others.
    static constexpr qint64 someForOthers = -1;
    PromisedRoom();
    // On the drive of an open file or folder. Throws NoRoom unless `reserve` bytes are left besides.
    PromisedRoom(int descriptor, qint64 bytes, qint64 reserve = 0);
    PromisedRoom(const QString& folder, qint64 bytes, qint64 reserve = 0); // waits for a drive that doesn't answer
    PromisedRoom(const QString& folder, qint64 bytes, When when);
    PromisedRoom(PromisedRoom&&) noexcept;
    PromisedRoom& operator=(PromisedRoom&&) noexcept;
    ~PromisedRoom();

    // For what nobody knows the size of: before each write. Throws NoRoom while the drive still has some for others.
    void extend(int descriptor, qint64 bytes);
    void wrote(qint64 bytes); // the drive knows of them now
    // Another program writes to this open file: what that takes up from now on counts as written.
    void isFilledThrough(int file);

    // Most drives have only so many files, and empty ones take no room besides. Throws NoRoom unless some are left.
    static void leavesFiles(const QString& folder);

    // What a folder's drive has free and has promised to nobody; nothing where the drive can't tell.
    static std::optional<qint64> left(const QString& folder);

private:
    struct Drive;
    struct Promise;
    PromisedRoom(Drive* drive, int place, qint64 bytes, qint64 reserve);
    std::unique_ptr<Promise> m_promise; // none where the drive can't tell
};

} // namespace Platform
