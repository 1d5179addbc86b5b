#pragma once
#include "VexoVMCore/Tor/VMTorGatewayStatus.h"
#include <QStringList>

// What a gateway is started with, as a person entered it.
struct TorConfiguration {
    TorPorts ports = {};
    QString exitCountry = {};
    VMTorBridgeMode bridgeMode = VMTorBridgeMode::none;
    QString bridgeLines = {};

    struct Places {
        QString dataFolder, cookieFile, dnsAddress;
        std::optional<QString> transport = {};
    };
    QString renderTorrc(const Places& places) const;

    static QStringList sanitizeBridgeLines(const QString& text); // those that are bridges and nothing else
    static QString sanitizeCountryCode(const QString& text);     // two small letters, or empty
};
