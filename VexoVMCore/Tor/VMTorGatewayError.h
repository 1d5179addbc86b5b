#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoVMCore/Tor/TorPrograms.h"

class VMTorGatewayError : public Platform::Error {
public:
    enum class Kind {
        torBinaryMissing,
        bridgeTransportMissing,
        bridgeLinesRequired,
        launchFailed,
        notRunning,
        controlAuthenticationFailed
    };
    const Kind kind;

    static VMTorGatewayError torBinaryMissing() {
        return {Kind::torBinaryMissing,
                "Tor binary not found. Install it once in Terminal with: " + TorPrograms::installHint()};
    }
    static VMTorGatewayError bridgeTransportMissing(VMTorBridgeMode mode) {
        return {Kind::bridgeTransportMissing,
                "Pluggable transport binary for " + facts(mode).labelEN +
                    " not found. Install it once with: " + TorPrograms::installHint(mode)};
    }
    static VMTorGatewayError bridgeLinesRequired() {
        return {Kind::bridgeLinesRequired, "Paste at least one valid Tor Bridge line (e.g. from "
                                           "bridges.torproject.org) before starting in Bridge mode."};
    }
    static VMTorGatewayError launchFailed(const QString& problem) {
        return {Kind::launchFailed, "Failed to launch Tor Gateway: " + problem};
    }
    static VMTorGatewayError notRunning() { return {Kind::notRunning, "VexoVM Tor Gateway is not running."}; }
    static VMTorGatewayError controlAuthenticationFailed(const QString& problem) {
        return {Kind::controlAuthenticationFailed, "Tor ControlPort command failed: " + problem};
    }

private:
    VMTorGatewayError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};
