#include "VexoVMCore/Disks/SavedMemory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include <QCryptographicHash>
#include <QDir>
#include <sys/stat.h>

QString SavedMemory::fingerprint(const QString& disk) {
    struct stat facts {};
    if (::stat(QFile::encodeName(disk).constData(), &facts) != 0) return {};
    return QStringLiteral("%1-%2.%3")
        .arg(facts.st_ino)
        .arg(facts.st_ctim.tv_sec)
        .arg(facts.st_ctim.tv_nsec, 9, 10, QLatin1Char('0'));
}

QStringList SavedMemory::dataDisks(const VMMachineSpec& machine) {
    QStringList disks;
    for (const VMExtraDisk& disk : machine.extraDisks)
        if (!disk.readOnly) disks << disk.filename + u' ' + fingerprint(machine.extraDiskPath(disk));
    for (const VMNetworkBlockDisk& disk : machine.nbdDisks) disks << disk.nbdURL;
    return disks;
}

// Its name says which disks it fits.
QString SavedMemory::aside() const {
    QStringList disks{m_machine.diskImagePath()};
    for (const VMExtraDisk& disk : m_machine.extraDisks)
        if (!disk.readOnly) disks << m_machine.extraDiskPath(disk);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    for (const QString& disk : std::as_const(disks)) hash.addData(fingerprint(disk).toLatin1() + '\n');
    return burnerSessionsFolder(m_machine) + QStringLiteral("/memory-") + QString::fromLatin1(hash.result().toHex());
}

void SavedMemory::putAside() const {
    if (!m_machine.hasHibernatedState()) return;
    Platform::Files::makeFolder(burnerSessionsFolder(m_machine));
    Platform::Files::moveOver(m_machine.savedStatePath(), aside());
    Platform::syncFolder(m_machine.bundlePath);
}

void SavedMemory::bringBack() const {
    const QString memory = aside();
    if (QFileInfo::exists(memory) && !m_machine.hasHibernatedState())
        Platform::Files::moveOver(memory, m_machine.savedStatePath());
    QDir().rmdir(burnerSessionsFolder(m_machine)); // only when it is empty
}

void SavedMemory::remove() const {
    QDir folder(burnerSessionsFolder(m_machine));
    if (!folder.exists()) return;
    for (const QString& name : folder.entryList({QStringLiteral("memory-*")}, QDir::Files)) folder.remove(name);
    Platform::syncFolder(folder.path()); // after a power cut it might be back, over disks whose times are not
    folder.rmdir(folder.path());
}
