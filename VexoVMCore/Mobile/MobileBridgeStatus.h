#pragma once
#include "VexoVMCore/Mobile/MobilePairedDevice.h"

struct MobileBridgeStatus {
    bool isListening = false;
    bool isAnnounced = false; // phones find it by themselves
    quint16 port = 0;
    QStringList lanAddresses;
    QString pairingPIN;
    QDateTime pairingPINExpiresAt;
    QList<MobilePairedDevice> pairedDevices; // newest first
    std::optional<QString> lastActivitySummary, lastError;
    bool operator==(const MobileBridgeStatus&) const = default;
};
