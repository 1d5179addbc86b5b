/*
 * Gives each way the gateway can fail a kind for code to test and a text in two languages for
 * people. The static functions are the only way to make one from a kind, as the constructor is
 * private. Texts about a missing program carry the install command from TorPrograms.
 */
#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"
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
    /* Being const, it rules out assigning one error to another. */
    const Kind kind;

    /* The hint without a mode covers Tor together with its GeoIP package, which choosing an exit
       country needs. */
    static VMTorGatewayError torBinaryMissing() {
        return {Kind::torBinaryMissing,
                vexoText("Tor binary not found. Install it once in Terminal with: {0}",
                         "Tor bulunamadı. Terminal'de bir kez şununla kurun: {0}", {TorPrograms::installHint()})};
    }
    /* For obfs4 the hint names obfs4proxy, though a lyrebird would be accepted as well. */
    static VMTorGatewayError bridgeTransportMissing(VMTorBridgeMode mode) {
        return {Kind::bridgeTransportMissing,
                vexoText("Pluggable transport binary for {0} not found. Install it once with: {1}",
                         "{0} için gereken taşıma programı bulunamadı. Bir kez şununla kurun: {1}",
                         {vexoText(facts(mode).labelEN, facts(mode).labelTR), TorPrograms::installHint(mode)})};
    }
    /* Also raised when lines were pasted but sanitizing left none of them. */
    static VMTorGatewayError bridgeLinesRequired() {
        return {Kind::bridgeLinesRequired,
                vexoText("Paste at least one valid Tor Bridge line (e.g. from bridges.torproject.org) before starting "
                         "in Bridge mode.",
                         "Köprü modunda başlatmadan önce en az bir geçerli Tor köprü satırı yapıştırın (örneğin "
                         "bridges.torproject.org'dan).")};
    }
    /* The problem is how the run ended, as follow() worked it out, including Tor's own first
       complaint if it had one. */
    static VMTorGatewayError launchFailed(const QString& problem) {
        return {Kind::launchFailed,
                vexoText("Failed to launch Tor Gateway: {0}", "Tor Ağ Geçidi başlatılamadı: {0}", {problem})};
    }
    static VMTorGatewayError notRunning() {
        return {Kind::notRunning, vexoText("VexoVM Tor Gateway is not running.", "VexoVM Tor Ağ Geçidi çalışmıyor.")};
    }
    static VMTorGatewayError controlAuthenticationFailed(const QString& problem) {
        return {Kind::controlAuthenticationFailed, vexoText("Tor ControlPort command failed: {0}",
                                                            "Tor ControlPort komutu başarısız oldu: {0}", {problem})};
    }

private:
    /* Not explicit, because the functions above return braced lists, which an explicit constructor
       would refuse. */
    VMTorGatewayError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};
