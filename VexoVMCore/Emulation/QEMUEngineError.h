/*
 * Pairs a kind that code can compare with a text for people. The private constructor leaves the
 * named functions as the way to make one, so kind and wording stay matched.
 */
#pragma once
#include "Platform/Foundation/Error.h"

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
    static QEMUEngineError qemuNotInstalled() {
        return {Kind::qemuNotInstalled,
                QStringLiteral("qemu-system-x86_64 was not found. Install QEMU (`sudo apt install qemu-system-x86 "
                               "qemu-system-gui ovmf`) to run Intel x86_64 VMs.")};
    }
    /* The reason continues a sentence, so it has to begin with a verb: "need a BIOS" becomes
       "x86_64 VMs need a BIOS". */
    static QEMUEngineError unsupported(const QString& reason) {
        return {Kind::unsupported, QStringLiteral("x86_64 VMs ") + reason};
    }

private:
    QEMUEngineError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};
