#include "VexoVMCore/Disks/SavedMemory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoKit/Texts/VexoText.h"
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

// After a power cut a disk may have been written and its time not.
static QByteArray runOfTheHost() {
    QFile id(QStringLiteral("/proc/sys/kernel/random/boot_id"));
    return id.open(QFile::ReadOnly) ? id.readAll() : QByteArray();
}

// Its name says which disks it fits.
QString SavedMemory::aside() const {
    static const QByteArray thisProcess = QUuid::createUuid().toByteArray();
    QStringList disks{m_machine.diskImagePath()};
    for (const VMExtraDisk& disk : m_machine.extraDisks)
        if (!disk.readOnly) disks << m_machine.extraDiskPath(disk);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    hash.addData(runOfTheHost());
    for (const QString& disk : std::as_const(disks)) hash.addData(fingerprint(disk).toLatin1() + '\n');
    // Only whoever knows that the guest hasn't gone on can tell that nothing was written there.
    if (m_machine.writesToNetworkDisks()) hash.addData(thisProcess);
    return burnerSessionsFolder(m_machine) + QStringLiteral("/memory-") + QString::fromLatin1(hash.result().toHex());
}

void SavedMemory::mustNotExist() const {
    if (m_machine.hasHibernatedState())
        throw Platform::Error(vexoText("'{0}' has a saved memory, which needs its disks as they are. Resume it and "
                                       "shut it down, or discard that memory first.",
                                       "'{0}' makinesinin kayıtlı belleği disklerini olduğu gibi ister. Önce makineyi "
                                       "sürdürüp kapatın ya da o belleği silin.",
                                       {m_machine.name}));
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
