#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Disks/Compaction.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"

// The disks of machines at rest, and whole machines in files.
class VMStudioDisks : public VMStudioCapability {
public:
    explicit VMStudioDisks(VMStudioViewModel& studio);

    Operation expandPrimaryDisk(QUuid id, qint64 addGB);
    Operation addSecondaryDisk(QUuid id, QString name, qint64 sizeGB);
    Operation removeSecondaryDisk(QUuid diskID, QUuid id);
    Operation promptRemoveSecondaryDisk(QUuid diskID, QUuid id);

    // ForeignDisks.cpp
    Operation importAndConvertExternalDisk(QUuid id);
    Operation importDisk(QUuid id, QString source, Asker by = Asker::person); // the one that a new machine lacks
    QCoro::Task<> confirmReplacingDisk(QUuid id, QString file,
                                       Asker by = Asker::person); // unless nothing was ever written to it
    // Before a start. A machine from elsewhere may have firmware settings that none of this computer's firmware reads.
    QCoro::Task<> renewForeignFirmware(QUuid id, bool givesUpMemory);
    Operation addNBDDisk(QUuid id, QString name, QString urlString, bool readOnly);
    Operation removeNBDDisk(QUuid diskID, QUuid id);

    // Compaction.cpp: the host gets back what they no longer use.
    Operation compactPrimaryDisk(QUuid id, Asker by = Asker::person);
    Operation compactAllStoppedMachines();

    // Archives.cpp, Vault.cpp. A vault asks for its password. What came by a link asks again at its first start.
    Operation exportPortableArchive(QUuid id);
    Operation pickAndImportPortableArchive();
    Operation importPortableArchive(QString path, bool byLink = false);
    Operation exportEncryptedVaultArchive(QUuid id);
    Operation pickAndImportEncryptedVaultArchive();
    Operation importEncryptedVaultArchive(QString path, bool byLink = false, Asker by = Asker::person);

private:
    QCoro::Task<DiskAndAPFSSnapshotEngine::DiskCompactionResult> compact(VMMachineSpec machine);
    void machineCameToRest(const QUuid& id, const VMRuntimeStatus& before);
    QCoro::Task<> compactAfterShutdown(QUuid id);
    void disksChanged();
    using Unpacking = std::function<VMBundleArchive::Imported(const QString& root, const VMDiskWork& work)>;
    QCoro::Task<VMBundleArchive::Imported> takeIn(Unpacking unpack, bool byLink, QString progressText);
    QCoro::Task<> confirmArchiveFits(QUuid id, QString target); // on a drive that takes no large files
};
