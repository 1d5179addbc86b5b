#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("starting and stopping machines"),
                     tr = QStringLiteral("makineleri başlatma ve durdurma");

QCoro::Task<> VMStudioViewModel::startMachine(QUuid, StartOptions) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::hibernateMachine(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::togglePause(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::forceStop(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::gracefulShutdown(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::requestInteractiveClose(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::hotPlugISOPanel(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::detachHotPlugISO(QUuid) { return m->notAvailableYetTask(en, tr); }
