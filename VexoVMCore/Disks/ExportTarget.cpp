/*
 * Writes the export of a machine piece by piece into a new file, and keeps two exports of this
 * process from using the same path. The constructor registers the path and the destructor frees
 * it, both under one lock. Each append extends the promised room before it writes, and commit
 * comes after the last of them.
 */
#include "VexoVMCore/Disks/ExportTarget.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include <QSet>
#include <QStorageInfo>
#include <mutex>

static std::mutex targetsLock;
static QSet<QString> targets;

ExportTarget::ExportTarget(const QString& path, const VMMachineSpec& machine)
    : m_file(Platform::GuestGround::newFile(path))
    , m_place(m_file.path()) {
    // Beside machines that run it leaves them some. A stick it may fill to the last byte.
    if (QStorageInfo(QFileInfo(m_place).path()).device() != QStorageInfo(machine.bundlePath).device())
        m_room = {m_file.descriptor(), 0};
    const std::lock_guard lock(targetsLock);
    // Throwing before the insert matters: no destructor runs for an object whose constructor
    // throws, so the entry of the first export stays.
    if (targets.contains(m_place))
        throw Platform::Error(vexoText("Another machine is being exported to {0}. Choose another name.",
                                       "Başka bir makine şuraya aktarılıyor: {0}. Başka bir ad seçin.", {path}));
    targets.insert(m_place);
}

ExportTarget::~ExportTarget() {
    const std::lock_guard lock(targetsLock);
    targets.remove(m_place);
}

void ExportTarget::append(const char* bytes, qint64 size) {
    m_room.extend(m_file.descriptor(), size);
    m_file.append(bytes, size);
    m_room.wrote(size);
}

void ExportTarget::commit(const VMDiskWork& work) { SparseFile::finish(m_file, work); }
