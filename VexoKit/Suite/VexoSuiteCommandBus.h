#pragma once
#include "Platform/Foundation/Notifications.h"
#include "VexoKit/Suite/VexoSuiteCLIBridge.h"

struct VexoSuiteCommandOptions {
    std::optional<qint32> targetPID = {};
    std::optional<QString> targetName = {};
    std::optional<QString> payload = {};
    bool launchIfNeeded = false; // for a command that shows something
    bool bringToFront = false;
    QStringList extraCLISearchDirectories = {};
    double timeoutSeconds = 45; // for the command-line tool
};

// Carries commands between the suite's applications: one waiting command for each application, in a file, and a
// notification that says so.
class VexoSuiteCommandBus {
public:
    explicit VexoSuiteCommandBus(const QString& baseDirectory = {}); // by default the suite's own; creates nothing
    static const VexoSuiteCommandBus& shared();
    static QString notificationName(VexoSuiteApp app);

    // Replaces a command that still waits for the same application; false when it can't be written.
    bool enqueue(const VexoSuiteCommandEnvelope& envelope) const;
    // What waits for the application, unless it is too old. Consuming takes it away in any case.
    std::optional<VexoSuiteCommandEnvelope> peekPendingCommand(VexoSuiteApp app, const QDateTime& now,
                                                               double maxAgeSeconds) const;
    std::optional<VexoSuiteCommandEnvelope> consumePendingCommand(VexoSuiteApp app, const QDateTime& now,
                                                                  double maxAgeSeconds) const;

    // Sends and forgets; false when the command can't reach the application. On the main thread.
    bool send(VexoSuiteCommandKind kind, VexoSuiteApp from, VexoSuiteApp to,
              const VexoSuiteCommandOptions& options = {}) const;
    // Sends and tells what came of it.
    QCoro::Task<VexoSuiteCommandResult> execute(VexoSuiteCommandKind kind, VexoSuiteApp from, VexoSuiteApp to,
                                                VexoSuiteCommandOptions options = {}) const;

    // The handler gets every command for the application, one that waits already included. On the main thread.
    Platform::Subscription startListening(VexoSuiteApp app,
                                          std::function<void(const VexoSuiteCommandEnvelope&)> handler) const;
    Platform::Subscription observeDataChanged(VexoSuiteApp app, std::function<void()> handler) const;

    const QString commandsDirectory;

private:
    QString pendingFile(VexoSuiteApp app) const;
    std::optional<VexoSuiteCommandTransport> show(const VexoSuiteCommandEnvelope& envelope,
                                                  const VexoSuiteCommandOptions& options) const;
    bool hand(const VexoSuiteCommandEnvelope& envelope) const;
};
