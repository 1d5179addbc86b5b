#include "Platform/Virtualization/GuestMemory.h"
#include "Platform/Foundation/Error.h"
#include <QList>
#include <atomic>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <sys/mman.h>
#include <thread>

namespace Platform {

namespace {

constexpr qint64 chunkSize = 4 << 20, blockSize = 64 << 10;

struct Place {
    int file;
    qint64 start;
};

[[noreturn]] void fail(int number) {
    throw Error(QStringLiteral("The guest's memory could not be transferred: ") + qt_error_string(number));
}

// Where there is something, in pieces of no more than a chunk.
QList<qint64> chunks(Place from, qint64 size) {
    QList<qint64> chunks;
    for (qint64 at = 0; at < size;) {
        const qint64 data = ::lseek(from.file, from.start + at, SEEK_DATA) - from.start;
        if (data < at || data >= size) break; // no more, or nothing but what follows the memory
        chunks.append(data);
        at = data + chunkSize;
    }
    return chunks;
}

bool isZero(const char* bytes, qint64 size) {
    return *bytes == 0 && std::memcmp(bytes, bytes + 1, size_t(size - 1)) == 0;
}

void copyChunk(Place from, Place to, qint64 size, char* buffer) {
    for (qint64 done = 0; done < size;) {
        const ssize_t count = ::pread(from.file, buffer + done, size_t(size - done), from.start + done);
        if (count <= 0) fail(count < 0 ? errno : ENODATA);
        done += count;
    }
    for (qint64 start = 0; start < size;) {
        const auto block = [&](qint64 at) { return qMin(blockSize, size - at); };
        qint64 end = start;
        while (end < size && !isZero(buffer + end, block(end))) end += block(end);
        while (start < end) {
            const ssize_t count = ::pwrite(to.file, buffer + start, size_t(end - start), to.start + start);
            if (count < 0) fail(errno);
            start += count;
        }
        if (end < size) start = end + block(end);
    }
    // So that the end has little left to wait for. Memory has nothing to send.
    ::sync_file_range(to.file, to.start, size, SYNC_FILE_RANGE_WRITE);
}

void copy(Place from, Place to, qint64 size) {
    const QList<qint64> starts = chunks(from, size);
    std::atomic<qsizetype> next = 0;
    std::atomic<bool> failed = false;
    std::exception_ptr failure;
    const auto work = [&] {
        const auto buffer = std::make_unique<char[]>(chunkSize);
        try {
            for (qsizetype i; !failed && (i = next++) < starts.size();)
                copyChunk({from.file, from.start + starts[i]}, {to.file, to.start + starts[i]},
                          qMin(chunkSize, size - starts[i]), buffer.get());
        } catch (...) {
            if (!failed.exchange(true)) failure = std::current_exception();
        }
    };
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back(work);
    }
    if (failure) std::rethrow_exception(failure);
}

} // namespace

GuestMemory::GuestMemory(qint64 size) : m_memory(::memfd_create("guest memory", MFD_CLOEXEC)), m_size(size) {
    if (!m_memory || ::ftruncate(m_memory.get(), size) != 0) fail(errno);
}

void GuestMemory::save(int file, qint64 position) const { copy({m_memory.get(), 0}, {file, position}, m_size); }
void GuestMemory::load(int file, qint64 position) const { copy({file, position}, {m_memory.get(), 0}, m_size); }

} // namespace Platform
