#include "VexoVMCore/Disks/SavedMemory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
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
static QByteArray runOfTheHost() { return OwnFiles::contents(QStringLiteral("/proc/sys/kernel/random/boot_id")); }

// In the machine's own folder, where it needs no room: on a full drive a guest that goes on is what makes some.
static const QString asidePrefix = QStringLiteral("memory-");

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
    return m_machine.bundlePath + u'/' + asidePrefix + QString::fromLatin1(hash.result().toHex());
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
    Platform::Files::moveOver(m_machine.savedStatePath(), aside());
}

void SavedMemory::bringBack() const {
    const QString memory = aside();
    if (OwnFiles::exists(memory) && !m_machine.hasHibernatedState())
        Platform::Files::moveOver(memory, m_machine.savedStatePath());
}

QStringList SavedMemory::allAside() const {
    return QDir(m_machine.bundlePath).entryList({asidePrefix + u'*'}, QDir::Files);
}

bool SavedMemory::isAside() const { return !allAside().isEmpty(); }

void SavedMemory::remove() const {
    if (!isAside()) return;
    for (const QString& name : allAside()) QFile::remove(m_machine.bundlePath + u'/' + name);
    Platform::syncFolder(m_machine.bundlePath); // after a power cut it might be back, over disks whose times are not
}
