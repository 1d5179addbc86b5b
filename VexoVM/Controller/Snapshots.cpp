#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("snapshots"), tr = QStringLiteral("anlık görüntüler");

QCoro::Task<> VMStudioViewModel::createSnapshot(QUuid, QString, QString) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::captureLiveRAMAndDiskSnapshot(QUuid, QString) {
    return m->notAvailableYetTask(en, tr);
}
QCoro::Task<> VMStudioViewModel::restoreSnapshot(QUuid, QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::deleteSnapshot(QUuid, QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::discardHibernatedState(QUuid) { return m->notAvailableYetTask(en, tr); }
