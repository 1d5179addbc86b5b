#include "VexoVMCore/Machines/VMSharedFolder.h"
#include <QDir>

QString VMSharedFolder::folderName() const { return QDir(hostPath).dirName(); }

QStringList namesInGuest(const QList<VMSharedFolder>& folders) {
    QStringList names;
    for (const VMSharedFolder& folder : folders) {
        const QString own = folder.folderName(), usual = own.isEmpty() ? QStringLiteral("Share") : own;
        QString free = usual;
        for (int number = 2; names.contains(free); ++number) free = usual + u'_' + QString::number(number);
        names << free;
    }
    return names;
}
