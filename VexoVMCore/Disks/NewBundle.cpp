#include "VexoVMCore/Disks/NewBundle.h"
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include <QDir>
#include <unistd.h>

using Platform::Files::Error;

static QString hiddenName(const QString& storageRoot) {
    Platform::Files::makeFolder(storageRoot);
    return storageRoot + QStringLiteral("/.unfinished-%1-XXXXXX").arg(::getpid());
}

NewBundle::NewBundle(const QString& storageRoot)
    : m_storageRoot(QDir::cleanPath(QDir(storageRoot).absolutePath()))
    , m_folder(hiddenName(m_storageRoot)) {
    if (!m_folder.isValid()) throw Error(m_storageRoot, m_folder.errorString());
}

void NewBundle::addHardwareAndExtraDisks(const VMMachineSpec& source) {
    for (const char* name : {"macos-hardware-model.bin", "qemu-edk2-vars.fd"})
        copies.addIfPresent(source.bundlePath + u'/' + QLatin1StringView(name), path(QLatin1StringView(name)));
    for (const VMExtraDisk& disk : source.extraDisks)
        copies.addIfPresent(source.extraDiskPath(disk), path(QStringLiteral("Disks/") + disk.filename));
}

QString NewBundle::commit(const QString& machineName, const QUuid& id) {
    copies.sync();
    copies.commit();
    markUnrecorded(m_folder.path());
    const QString final = m_storageRoot + u'/' + VMManagerService::bundleFolderName(machineName, id);
    if (::rename(QFile::encodeName(m_folder.path()).constData(), QFile::encodeName(final).constData()) != 0)
        throw Error(final, qt_error_string());
    m_folder.setAutoRemove(false);
    syncFolder(m_storageRoot);
    return final;
}

VMMachineSpec NewBundle::recordFrom(const VMMachineSpec& source) {
    const VMMachineSpec fresh = VMMachineSpec::forGuest(source.guestOS);
    VMMachineSpec spec = source;
    spec.id = fresh.id;
    spec.macAddress = fresh.macAddress;
    spec.createdAt = fresh.createdAt;
    spec.lastBootedAt.reset();
    spec.cloudInit.reset();
    spec.cloudInitSeedISOPath.reset();
    spec.snapshots.clear();
    spec.activeSnapshotID.reset();
    spec.smartGuardIntervalMinutes = fresh.smartGuardIntervalMinutes;
    spec.smartGuardMaxSnapshots = fresh.smartGuardMaxSnapshots;
    spec.isLocked = false;
    spec.excludeFromTimeMachine = false;
    spec.autoStartOnAppLaunch = false;
    spec.networkConditionProfile = VMNetworkConditionProfile::unlimited;
    return spec;
}

static QString mark(const QString& bundlePath) { return bundlePath + QStringLiteral("/.unrecorded"); }

void NewBundle::markUnrecorded(const QString& bundlePath) {
    if (!QFileInfo::exists(bundlePath)) return;
    Platform::Files::replace(mark(bundlePath), QByteArray::number(::getpid()));
}

void NewBundle::markRecorded(const QString& bundlePath) { QFile::remove(mark(bundlePath)); }

void NewBundle::sweep(const QString& storageRoot, const QStringList& recorded) {
    const QString own = QString::number(::getpid()); // what this process makes meanwhile is its own affair
    const QDir root(storageRoot);
    for (const QString& name : root.entryList({QStringLiteral(".unfinished-*")}, QDir::Dirs | QDir::Hidden))
        if (name.section(u'-', 1, 1) != own) QDir(root.filePath(name)).removeRecursively();
    for (const QFileInfo& bundle : root.entryInfoList({QStringLiteral("*.vexovm")}, QDir::Dirs)) {
        QFile file(mark(bundle.filePath()));
        if (bundle.isSymLink() || !file.open(QFile::ReadOnly) || file.readAll() == own.toLatin1()) continue;
        if (recorded.contains(bundle.absoluteFilePath()))
            file.remove();
        else
            QDir(bundle.filePath()).removeRecursively();
    }
}
