#pragma once
#include "VexoVMCore/Disks/SparseFile.h"
#include <QTemporaryDir>

struct VMMachineSpec;

// A machine bundle in the making. It lies hidden in the storage folder until it is whole, and vanishes if that fails.
class NewBundle {
public:
    explicit NewBundle(const QString& storageRoot); // a root that can't be made gives way to the usual one
    QString path(const QString& name) const { return m_folder.filePath(name); }

    // The files of a bundle that any machine made from it needs as well.
    void addHardwareAndExtraDisks(const VMMachineSpec& source);
    FileCopies copies;

    // Gives the folder its name and returns its path. It counts as unrecorded until somebody says otherwise.
    QString commit(const QString& machineName, const QUuid& id);

    // A record for a machine made from another: an identity of its own, and nothing that belongs to the other's past
    // or that the user must choose for each machine.
    static VMMachineSpec recordFrom(const VMMachineSpec& source);

private:
    QString m_storageRoot;
    QTemporaryDir m_folder;
};
