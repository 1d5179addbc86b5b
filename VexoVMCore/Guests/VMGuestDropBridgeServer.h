#pragma once
#include <QSet>
#include <QUuid>
#include <functional>

// Exchanges files and clipboard texts with the agents inside guests. Used on the main thread. It isn't built yet: it
// never listens, and no agent connects.
class VMGuestDropBridgeServer {
public:
    std::function<void(const QUuid& vmID, bool connected)> onAgentPresenceChanged;
    std::function<void(const QUuid& vmID, const QString& path)> onFileReceivedFromGuest;
    std::function<void(const QUuid& vmID, const QString& text)> onGuestClipboardReceived;
    // Asked each time before a guest gets the host's clipboard.
    std::function<bool(const QUuid& vmID)> sharesClipboard;

    bool isListening() const { return false; }
    void stop() {}
    QSet<QUuid> connectedVMIDs(double /*withinSeconds*/) const { return {}; }
    void updateHostClipboard(const QString& /*text*/) {}
};
