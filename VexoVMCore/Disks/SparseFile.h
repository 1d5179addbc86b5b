#pragma once
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include <memory>
#include <vector>

// Files with holes: what they take, and how they are copied without filling the holes.
namespace SparseFile {

struct Size {
    qint64 logical = 0, allocated = 0;
};
Size size(const QString& path); // zeros when it can't be read

// Calls `region(from, to, isData)` for each stretch of data and each hole, in order.
void forEachRegion(int descriptor, qint64 size, const std::function<void(qint64 from, qint64 to, bool isData)>& region);

void release(int descriptor, qint64 from, qint64 to); // gives the range's blocks back: it reads as zeros

bool isZero(const char* bytes, qint64 size);
// Into a new file: zeros become holes. False when it fails, and errno says why.
bool write(int descriptor, const char* bytes, qint64 size, qint64 position);

// False with FAT and exFAT, where each file takes its whole size from the beginning.
bool knowsHoles(int emptyFile);
// Lets an empty file share the original's blocks, as they are at one instant. Where the file system can't, it only gets
// the original's size, and whoever copies the rest has the room for it.
std::optional<Platform::PromisedRoom> shareOrPromiseRoom(int from, int to, const VMDiskWork& work);
// Then copies the rest.
void fill(int from, int to, VMDiskMeter& meter);
// The end of whatever writes a large file: onto the disk, which may take minutes, and into its place unless somebody
// has given that up meanwhile.
void finish(Platform::NewFile& file, const VMDiskWork& work);

} // namespace SparseFile

// Copies that belong together: all of them arrive, or none. They share their blocks with the originals where the file
// system can.
class FileCopies {
public:
    void add(const QString& from, const QString& to);
    bool addIfPresent(const QString& from, const QString& to);

    void open(const VMDiskWork& work); // room for all of them, or for none; copying begins with it
    void copy(const VMDiskWork& work); // the targets are untouched so far
    void keep(const VMDiskWork& work); // copies what is to last: it reaches the disk before it gets its name
    void commit();                     // each target changes in one step
    // Once they are open: the first, and each of them.
    bool sharesBlocks() const { return !m_copies.front().room; }
    bool allShareBlocks() const {
        return std::ranges::none_of(m_copies, [](const Copy& copy) { return copy.room.has_value(); });
    }

private:
    struct Copy {
        QString from, to;
        Platform::Descriptor original = {};
        std::unique_ptr<Platform::NewFile> file = {};
        std::optional<Platform::PromisedRoom> room = {}; // unless it shares its blocks with the original
    };
    std::vector<Copy> m_copies;
};
