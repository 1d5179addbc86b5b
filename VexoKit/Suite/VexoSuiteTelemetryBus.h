#pragma once
#include "Platform/Foundation/Notifications.h"
#include "VexoKit/Suite/VexoLiveActivityTile.h"
#include <QRectF>

struct VexoSuiteAudioMixerLiveStatus;
struct VexoSuiteFocusSessionLiveStatus;
struct VexoSuiteMemoryLiveStatus;
struct VexoSuiteMusicPlayerLiveStatus;
struct VexoSuiteProcessLiveStatus;
struct VexoSuiteSystemMonitorLiveStatus;
struct VexoSuiteTaskPlannerLiveStatus;
struct VexoVirtualMemorySummary;

// The state of the suite's applications, for one another: each writes its own small files, and everybody reads those
// that are recent and whose writer still lives. Writing happens in the background, in order; what fails leaves the old
// file. Reading waits for the disk.
class VexoSuiteTelemetryBus {
public:
    explicit VexoSuiteTelemetryBus(const QString& baseDirectory = {}); // by default the suite's own; creates nothing
    static VexoSuiteTelemetryBus& shared();

    void publishLiveTile(VexoLiveActivityTile tile, bool notifyPeers);
    void clearLiveTile(VexoSuiteApp app);
    QList<VexoLiveActivityTile> readLiveTiles(const QDateTime& now, double maxAgeSeconds); // by priority, then newest

    // Of those that publish more than a tile. A record with a figure that isn't finite is not written.
    void publishMemoryStatus(const VexoSuiteMemoryLiveStatus& status, bool notifyPeers);
    std::optional<VexoSuiteMemoryLiveStatus> readMemoryStatus(const QDateTime& now, double maxAgeSeconds);
    void publishSystemMonitorStatus(const VexoSuiteSystemMonitorLiveStatus& status);
    std::optional<VexoSuiteSystemMonitorLiveStatus> readSystemMonitorStatus(const QDateTime& now, double maxAgeSeconds);
    void publishProcessStatus(const VexoSuiteProcessLiveStatus& status);
    std::optional<VexoSuiteProcessLiveStatus> readProcessStatus(const QDateTime& now, double maxAgeSeconds);
    void publishAudioMixerStatus(const VexoSuiteAudioMixerLiveStatus& status, bool notifyPeers);
    std::optional<VexoSuiteAudioMixerLiveStatus> readAudioMixerStatus(const QDateTime& now, double maxAgeSeconds);
    void publishMusicPlayerStatus(const VexoSuiteMusicPlayerLiveStatus& status, bool notifyPeers);
    std::optional<VexoSuiteMusicPlayerLiveStatus> readMusicPlayerStatus(const QDateTime& now, double maxAgeSeconds);
    void publishFocusSessionStatus(const VexoSuiteFocusSessionLiveStatus& status, bool notifyPeers);
    std::optional<VexoSuiteFocusSessionLiveStatus> readFocusSessionStatus(const QDateTime& now, double maxAgeSeconds);
    void publishTaskPlannerStatus(const VexoSuiteTaskPlannerLiveStatus& status, bool notifyPeers);
    std::optional<VexoSuiteTaskPlannerLiveStatus> readTaskPlannerStatus(const QDateTime& now, double maxAgeSeconds);
    void clearStatus(VexoSuiteApp app);

    // `root` stands in front of the paths of the kernel's figures and of mounted volumes.
    VexoVirtualMemorySummary readVirtualMemorySummary(const QDateTime& now, const QString& root = {});

    // Handlers run on the main thread.
    static Platform::Subscription observeTelemetryUpdates(std::function<void()> handler);
    // While the focus timer is dragged over a surface of the task planner: "mini" or "studio".
    static void postFocusDockHoverTarget(const std::optional<QString>& target);
    static Platform::Subscription observeFocusDockHover(std::function<void(std::optional<QString>)> handler);
    static std::optional<QString> detectDockDropTarget(const QRectF& draggedFrame, std::optional<QRectF> miniFrame,
                                                       std::optional<QRectF> studioFrame);

    static bool isPIDAlive(qint32 pid);
    // Recent, and from a process that lives. The distance counts in both directions: clocks may differ.
    static bool isFresh(const auto& record, const QDateTime& now, double maxAgeSeconds) {
        const double age = std::abs(double(record.timestamp.msecsTo(now))) / 1000;
        return age <= maxAgeSeconds && isPIDAlive(record.senderPID);
    }

    const QString baseDirectory;

private:
    QString tileFile(VexoSuiteApp app) const;
    QString statusFile(VexoSuiteApp app) const; // empty where it has none
    void publish(const QString& file, const QJsonValue& record, bool notifyPeers);
    template<class Status>
    std::optional<Status> readStatus(VexoSuiteApp app, const QDateTime& now, double maxAgeSeconds);
    Platform::SerialQueue m_files{QStringLiteral("telemetry")};
};
