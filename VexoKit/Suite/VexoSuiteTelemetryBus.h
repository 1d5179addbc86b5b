#pragma once
#include "Platform/Foundation/Notifications.h"
#include "VexoKit/Suite/VexoLiveActivityTile.h"
#include <QRectF>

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
    void clearStatus(VexoSuiteApp app); // of those that publish more than a tile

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
    Platform::SerialQueue m_files{QStringLiteral("telemetry")};
};
