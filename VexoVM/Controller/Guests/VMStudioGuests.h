#pragma once
#include "VexoVM/Controller/Guests/GuestClipboard.h"
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Guests/VMGuestDropBridgeServer.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"

// What reaches into running guests: commands over SSH, files and the clipboard.
class VMStudioGuests : public VMStudioCapability {
public:
    explicit VMStudioGuests(VMStudioViewModel& studio);

    VMGuestDropBridgeServer guestDropBridge;
    Platform::PublishedMap<QUuid, QList<VMGuestExecResult>> guestExecLogs; // newest first
    Platform::Published<bool> isRunningGuestCommand;
    Platform::PublishedSet<QUuid> connectedGuestToolsVMIDs;
    Platform::PublishedMap<QUuid, QString> lastReceivedFileByVM;

    Operation runGuestSSHCommand(QUuid id, QString command); // the result goes to guestExecLogs
    // Grown and trimmed at once, or by hand with the command on the clipboard.
    Operation growGuestRootPartition(QUuid id);
    Operation trimGuestDiskNow(QUuid id);
    // The host gets back what the guest has deleted, if the guest is quick about it. It never fails.
    QCoro::Task<> trimBeforeShutdown(QUuid id);

private:
    QCoro::Task<VMGuestExecResult> runInGuest(QUuid id, QString command);
    QCoro::Task<VMGuestExecResult> runAndLog(QUuid id, QString command);
    Operation runToSuccess(QUuid id, QString command, QString text);
    void logGuestCommand(const QUuid& id, const VMGuestExecResult& result);
    QCoro::Task<> growPartitionOnceReachable(QUuid id);

    void fileReceived(const QUuid& id, const QString& path);
    bool sharesClipboard(const QUuid& id) const;
    void exchangeWithAgents();

    GuestClipboard m_clipboard{studio.desktop};
    int m_commandsRunning = 0;
    QSet<QUuid> m_growingVMIDs;
};
