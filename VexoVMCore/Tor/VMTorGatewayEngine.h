#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Tor/TorConfiguration.h"
#include "VexoVMCore/Tor/TorExitCheck.h"

// Owns the one Tor process through which guests leave. It ends with the engine, and with the application even when that
// is killed. Used on the main thread.
class VMTorGatewayEngine : public Platform::TaskOwner {
public:
    explicit VMTorGatewayEngine(QString root) : m_root(std::move(root)) {}
    ~VMTorGatewayEngine();
    static QString defaultStorageRootURL();

    const VMTorGatewayStatus& status() const { return m_status; }
    std::function<void(const VMTorGatewayStatus&)> onStatusChange;
    std::function<void(const QString& why)> onUnexpectedEnd; // of one that had started

    // In place of one that runs, unless something is missing for it. Returns once Tor listens, or was stopped or
    // replaced meanwhile; the bootstrap follows in the status.
    QCoro::Task<> start(TorConfiguration configuration);
    void stop();

    QCoro::Task<> requestNewIdentity();
    QCoro::Task<TorExitCheck> probeExitIP(); // a confirmed address goes to the status too

private:
    struct Run;
    using RunPtr = std::shared_ptr<Run>;

    QCoro::Task<> follow(RunPtr run, QFuture<void> earlierRun, QString program, TorConfiguration configuration,
                         std::optional<QString> transport);
    QCoro::Task<QString> runToItsEnd(RunPtr run, QString program, TorConfiguration configuration,
                                     std::optional<QString> transport);
    void consumeTorLogChunk(const RunPtr& run, const QByteArray& chunk);
    QCoro::Task<> warnIfCountriesAreUnknown(RunPtr run);
    QCoro::Task<QString> askControlPort(QByteArray command);
    void publish();
    QString dataFolder() const { return m_root + QStringLiteral("/data"); }
    QString cookieFile() const { return m_root + QStringLiteral("/control_auth_cookie"); }

    const QString m_root;
    VMTorGatewayStatus m_status;
    RunPtr m_run;            // what any other reports late counts for nothing
    QFuture<void> m_lastRun; // finished once its process is gone
};
