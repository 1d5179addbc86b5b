/*
 * Works out the names of shared folders in the guest and freezes them when one is removed.
 */
#include "VexoVMCore/Machines/VMSharedFolder.h"
#include <QDir>

QString VMSharedFolder::folderName() const { return QDir(hostPath).dirName(); }

QStringList namesInGuest(const QList<VMSharedFolder>& folders) {
    QStringList names, taken;
    // Kept names are reserved first, or an earlier folder could take a later one's.
    for (const VMSharedFolder& folder : folders) taken << folder.keptName;
    for (const VMSharedFolder& folder : folders) {
        const QString own = folder.folderName(), usual = own.isEmpty() ? QStringLiteral("Share") : own;
        QString free = usual;
        // A second "Docs" becomes "Docs_2".
        for (int number = 2; taken.contains(free); ++number) free = usual + u'_' + QString::number(number);
        names << (folder.keptName.isEmpty() ? free : folder.keptName);
        taken << names.last();
    }
    return names;
}

void stopSharing(QList<VMSharedFolder>& folders, const QUuid& id) {
    // Before the removal: else "Docs_2" would turn into "Docs".
    const QStringList names = namesInGuest(folders);
    for (qsizetype i = 0; i < folders.size(); ++i) folders[i].keptName = names[i];
    folders.removeIf([&](const VMSharedFolder& folder) { return folder.id == id; });
}
