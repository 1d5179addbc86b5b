#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Mobile/MobilePairingPayload.h"
#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"

// Phones and tablets as remotes.
class VMStudioPhones : public VMStudioCapability {
public:
    explicit VMStudioPhones(VMStudioViewModel& studio);

    VMMobileBridgeServer mobileBridge;
    Platform::Published<MobileBridgeStatus> mobileBridgeStatus;
    Platform::Published<QString> mobileBridgeFeedback; // begins with "✓" for a success, with "✗" for a failure
    Platform::Published<bool> isRunningMobileSelfCheck;

    // The consoles, which the application installs after its launch.
    decltype(VMMobileBridgeHandlers::captureScreen) onCaptureDisplayFrame;
    decltype(VMMobileBridgeHandlers::sendDisplayInput) onSendDisplayInput;

    quint16 takenPort() const; // the one that the bridge goes back to once another program has left it; 0: none
    void refreshStatus() { mobileBridgeStatus = mobileBridge.currentStatus(); } // the host's addresses change unseen
    std::optional<MobilePairingPayload> currentMobilePairingPayload() const;    // none while the bridge is off

    QString pairingInvitation(); // with a new PIN, for a terminal; empty while the bridge is off

    // Where the section's requests enter: mobileBridgeFeedback tells how it went.
    QCoro::Task<> report(Operation operation);

    Operation setMobileBridgeEnabled(bool on);
    Operation applyAddress(QString host, QString port); // as typed; a bridge that listens starts anew
    Operation rotateMobilePairingPIN();
    Operation copyMobilePairingURI();
    Operation revokeMobileDevice(MobilePairedDevice device);
    Operation revokeAllMobileDevices();
    Operation runMobileBridgeSelfCheck();

private:
    void configureMobileBridgeOnLaunch();
    QString resolvedMobileBridgeDisplayHost() const;
    Operation startBridge();
    Operation revoked(QCoro::Task<> revocation, QString text);
};
