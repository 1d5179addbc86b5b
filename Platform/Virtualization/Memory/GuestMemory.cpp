#include "Platform/Virtualization/Memory/GuestMemory.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Tasks.h"
#include <atomic>
#include <cstring>
#include <fcntl.h>
#include <functional>
#include <memory>
#include <mutex>
#include <sched.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace Platform {

namespace {

constexpr qint64 chunkSize = 4 << 20, blockSize = 64 << 10;

struct Place {
    int file;
    qint64 start;
};

[[noreturn]] void fail(int number) {
    throw Error(translated("The guest's memory could not be transferred: %1").arg(systemError(number)));
}

// Those in which there is something.
std::set<qint64> chunks(Place from, qint64 size) {
    std::set<qint64> chunks;
    for (qint64 at = 0; at < size;) {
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

constexpr char zeros[blockSize]{};

// Writes the blocks that differ from what the target holds: nothing, or an earlier copy.
void copyChunk(Place from, Place to, qint64 size, bool isUpdate) {
    static thread_local const auto bytes = std::make_unique_for_overwrite<char[]>(chunkSize),
                                   earlier = std::make_unique_for_overwrite<char[]>(chunkSize);
    read(from, size, bytes.get());
    if (isUpdate) read(to, size, earlier.get());
    const auto block = [&](qint64 at) { return qMin(blockSize, size - at); };
    const auto differs = [&](qint64 at) {
        return std::memcmp(bytes.get() + at, isUpdate ? earlier.get() + at : zeros, size_t(block(at))) != 0;
    };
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

// On several threads, until one fails or somebody stops them.
void forEach(const std::set<qint64>& chunks, const std::stop_token& stop, const std::function<void(qint64)>& work) {
    const std::vector<qint64> starts(chunks.begin(), chunks.end());
    std::atomic<size_t> next = 0;
    std::mutex lock;
    std::exception_ptr failure;
    const auto run = [&] {
        try {
            for (size_t i; !stop.stop_requested() && (i = next++) < starts.size();) work(starts[i]);
        } catch (...) {
            next = starts.size();
            const std::lock_guard locked(lock);
            failure = std::current_exception();
        }
    };
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back(run);
    }
    if (failure) std::rethrow_exception(failure);
}

// Memory that processes share gets huge pages only in a file system that allows them, and without them an emulated
// guest takes a fifth longer. Anybody may mount one in a namespace of his own.
struct Room {
    const QByteArray user = identity(::geteuid()), group = identity(::getegid());
    Descriptor mount;

    static QByteArray identity(uint number) {
        return QByteArray::number(number) + ' ' + QByteArray::number(number) + " 1";
    }
};

// Runs as a process that shares our memory and descriptors.
int mountRoom(void* argument) {
    Room& room = *static_cast<Room*>(argument);
    const auto write = [](const char* path, const QByteArray& text) {
        const Descriptor file(::open(path, O_WRONLY | O_CLOEXEC));
        return file && ::write(file.get(), text.constData(), size_t(text.size())) == text.size();
    };
    if (!write("/proc/self/uid_map", room.user) || !write("/proc/self/setgroups", "deny") ||
        !write("/proc/self/gid_map", room.group))
        return 0;
    const Descriptor system(::fsopen("tmpfs", FSOPEN_CLOEXEC));
    const auto set = [&](const char* option, const char* value) {
        return ::fsconfig(system.get(), FSCONFIG_SET_STRING, option, value, 0) == 0;
    };
    if (system && set("huge", "always") && set("size", "0") && // without a limit
        ::fsconfig(system.get(), FSCONFIG_CMD_CREATE, nullptr, nullptr, 0) == 0)
        room.mount = Descriptor(::fsmount(system.get(), FSMOUNT_CLOEXEC, 0));
    return 0;
}

Descriptor makeRoom() {
    Room room;
    std::vector<char> stack(256 << 10);
    const int flags = CLONE_VM | CLONE_VFORK | CLONE_FILES | CLONE_NEWUSER | CLONE_NEWNS;
    const pid_t process = ::clone(mountRoom, stack.data() + stack.size(), flags, &room);
    if (process > 0) ::waitpid(process, nullptr, __WALL);
    return std::move(room.mount);
}

Descriptor makeMemory() {
    static const Descriptor room = makeRoom();
    Descriptor memory(room ? ::openat(room.get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600) : -1);
    return memory ? std::move(memory) : Descriptor(::memfd_create("guest memory", MFD_CLOEXEC));
}

} // namespace

GuestMemory::GuestMemory(qint64 size) : m_memory(makeMemory()), m_size(size) {
    if (!m_memory || ::ftruncate(m_memory.get(), size) != 0) fail(errno);
}

GuestMemory::~GuestMemory() {
    blockingPool().start([memory = m_memory.release()] { ::close(memory); });
}

qint64 GuestMemory::allocated() const {
    struct stat info {};
    return ::fstat(m_memory.get(), &info) == 0 ? info.st_blocks * 512 : m_size;
}

qint64 GuestMemory::withoutZeros(int file, qint64 size) {
    std::atomic<qint64> sum = 0;
    forEach(chunks({file, 0}, size), {}, [&](qint64 start) {
        static thread_local const auto bytes = std::make_unique_for_overwrite<char[]>(chunkSize);
        const qint64 part = qMin(chunkSize, size - start);
        read({file, start}, part, bytes.get());
        for (qint64 at = 0; at < part; at += blockSize)
            if (std::memcmp(bytes.get() + at, zeros, size_t(qMin(blockSize, part - at))) != 0) sum += blockSize;
    });
    return sum;
}

void GuestMemory::save(int file, qint64 position, Saved& saved, std::stop_token stop) const {
    const Saved earlier = saved;
    Saved all = chunks({m_memory.get(), 0}, m_size);
    all.insert(earlier.begin(), earlier.end()); // the guest may have given some back
    std::mutex lock;
    forEach(all, stop, [&](qint64 start) {
        copyChunk({m_memory.get(), start}, {file, position + start}, qMin(chunkSize, m_size - start),
                  earlier.contains(start));
        const std::lock_guard locked(lock);
        saved.insert(start);
    });
}

void GuestMemory::load(int file, qint64 position, std::stop_token stop) const {
    forEach(chunks({file, position}, m_size), stop, [&](qint64 start) {
        copyChunk({file, position + start}, {m_memory.get(), start}, qMin(chunkSize, m_size - start), false);
    });
}

} // namespace Platform
