/*
 * Shares live state between the suite's applications through small JSON files, and tells of
 * changes by notifications without content, so that observers read the files again. Writing,
 * removing and reading tiles all go through one serial queue, which keeps them in the order of the
 * calls. The dock hover messages use no file: the target travels in the notification itself.
 * Working out that target is plain geometry without state.
 */
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include <QDir>
#include <cerrno>
#include <csignal>

using namespace Platform;

static QString updatedNotification() { return vexoIdentifier(QStringLiteral("suite.telemetryUpdated")); }
static QString hoverNotification() { return vexoIdentifier(QStringLiteral("suite.focusDockHover")); }

VexoSuiteTelemetryBus::VexoSuiteTelemetryBus(const QString& baseDirectory)
    : baseDirectory(baseDirectory.isEmpty() ? Files::applicationSupport() + QStringLiteral("/PellandOn/SuiteTelemetry")
                                            : baseDirectory) {}

VexoSuiteTelemetryBus& VexoSuiteTelemetryBus::shared() {
    static VexoSuiteTelemetryBus bus;
    return bus;
}

QString VexoSuiteTelemetryBus::tileFile(VexoSuiteApp app) const {
    return baseDirectory + QStringLiteral("/LiveTiles/") + app.slug() + QStringLiteral(".json");
}

// JSON would hold null in place of such a figure, and no reader would take the file.
static bool isAllFinite(const QJsonValue& value) {
    if (value.isObject()) {
        for (const QJsonObject object = value.toObject(); const QJsonValue member : object)
            if (!isAllFinite(member)) return false;
    } else if (value.isArray()) {
        for (const QJsonArray array = value.toArray(); const QJsonValue item : array)
            if (!isAllFinite(item)) return false;
    }
    // Text, booleans and null pass, and so do objects and arrays whose members have all passed
    // above.
    return !value.isDouble() || std::isfinite(value.toDouble());
}

void VexoSuiteTelemetryBus::publish(const QString& file, const QJsonValue& record, bool notifyPeers) {
    // Captures copies, because the work runs after the caller has gone on.
    m_files.async([file, record, notifyPeers] {
        try {
            Files::makePrivateFolder(QFileInfo(file).path());
            if (isAllFinite(record)) Files::replace(file, Json::document(record, false), Files::privateFile);
        } catch (const Files::Error&) {
        }
        // Posted after the write and from the same queue, so that a peer woken by it finds the new
        // file.
        if (notifyPeers) DistributedNotifications::post(updatedNotification());
    });
}

void VexoSuiteTelemetryBus::publishLiveTile(VexoLiveActivityTile tile, bool notifyPeers) {
    // 1.7 becomes 1 and -0.2 becomes 0. A NaN fails the comparison and becomes 0 too, so progress
    // never keeps a tile from being written.
    if (tile.progress) tile.progress = *tile.progress > 0 ? std::min(*tile.progress, 1.0) : 0; // no number counts as 0
    publish(tileFile(tile.app), Json::encode(tile), notifyPeers);
}

void VexoSuiteTelemetryBus::clearLiveTile(VexoSuiteApp app) {
    // Queued behind earlier writes, so a tile published just before can't reappear after the
    // removal.
    m_files.async([path = tileFile(app)] { QFile::remove(path); });
}

QList<VexoLiveActivityTile> VexoSuiteTelemetryBus::readLiveTiles(const QDateTime& now, double maxAgeSeconds) {
    QList<VexoLiveActivityTile> tiles;
    // Waits for writes queued earlier, so this process sees the tiles it has just published.
    m_files.sync([&] {
        const QDir folder(baseDirectory + QStringLiteral("/LiveTiles"));
        for (const QFileInfo& file : folder.entryInfoList({QStringLiteral("*.json")}, QDir::Files)) {
            // Caught for each file, so that one broken tile doesn't hide the others.
            try {
                auto tile = Json::read<VexoLiveActivityTile>(Files::read(file.filePath()));
                if (isFresh(tile, now, maxAgeSeconds)) tiles.append(std::move(tile));
            } catch (const Platform::Error&) {
            }
        }
    });
    std::stable_sort(tiles.begin(), tiles.end(), [](const auto& a, const auto& b) {
        return a.priority != b.priority ? a.priority > b.priority : a.timestamp > b.timestamp;
    });
    return tiles;
}

Subscription VexoSuiteTelemetryBus::observeTelemetryUpdates(std::function<void()> handler) {
    return DistributedNotifications::subscribe(updatedNotification(),
                                               [handler = std::move(handler)](const QString&) { handler(); });
}

void VexoSuiteTelemetryBus::postFocusDockHoverTarget(const std::optional<QString>& target) {
    DistributedNotifications::post(hoverNotification(), target.value_or(QStringLiteral("none")));
}

Subscription VexoSuiteTelemetryBus::observeFocusDockHover(std::function<void(std::optional<QString>)> handler) {
    return DistributedNotifications::subscribe(
        hoverNotification(), [handler = std::move(handler)](const QString& target) {
            // "none" and any unknown text reach the handler as nothing.
            const bool known = target == QStringLiteral("mini") || target == QStringLiteral("studio");
            handler(known ? std::optional(target) : std::nullopt);
        });
}

// A frame accepts the dragged one if it contains its centre or covers at least 22% of its area.
// For a dragged 100 by 100, an overlap of 50 by 50 is 0.25 and enough; 40 by 50 is 0.2 and not.
std::optional<QString> VexoSuiteTelemetryBus::detectDockDropTarget(const QRectF& dragged,
                                                                   std::optional<QRectF> miniFrame,
                                                                   std::optional<QRectF> studioFrame) {
    const auto accepts = [&](const std::optional<QRectF>& frame) {
        // Refusing sizes up to 1 also keeps the division below away from zero.
        if (!frame || std::min({dragged.width(), dragged.height(), frame->width(), frame->height()}) <= 1) return false;
        const QPointF centre = dragged.center();
        // The right and bottom edges don't belong to the frame, so a centre on the border of two
        // adjoining frames lies in one of them only.
        if (centre.x() >= frame->left() && centre.x() < frame->right() && centre.y() >= frame->top() &&
            centre.y() < frame->bottom())
            return true;
        const QRectF common = dragged & *frame;
        return common.width() * common.height() / (dragged.width() * dragged.height()) >= 0.22;
    };
    // Where both frames accept, "mini" wins.
    if (accepts(miniFrame)) return QStringLiteral("mini");
    if (accepts(studioFrame)) return QStringLiteral("studio");
    return {};
}

// Signal 0 sends nothing and only checks. EPERM means that the process exists but may not be
// signalled by us. 0 and negative numbers are excluded because kill takes them for groups of
// processes.
bool VexoSuiteTelemetryBus::isPIDAlive(qint32 pid) { return pid > 0 && (::kill(pid, 0) == 0 || errno == EPERM); }
