/*
 * Copies a guest's memory between an anonymous memory file and a place in another file, in either
 * direction and without writing what is empty or unchanged. Both directions run through copy(),
 * which lists the chunks holding data and lets four threads take them in turn. The set of saved
 * chunks carries over from one save to the next, and decides whether a chunk is compared with its
 * earlier copy or with zeros.
 */
#include "Platform/Virtualization/GuestMemory.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Tasks.h"
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <sys/mman.h>
#include <thread>
#include <vector>

namespace Platform {

namespace {

// A chunk is what a thread takes and what a saved set records, by its offset; a block is what gets
// compared.
constexpr qint64 chunkSize = 4 << 20, blockSize = 64 << 10;

struct Place {
    int file;
    qint64 start;
};

[[noreturn]] void fail(int number) {
    throw Error(translated("The guest's memory could not be transferred: %1").arg(qt_error_string(number)));
}

// Those in which there is something.
std::set<qint64> chunks(Place from, qint64 size) {
    std::set<qint64> chunks;
    for (qint64 at = 0; at < size;) {
        // With data first found at 9 MiB, the chunk at 8 MiB is taken and the search goes on at 12
        // MiB. A failing lseek gives a negative number here, which ends the loop.
        const qint64 data = ::lseek(from.file, from.start + at, SEEK_DATA) - from.start;
        if (data < at || data >= size) break; // no more, or nothing but what follows the memory
        const qint64 start = data / chunkSize * chunkSize;
        chunks.insert(start);
        at = start + chunkSize;
    }
    return chunks;
}

void read(Place from, qint64 size, char* bytes) {
    for (qint64 done = 0; done < size;) {
        const ssize_t count = ::pread(from.file, bytes + done, size_t(size - done), from.start + done);
        if (count <= 0) fail(count < 0 ? errno : ENODATA);
        done += count;
    }
}

// Writes the blocks that differ from what the target holds: nothing, or an earlier copy.
void copyChunk(Place from, Place to, qint64 size, bool isUpdate) {
    static constexpr char zeros[blockSize]{};
    // Each thread has its own pair, so that chunks can be copied without the lock.
    static thread_local const auto bytes = std::make_unique_for_overwrite<char[]>(chunkSize),
                                   earlier = std::make_unique_for_overwrite<char[]>(chunkSize);
    read(from, size, bytes.get());
    if (isUpdate) read(to, size, earlier.get());
    const auto block = [&](qint64 at) { return qMin(blockSize, size - at); };
    const auto differs = [&](qint64 at) {
        return std::memcmp(bytes.get() + at, isUpdate ? earlier.get() + at : zeros, size_t(block(at))) != 0;
    };
    // Neighbouring blocks that differ go out in one write. If only the third of four is equal, 128
    // KiB are written at 0 and 64 KiB at 192 KiB.
    for (qint64 start = 0; start < size;) {
        qint64 end = start;
        while (end < size && differs(end)) end += block(end);
        while (start < end) {
            const ssize_t count = ::pwrite(to.file, bytes.get() + start, size_t(end - start), to.start + start);
            if (count < 0) fail(errno);
            start += count;
        }
        if (end < size) start = end + block(end);
    }
    // So that the end has little left to wait for. Memory has nothing to send.
    ::sync_file_range(to.file, to.start, size, SYNC_FILE_RANGE_WRITE);
}

void copy(Place from, Place to, qint64 size, GuestMemory::Saved& saved, const std::stop_token& stop) {
    // A copy, because the threads read it unlocked while others insert into saved.
    const GuestMemory::Saved earlier = saved;
    GuestMemory::Saved all = chunks(from, size);
    all.insert(earlier.begin(), earlier.end()); // the guest may have given some back
    const std::vector<qint64> starts(all.begin(), all.end());
    std::mutex lock;
    size_t next = 0;
    std::exception_ptr failure;
    const auto work = [&] {
        // The lock guards next, failure and saved, and is let go only while a chunk is copied.
        for (std::unique_lock locked(lock); next < starts.size() && !failure && !stop.stop_requested();) {
            const qint64 start = starts[next++];
            locked.unlock();
            std::exception_ptr problem;
            try {
                copyChunk({from.file, from.start + start}, {to.file, to.start + start}, qMin(chunkSize, size - start),
                          earlier.contains(start));
            } catch (...) {
                // An exception that left the thread would end the whole program.
                problem = std::current_exception();
            }
            locked.lock();
            problem ? void(failure = problem) : void(saved.insert(start));
        }
    };
    {
        // Leaving this scope joins the threads, so failure can then be read without the lock.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back(work);
    }
    if (failure) std::rethrow_exception(failure);
}

} // namespace

GuestMemory::GuestMemory(qint64 size) : m_memory(::memfd_create("guest memory", MFD_CLOEXEC)), m_size(size) {
    if (!m_memory || ::ftruncate(m_memory.get(), size) != 0) fail(errno);
}

GuestMemory::~GuestMemory() {
    blockingPool().start([memory = m_memory.release()] { ::close(memory); });
}

// A stop isn't an error: chunks under way are finished, and saved names what was copied.
void GuestMemory::save(int file, qint64 position, Saved& saved, std::stop_token stop) const {
    copy({m_memory.get(), 0}, {file, position}, m_size, saved, stop);
}

void GuestMemory::load(int file, qint64 position) const {
    // With no earlier copy, blocks of zeros are skipped, so the memory must still be untouched.
    Saved none;
    copy({file, position}, {m_memory.get(), 0}, m_size, none, {});
}

} // namespace Platform
