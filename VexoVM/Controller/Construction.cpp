#include "VexoVM/Controller/Studio.h"

VMStudioViewModel::VMStudioViewModel(VMStore& store, Platform::Desktop& desktop)
    : desktop(desktop)
    , store(store)
    , logger(VexoAppLogger::shared(QStringLiteral("VexoVM")))
    , m(std::make_unique<Private>(*this)) {
    auto state = store.load();
    if (!state.machines.isEmpty()) selectedMachineID = state.machines.first().id;
    machines = std::move(state.machines);
    stacks = std::move(state.stacks);
    settings = std::move(state.settings);
}

VMStudioViewModel::~VMStudioViewModel() = default;

void VMStudioViewModel::Private::notAvailableYet(const QString& en, const QString& tr) {
    studio.errorBanner = vexoText("Not available yet: " + en, "Henüz kullanılamıyor: " + tr);
}

QCoro::Task<> VMStudioViewModel::Private::notAvailableYetTask(QString en, QString tr) {
    notAvailableYet(en, tr);
    co_return;
}
