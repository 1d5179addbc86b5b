#pragma once
#include "VexoVMCore/Runtime/QEMUEngineError.h"
#include "VexoVMCore/Runtime/VMEngine.h"

// The engine of the PCs with a legacy BIOS: a QEMU process each, with a window of its own. A start throws
// QEMUEngineError, or what kept the machine's files from being opened or copied.
class QEMUEmulationEngine final : public VMEngine {
public:
    explicit QEMUEmulationEngine(PortForwardProxyEngine& forwards) : VMEngine(forwards) {}

    VMAbilities abilities() const override { return {}; }

    // What this host has.
    static std::optional<QString> locateQEMUX86Binary();

    // What a machine is to QEMU.
    struct CommandLineOptions {
        std::optional<QString> workspaceOverride; // in place of the machine's bundle
        bool headless = false;
        std::optional<QString> qmpSocketPath;
        bool accelerated = false;
        QString windowsFeatures; // HostProcessor::windowsFeatures()
        QString soundDriver = QStringLiteral("none");
        QString sharedNetwork; // the user network's options
    };
    static constexpr auto networkName = "vexonet0";
    // Throws when the record names a disk outside the machine's folder.
    static QStringList buildArguments(const VMMachineSpec& machine, const CommandLineOptions& options);
    // Inside QEMU's lists of options a comma is written twice.
    static QString escapeQEMUOptionValue(const QString& value);

private:
    Session makeSession(const VMMachineSpec& machine, StartOptions options) override;
};
