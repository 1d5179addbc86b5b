#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"
#include <QCoroTask>

namespace VMGuestSSHExecEngine {

// Runs a command in a guest, with the keys that its user has set up there. It isn't built yet.
inline QCoro::Task<VMGuestExecResult> runCommand(QString /*host*/, QString /*username*/, quint16 /*port*/,
                                                 QString /*command*/) {
    throw Platform::Error(QStringLiteral("Running commands in guests isn't available yet."));
    co_return VMGuestExecResult();
}

} // namespace VMGuestSSHExecEngine
