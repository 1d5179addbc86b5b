#pragma once
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// The file that a machine is being exported to. A second export there would succeed as well, and one of the two be
// gone: it is refused.
class ExportTarget {
public:
    ExportTarget(const QString& path, const VMMachineSpec& machine);
    ExportTarget(const ExportTarget&) = delete;
    ~ExportTarget();

    void append(const char* bytes, qint64 size); // into room that is promised to nobody else
    void commit(const VMDiskWork& work);         // into its place, unless that was given up meanwhile

private:
    Platform::NewFile m_file;
    Platform::PromisedRoom m_room; // nobody knows how well a machine compresses
    const QString m_place;
};
