#pragma once
#include <QByteArray>
#include <QString>
#include <optional>

// Files, and folders with all that is in them, in places where a guest may be at work too. Each name is reached from
// its open folder and no link is followed, so that nobody who swaps things meanwhile leads us elsewhere. All of it
// blocks; failures are Platform::Files::Error.
namespace FileTree {

struct Place {
    int folder; // an open one
    QByteArray name;
};

enum class Content {
    copied, // sharing blocks where the file system can
    linked, // hard links where they are possible: for a passing look at files as they are
};
// To a free name, which is left half filled when it fails; what can't fit isn't begun. Links inside a folder stay
// links; its sockets and devices mean nothing elsewhere, and are left out. With a reserve, so many bytes stay free for
// others, and some files.
void copy(const Place& from, const Place& to, Content content = Content::copied, std::optional<qint64> reserve = {});

inline constexpr int deepest = 128; // folders in each other that are copied

// However deep it is. False where something can't be removed, and stays.
bool remove(const Place& place);

// Removes the links that lead out of a folder or nowhere. Returns how many there were.
int removeLinksOut(const Place& folder);

} // namespace FileTree
