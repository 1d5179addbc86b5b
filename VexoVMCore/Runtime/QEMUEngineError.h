/*
 * Makes the errors of the QEMU engine, each with a kind for code to tell apart and a text in the
 * user's language. The constructor is private, so a new error comes from one of the static
 * functions, which pair the kind with its text.
 */
#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMArchitecture.h"

class QEMUEngineError : public Platform::Error {
public:
    enum class Kind { launchFailed, qmpCommandFailed, qemuNotInstalled, unsupported };
    /* Being const, it rules out assignment, but an error can still be copied, as throwing and
       catching may need. */
    const Kind kind;

    static QEMUEngineError launchFailed(const QString& message) {
        return {Kind::launchFailed, vexoText("Failed to launch QEMU x86_64 process: {0}",
                                             "QEMU x86_64 süreci başlatılamadı: {0}", {message})};
    }
    static QEMUEngineError qmpCommandFailed(const QString& message) {
        return {Kind::qmpCommandFailed, vexoText("QEMU QMP control command failed: {0}",
                                                 "QEMU QMP denetim komutu başarısız oldu: {0}", {message})};
    }
    static QEMUEngineError qemuNotInstalled(VMArchitecture architecture) {
        /* Chooses the text and the packages named in it together. Every architecture other than
           x86_64QEMU gets the ARM64 text. */
        const bool isPC = architecture == VMArchitecture::x86_64QEMU;
        return {
            Kind::qemuNotInstalled,
            isPC
                ? vexoText(
                      "qemu-system-x86_64 or its firmware was not found. Install QEMU (`{0}`) to run Intel x86_64 VMs.",
                      "qemu-system-x86_64 ya da bellenimi bulunamadı. Intel x86_64 VM'leri çalıştırmak için QEMU kurun "
                      "(`{0}`).",
                      {Platform::QEMUPackages::install(isPC)})
                : vexoText("qemu-system-aarch64 or its firmware was not found. Install QEMU (`{0}`) to run ARM64 VMs.",
                           "qemu-system-aarch64 ya da bellenimi bulunamadı. ARM64 VM'leri çalıştırmak için QEMU kurun "
                           "(`{0}`).",
                           {Platform::QEMUPackages::install(isPC)})};
    }
    /* What VMEngine's own versions of the live operations throw, for an engine that doesn't
       override them. */
    static QEMUEngineError unsupported() {
        return {Kind::unsupported, vexoText("VMs with a legacy BIOS can't do this while they run.",
                                            "Eski BIOS'lu VM'ler bunu çalışırken yapamaz.")};
    }

private:
    /* Not explicit, so that the functions above can return a plain braced list. */
    QEMUEngineError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};
