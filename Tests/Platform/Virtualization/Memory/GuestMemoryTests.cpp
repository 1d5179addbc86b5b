/*
 * Saves a guest's memory twice into one file, with changes in between, and expects a fresh memory
 * loaded from it to equal the last state. The file also holds bytes after the memory's place,
 * which have to survive both saves.
 */
#include "Platform/Virtualization/Memory/GuestMemory.h"
#include <QTemporaryFile>
#include <gtest/gtest.h>
#include <sys/mman.h>

using Platform::GuestMemory;

// The guest writes on, clears and gives back memory after a first part of it was saved.
TEST(GuestMemory, IsSavedAsItIsAtTheEnd) {
    constexpr qint64 size = 33 << 20, position = 1 << 20, mega = 1 << 20;
    const GuestMemory memory(size), restored(size);
    const auto map = [](const GuestMemory& memory) {
        return static_cast<char*>(::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, memory.descriptor(), 0));
    };
    char* const bytes = map(memory);
    for (const qint64 at : {0, 5, 6, 13, 21, 32}) std::memset(bytes + at * mega, 'a', mega);

    QTemporaryFile file;
    ASSERT_TRUE(file.open() && file.resize(position + size) && file.seek(position + size) && file.write("devices") > 0);
    file.flush();
    // Writing zeros takes up memory too: seven megabytes are allocated, but only the six filled
    // with 'a' count without zeros.
    std::memset(bytes + 24 * mega, 0, mega);
    EXPECT_GE(memory.allocated(), 7 * mega); // more where it has huge pages
    EXPECT_EQ(memory.withoutZeros(), 6 * mega);

    GuestMemory::Saved saved;
    memory.save(file.handle(), position, saved);
    bytes[3] = 'b';
    // The first save put 'a' into the file for megabytes 5 and 13. Both are zero now, one written
    // over and one given back, so the second save has to clear them there.
    std::memset(bytes + 5 * mega, 0, mega);
    ASSERT_EQ(::madvise(bytes + 12 * mega, 4 * mega, MADV_REMOVE), 0);
    // This megabyte was untouched at the first save.
    std::memset(bytes + 28 * mega, 'c', 10);
    bytes[size - 1] = 'd';
    memory.save(file.handle(), position, saved);

    restored.load(file.handle(), position);
    char* const again = map(restored);
    EXPECT_EQ(std::memcmp(bytes, again, size), 0);
    EXPECT_TRUE(file.seek(position + size));
    EXPECT_EQ(file.readAll(), "devices");
    ::munmap(bytes, size);
    ::munmap(again, size);
}
