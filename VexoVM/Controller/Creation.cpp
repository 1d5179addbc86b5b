#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("creating and removing machines"),
                     tr = QStringLiteral("makine oluşturma ve silme");

QCoro::Task<std::optional<QUuid>> VMStudioViewModel::createMachine(VMManagerService::CreationRequest, CreationOptions) {
    m->notAvailableYet(en, tr);
    co_return std::nullopt;
}
QCoro::Task<> VMStudioViewModel::cloneMachine(QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::deleteMachine(QUuid) { return m->notAvailableYetTask(en, tr); }

void VMStudioViewModel::presentCreationWizard(const std::optional<VMTemplateItem>& item,
                                              const std::optional<QString>& isoPath) {
    creationTemplate = item;
    pendingISOPathForCreation = isoPath;
    isCreationSheetPresented = true;
}
