#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QtGlobal>
#include <set>
#include <stop_token>

namespace Platform {

// The memory of one guest, which its process shares with whoever serves its devices. What the guest has never written
// takes no space, neither here nor in a file.
class GuestMemory {
public:
    explicit GuestMemory(qint64 size);
    ~GuestMemory(); // in the background: giving gigabytes back takes a while

    int descriptor() const { return m_memory.get(); }
    qint64 size() const { return m_size; }
    qint64 allocated() const; // of the host's memory; a file takes no more
    qint64 withoutZeros() const { return withoutZeros(m_memory.get(), m_size); } // what a file takes
    static qint64 withoutZeros(int file, qint64 size);                           // reads all of it

    // Parts of a file that hold the memory, maybe as it was a moment ago.
    using Saved = std::set<qint64>;

    // To and from a place in a file, on several threads. These wait for the disk, unless they are stopped, which leaves
    // a part. What was saved before is only brought up to date, so that most can be done while the guest still runs.
    void save(int file, qint64 position, Saved& saved, std::stop_token stop = {}) const;
    void load(int file, qint64 position, std::stop_token stop = {}) const;

private:
    Descriptor m_memory;
    qint64 m_size;
};

} // namespace Platform
