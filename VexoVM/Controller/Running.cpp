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

QCoro::Task<> VMStudioViewModel::hibernateAllRunningMachines() {
    const auto alive = m->lifetime.token();
    QList<QUuid> ids;
    for (const auto& machine : activeRunningMachines())
        if (machine.architecture != VMArchitecture::x86_64QEMU && !status(machine.id).isBurnerSession)
            ids.append(machine.id);
    for (const QUuid& id : ids) {
        co_await hibernateMachine(id);
        if (!alive) co_return;
    }
}

void VMStudioViewModel::sendSerialLine(const QUuid& id, const QString& line) {
    runtimeController.sendSerialLine(id, line);
}
void VMStudioViewModel::sendSerialCtrlC(const QUuid& id) { runtimeController.sendSerialCtrlC(id); }
void VMStudioViewModel::clearSerialOutput(const QUuid& id) { runtimeController.clearSerialOutput(id); }
