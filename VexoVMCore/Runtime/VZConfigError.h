#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"

// Why a machine can't be started or changed as it was asked.
class VZConfigError : public Platform::Error {
public:
    enum class Kind { diskMissing, kernelMissing, invalidConfiguration, macOSRequiresAppleSilicon };
    Kind kind;

    static VZConfigError diskMissing(const QString& path) {
        return {Kind::diskMissing,
                vexoText("VM disk image does not exist at {0}.", "VM disk imajı şurada yok: {0}", {path})};
    }
    static VZConfigError kernelMissing(const QString& path) {
        return {Kind::kernelMissing, vexoText("Direct Linux kernel image not found at {0}.",
                                              "Doğrudan Linux çekirdeği şurada bulunamadı: {0}", {path})};
    }
    static VZConfigError invalidConfiguration(const QString& message) {
        return {Kind::invalidConfiguration, vexoText("Virtualization configuration validation failed: {0}",
                                                     "Sanallaştırma yapılandırması doğrulanamadı: {0}", {message})};
    }
    static VZConfigError macOSRequiresAppleSilicon() {
        return {Kind::macOSRequiresAppleSilicon, vexoText("macOS virtual machines require an Apple Silicon Mac with macOS.",
                                                          "macOS sanal makineleri macOS çalıştıran Apple Silicon bir Mac gerektirir.")};
    }

private:
    VZConfigError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
};
