#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("changing disks, images and port forwards"),
                     tr = QStringLiteral("disk, imaj ve port yönlendirme değişiklikleri");

QCoro::Task<> VMStudioViewModel::expandPrimaryDisk(QUuid, qint64) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::addSecondaryDisk(QUuid, QString, qint64) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::removeSecondaryDisk(QUuid, QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::exportPortableArchive(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::buildAndAttachCloudInitISO(QUuid, VMCloudInitConfig) {
    return m->notAvailableYetTask(en, tr);
}
QCoro::Task<> VMStudioViewModel::detachCloudInitISO(QUuid) { return m->notAvailableYetTask(en, tr); }
void VMStudioViewModel::togglePortForward(const QUuid&, const QUuid&) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::removePortForward(const QUuid&, const QUuid&) { m->notAvailableYet(en, tr); }
