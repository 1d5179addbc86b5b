#pragma once
#include <QString>

namespace Platform {

// One look at how this host's memory is used: cheap enough for every few seconds.
struct HostMemory {
    quint64 total = 0; // what the kernel hands out, less than is built in
    quint64 available = 0;
    quint64 compressed = 0; // what the compressed part of swap takes of it
    quint64 swapTotal = 0, swapFree = 0;
    quint64 swapFreeOnDisk = 0; // the rest is memory itself, only compressed

    // What is there for more, until the kernel has to end a process.
    quint64 left() const { return available + swapFreeOnDisk; }
    quint64 used() const { return total - qMin(available, total); }
    quint64 swapUsed() const { return swapTotal - qMin(swapFree, swapTotal); }

    static HostMemory sample(const QString& root = {});
    // What is built into the host: 16 GiB where the kernel counts 15.3.
    static quint64 installed(const QString& root = {});
    // The processes that the kernel has ended since it started, because it had no more memory.
    static quint64 processesKilled(const QString& root = {});
};

// What takes more than one look to find out.
struct HostMemoryPressure {
    enum class Level { normal, warning, critical };
    Level level = Level::normal;
    quint64 zramBytes = 0;     // what swap devices in memory take of it
    bool swapEncrypted = true; // nothing that is swapped out reaches a disk in the clear

    static HostMemoryPressure sample(const QString& root = {});
};

} // namespace Platform
