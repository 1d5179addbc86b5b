/*
 * Looks QEMU up at each start, before a session exists, so a missing program throws at once.
 */
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Emulation/QEMUSession.h"

VMEngine::Session QEMUEmulationEngine::makeSession(const VMMachineSpec& machine, StartOptions options) {
    const auto program = locateQEMUX86Binary();
    if (!program) throw QEMUEngineError::qemuNotInstalled(machine.architecture);
    return std::make_shared<QEMUSession>(machine, options, *program);
}
