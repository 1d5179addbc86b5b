#pragma once
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// What the controller's groups of operations share beside its published state. Each group is a file of this folder.
struct VMStudioViewModel::Private {
    explicit Private(VMStudioViewModel& studio) : studio(studio) {}

    VMStudioViewModel& studio;
    Platform::Lifetime lifetime;

    // The answer of what waits for something that isn't built yet.
    void notAvailableYet(const QString& en, const QString& tr);
    QCoro::Task<> notAvailableYetTask(QString en, QString tr);
};
