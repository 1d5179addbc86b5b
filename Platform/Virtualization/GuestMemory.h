#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QtGlobal>

namespace Platform {

// The memory of one guest, which its process shares with whoever serves its devices. What the guest has never written
// takes no space, neither here nor in a file.
class GuestMemory {
public:
    explicit GuestMemory(qint64 size);

    int descriptor() const { return m_memory.get(); }
    qint64 size() const { return m_size; }

    // To and from a place in a file, on several threads. These wait for the disk.
    void save(int file, qint64 position) const;
    void load(int file, qint64 position) const;

private:
    Descriptor m_memory;
    qint64 m_size;
};

} // namespace Platform
