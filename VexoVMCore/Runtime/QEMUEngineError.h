#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoVMCore/Machines/VMArchitecture.h"

class QEMUEngineError : public Platform::Error {
public:
    enum class Kind { launchFailed, qmpCommandFailed, qemuNotInstalled, unsupported };
    const Kind kind;

    static QEMUEngineError launchFailed(const QString& message) {
        return {Kind::launchFailed, QStringLiteral("Failed to launch QEMU x86_64 process: ") + message};
    }
    static QEMUEngineError qmpCommandFailed(const QString& message) {
        return {Kind::qmpCommandFailed, QStringLiteral("QEMU QMP control command failed: ") + message};
    }
    static QEMUEngineError qemuNotInstalled(VMArchitecture architecture) {
        const bool isPC = architecture == VMArchitecture::x86_64QEMU;
        return {Kind::qemuNotInstalled,
                (isPC ? QStringLiteral("qemu-system-x86_64 or its firmware was not found. Install QEMU (`%1`) to run "
                                       "Intel x86_64 VMs.")
                      : QStringLiteral("qemu-system-aarch64 or its firmware was not found. Install QEMU (`%1`) to run "
                                       "ARM64 VMs."))
                    .arg(Platform::QEMUPackages::install(isPC))};
    }
    static QEMUEngineError unsupported(const QString& reason) { return {Kind::unsupported, reason}; }

private:
    QEMUEngineError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};
