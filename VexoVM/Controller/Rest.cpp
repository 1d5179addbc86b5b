/*
 * Hibernates the running machines one after another, opens the creation sheet and hands serial
 * input to runtimeController. The machines' IDs are gathered before the first wait, because
 * hibernating changes which machines are active, and the lifetime token is checked after each one.
 * The sheet's template and ISO path are set before the flag that presents it, so whoever reacts to
 * the flag finds them in place.
 */
#include "VexoVM/Controller/Studio.h"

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

void VMStudioViewModel::presentCreationWizard(const std::optional<VMTemplateItem>& item,
                                              const std::optional<QString>& isoPath) {
    creationTemplate = item;
    pendingISOPathForCreation = isoPath;
    isCreationSheetPresented = true;
}

void VMStudioViewModel::sendSerialLine(const QUuid& id, const QString& line) {
    runtimeController.sendSerialLine(id, line);
}
void VMStudioViewModel::sendSerialCtrlC(const QUuid& id) { runtimeController.sendSerialCtrlC(id); }
void VMStudioViewModel::clearSerialOutput(const QUuid& id) { runtimeController.clearSerialOutput(id); }

QCoro::Task<> VMStudioViewModel::openLocalGatewayOrGuide(QUuid id, std::optional<quint16> guestPort) {
    return m->notAvailableYetTask("the local web gateway", "yerel web ağ geçidi");
}
