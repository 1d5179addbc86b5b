#include "VexoVM/Controller/Studio.h"

void VMStudioViewModel::updateMachine(const QUuid& id, const std::function<void(VMMachineSpec&)>& change) {
    auto changed = machine(id);
    if (!changed) return;
    change(*changed);
    machines.change([&](auto& list) {
        for (auto& machine : list)
            if (machine.id == id) machine = *changed;
    });
    persist();
}

void VMStudioViewModel::updateSettings(const std::function<void(VexoVMSettings&)>& change) {
    VexoVMSettings changed = *settings;
    change(changed);
    settings = std::move(changed);
    persist();
}

void VMStudioViewModel::persist() { store.persist({*machines, *stacks, *settings}); }

bool VMStudioViewModel::renameMachine(const QUuid& id, const QString& name) {
    m->notAvailableYet("Renaming", "Yeniden adlandırma");
    return true;
}
QCoro::Task<> VMStudioViewModel::promptRenameMachine(QUuid id) {
    m->notAvailableYet("Renaming", "Yeniden adlandırma");
    co_return;
}
void VMStudioViewModel::updateMachineTagsAndNotes(const QUuid&, const QString&, const QString&) {
    m->notAvailableYet("Editing notes", "Notları düzenleme");
}
