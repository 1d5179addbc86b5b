#pragma once
#include "Platform/Foundation/Error.h"

// Why a machine can't be started or changed as it was asked.
class VZConfigError : public Platform::Error {
public:
    enum class Kind { diskMissing, kernelMissing, invalidConfiguration, macOSRequiresAppleSilicon };
    Kind kind;

    static VZConfigError diskMissing(const QString& path) {
        return {Kind::diskMissing, QStringLiteral("VM disk image does not exist at %1.").arg(path)};
    }
    static VZConfigError kernelMissing(const QString& path) {
        return {Kind::kernelMissing, QStringLiteral("Direct Linux kernel image not found at %1.").arg(path)};
    }
    static VZConfigError invalidConfiguration(const QString& message) {
        return {Kind::invalidConfiguration,
                QStringLiteral("Virtualization configuration validation failed: ") + message};
    }
    static VZConfigError macOSRequiresAppleSilicon() {
        return {Kind::macOSRequiresAppleSilicon,
                QStringLiteral("macOS virtual machines require an Apple Silicon Mac.")};
    }

private:
    VZConfigError(Kind kind, const QString& text) : Platform::Error(text), kind(kind) {}
};
