#pragma once
#include "VexoVMCore/Machines/VMMachineSpec.h"

// A machine's saved memory fits its disks only as they are. So it is put aside before a guest can write to them, and
// before they are replaced: otherwise a crash would leave both, and the next start would bring yesterday's memory to
// today's disks. One that is still aside after a crash comes back if the disks are untouched for certain.
//
// It is removed when the next one could be written, never before: once its guest runs and can be saved again, or once
// something else has taken its place on a person's word. These wait for the disk.
class SavedMemory {
public:
    explicit SavedMemory(const VMMachineSpec& machine) : m_machine(machine) {}

    void putAside() const; // if there is one; needs no room
    bool isAside() const;
    void bringBack() const; // unless a disk has changed
    void remove() const;
    // For whoever changes the disks, with the machine's claim: one may have come since the person was asked.
    void mustNotExist() const;

    // What tells a disk from any copy of it, and from itself once it has changed: no program can set these back.
    static QString fingerprint(const QString& disk);
    // Those which no snapshot holds, as they are now.
    static QStringList dataDisks(const VMMachineSpec& machine);

private:
    QString aside() const;
    QStringList allAside() const;
    VMMachineSpec m_machine;
};
