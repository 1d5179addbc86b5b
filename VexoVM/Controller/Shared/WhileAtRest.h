#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// For a question whose answer changes a machine's disks or memory: a run that began meanwhile isn't what it was about.
inline std::function<bool()> whileAtRest(const VMStudioViewModel& studio, const QUuid& id) {
    return [&studio, id] { return !facts(studio.status(id).state).isActive; };
}
