#pragma once
#include "VexoVMCore/Machines/VMTorBridgeMode.h"
#include <optional>

// Where the gateway listens, all on the host's loopback: that is where guests arrive, and nobody else does.
struct TorPorts {
    quint16 socks = 9150, httpTunnel = 8118, dns = 5353, control = 9151;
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
