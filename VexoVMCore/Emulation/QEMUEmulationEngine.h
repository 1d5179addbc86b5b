#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Emulation/QEMUEngineError.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"

// Runs the x86-64 machines, a QEMU process each. Used on the main thread. A machine that doesn't run here is left alone
// by everything but start. The guests die with the application.
class QEMUEmulationEngine {
public:
    QEMUEmulationEngine();
    ~QEMUEmulationEngine();
    QEMUEmulationEngine(const QEMUEmulationEngine&) = delete;
    QEMUEmulationEngine& operator=(const QEMUEmulationEngine&) = delete;

    std::function<void(const QUuid& vmID, const VMRuntimeStatus& status)> onStatusChange;
    std::function<void(const QUuid& vmID, const QString& text)> onSerialOutput; // the whole console

    struct StartOptions {
        bool burner = false; // on a copy that is thrown away afterwards
        bool headless = false;
    };
    // Returns once the guest runs. Throws QEMUEngineError, or what kept its files from being opened or copied.
    QCoro::Task<> start(VMMachineSpec machine, StartOptions options);
    // Presses the power button, or pulls the plug. A start that is still under way is given up.
    void stop(const QUuid& vmID, bool force = false);
    QCoro::Task<> pause(QUuid vmID);
    QCoro::Task<> resume(QUuid vmID);
    // Presses every power button, and pulls the plugs of those that still run after the grace. Returns when none does.
    QCoro::Task<> stopAll(std::chrono::milliseconds grace = std::chrono::seconds(20));

    void sendSerialLine(const QUuid& vmID, const QString& line);
    void sendSerialCtrlC(const QUuid& vmID);
    void clearSerialOutput(const QUuid& vmID);

    // What this host has.
    static std::optional<QString> locateQEMUX86Binary();
    struct Firmware {
        QString codePath;
        std::optional<QString> varsTemplatePath; // what a machine's own variable store starts from
        bool operator==(const Firmware&) const = default;
    };
    static std::optional<Firmware> locateOVMFFirmware(const QString& root = {});
    // The sound system that answers; QEMU refuses to start with another. Asking it may take a moment.
    static QString soundDriver();

    // What a machine is to QEMU.
    struct CommandLineOptions {
        std::optional<QString> workspaceOverride; // in place of the machine's bundle
        bool headless = false;
        std::optional<QString> ovmfCodePath, ovmfVarsPath;
        std::optional<QString> qmpSocketPath;
        bool accelerated = false;
        QString soundDriver = QStringLiteral("none");
    };
    // Throws Platform::Files::Error when the record names a disk outside the machine's folder.
    static QStringList buildArguments(const VMMachineSpec& machine, const CommandLineOptions& options);
    // Inside QEMU's lists of options a comma is written twice.
    static QString escapeQEMUOptionValue(const QString& value);

private:
    struct Session;
    using SessionPointer = std::shared_ptr<Session>;
    static QCoro::Task<> launch(SessionPointer session, QString program, VMMachineSpec machine);
    static QCoro::Task<> release(SessionPointer session);
    static QCoro::Task<> powerDown(SessionPointer session);
    void report(const Session& session, VMRunState state, const QString& message);
    void setPaused(Session& session, bool paused);
    QCoro::Task<> watch(SessionPointer session);

    QHash<QUuid, SessionPointer> m_sessions;
    QHash<QUuid, std::stop_source> m_starting;
    Platform::Lifetime m_lifetime;
};
