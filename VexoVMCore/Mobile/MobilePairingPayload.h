#pragma once
#include <QString>
#include <optional>

// What a phone needs to pair: where to connect, and the PIN. It travels as a link.
struct MobilePairingPayload {
    qint64 protocolVersion = 1;
    QString hostName, hostAddress;
    quint16 port = 0;
    QString pin;
    bool operator==(const MobilePairingPayload&) const = default;

    QString pairingURI() const; // vexovm-pair://v1?host=192.168.1.20&port=49290&pin=123456&name=Studio
    static std::optional<MobilePairingPayload> parse(const QString& uri);
};
