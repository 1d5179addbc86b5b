/*
 * Holds one reading of a forwarding rule's traffic and state, tied to it by ruleID, and compared
 * field by field.
 */
#pragma once
#include <QString>
#include <QUuid>
#include <optional>

struct PortForwardLiveMetric {
    QUuid ruleID;
    bool isListening = false;
    qint64 activeConnections = 0;
    qint64 totalBytesTransferred = 0;
    double bytesPerSecond = 0;
    std::optional<QString> lastError;
    bool operator==(const PortForwardLiveMetric&) const = default;
};
