/*
 * Calls Platform::spawn() here, so that Action.h needn't include Tasks.h.
 */
#include "Platform/UI/Action.h"
#include "Platform/Foundation/Tasks.h"

void UI::runAlone(QCoro::Task<> task) { Platform::spawn(std::move(task)); }
