#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("this"), tr = QStringLiteral("bu");

void VMStudioViewModel::presentCreationWizard(const std::optional<VMTemplateItem>& item,
                                              const std::optional<QString>& isoPath) {
    creationTemplate = item;
    pendingISOPathForCreation = isoPath;
    isCreationSheetPresented = true;
}
QCoro::Task<> VMStudioViewModel::hibernateAllRunningMachines() { return m->notAvailableYetTask(en, tr); }
void VMStudioViewModel::sendSerialLine(const QUuid&, const QString&) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::sendSerialCtrlC(const QUuid&) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::clearSerialOutput(const QUuid&) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::growGuestRootPartition(const QUuid&, bool) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::trimGuestDiskNow(const QUuid&) { m->notAvailableYet(en, tr); }
QCoro::Task<bool> VMStudioViewModel::guardMutationAllowed(QUuid, MutationGuard) { co_return false; }
QCoro::Task<bool> VMStudioViewModel::confirmHostStorageBeforeBoot(QUuid) { co_return false; }
QCoro::Task<bool> VMStudioViewModel::authorizeLockedVMIfNeeded(QUuid, QString, QString) { co_return false; }
QCoro::Task<> VMStudioViewModel::toggleVMLock(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<std::optional<QString>> VMStudioViewModel::fitLiveDisplayToWindow(QUuid, QSizeF, double) {
    co_return std::nullopt;
}
QCoro::Task<> VMStudioViewModel::applyLiveDisplayResolution(QUuid, VMDisplayPreset) {
    return m->notAvailableYetTask(en, tr);
}
QCoro::Task<> VMStudioViewModel::applyLiveMemoryBalloon(QUuid, qint64) { return m->notAvailableYetTask(en, tr); }
void VMStudioViewModel::refreshHostCapabilities() {}
void VMStudioViewModel::refreshDiskAndHibernationCache() {}
void VMStudioViewModel::refreshCachedImages() {}
void VMStudioViewModel::publishTelemetry() {}
void VMStudioViewModel::handleURLCommand(const VMURLCommand&) { m->notAvailableYet(en, tr); }
void VMStudioViewModel::openFiles(const QStringList&) { m->notAvailableYet(en, tr); }
QCoro::Task<> VMStudioViewModel::shutdownAllForTermination(bool) { return m->notAvailableYetTask(en, tr); }
void VMStudioViewModel::cleanupBackgroundServicesBeforeExit() {}
