#pragma once
#include "VexoVMCore/Machines/VMTorBridgeMode.h"
#include <optional>

// Where the gateway listens, all on the host's loopback: that is where guests arrive, and nobody else does.
struct TorPorts {
    quint16 socks = 9150, httpTunnel = 8118, dns = 5354, control = 9151;
    // Services for .local names share this one with whoever asks: any user of this computer could hear and answer what
    // guests ask there.
    static constexpr quint16 localNames = 5353;
    static constexpr int tried = 100; // beyond each, where another program has it: Tor Browser wants the same
    bool operator==(const TorPorts&) const = default;
};

struct VMTorGatewayStatus {
    bool isRunning = false;
    bool isBootstrapped = false;
    int bootstrapPercent = 0;
    TorPorts ports = {};      // which it has had to take
    QString exitCountry = {}; // empty: any
    VMTorBridgeMode bridgeMode = VMTorBridgeMode::none;
    std::optional<QString> verifiedExitIP = {}; // only while it runs
    std::optional<QString> lastNotice = {}, lastError = {};
    bool operator==(const VMTorGatewayStatus&) const = default;
};
