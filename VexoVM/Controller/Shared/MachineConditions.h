#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// What questions and news about a machine hold for: they go when it is no longer so.

// For a question whose answer changes its disks or memory: a run that began meanwhile isn't what it was about.
inline std::function<bool()> whileAtRest(const VMStudioViewModel& studio, const QUuid& id) {
    return [&studio, id] { return !facts(studio.status(id).state).isActive; };
}
inline std::function<bool()> whileUp(const VMStudioViewModel& studio, const QUuid& id) { // or on its way
    return [&studio, id] { return facts(studio.status(id).state).isActive; };
}
inline std::function<bool()> whileItsStateLasts(const VMStudioViewModel& studio, const QUuid& id) {
    return [&studio, id, state = studio.status(id).state] { return studio.status(id).state == state; };
}
// For a refusal: what can't be done to a running machine can't be done to a paused one either.
inline std::function<bool()> whileInTheWay(const VMStudioViewModel& studio, const QUuid& id) {
    return facts(studio.status(id).state).isActive ? whileUp(studio, id) : whileItsStateLasts(studio, id);
}
