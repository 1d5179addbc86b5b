#pragma once
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "VexoVM/Controller/Guests/GuestClipboard.h"
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"

namespace VMWindowsGuestToolsISOBuilder {
struct Agent;
}

// What to run in a guest's shell.
struct GuestCommand {
    QString text;
    QByteArray input = {};          // neither logged nor in any list of processes: the place for scripts with secrets
    QStringList secretsToMask = {}; // in the result, the log and every error
    // How long a guest that has just started gets to take its address and admit the user. The command runs once.
    std::chrono::seconds patience = {};
    std::stop_token interruption = {};
    std::function<void(const QString&)> onOutput = {}; // as it comes, with its secrets, on another thread
};

// What reaches into running guests: commands over SSH, files, the clipboard, and other programs of the host.
class VMStudioGuests : public VMStudioCapability {
public:
    explicit VMStudioGuests(VMStudioViewModel& studio);

    VMGuestDropBridgeServer guestDropBridge;
    Platform::PublishedMap<QUuid, QList<VMGuestExecResult>> guestExecLogs; // newest first
    Platform::PublishedMap<QUuid, int> runningCommands;                    // how many, whoever wants them
    Platform::PublishedMap<QUuid, QList<std::stop_source>> typedCommands;  // those that still run
    Platform::PublishedSet<QUuid> connectedGuestToolsVMIDs;
    Platform::PublishedMap<QUuid, QString> lastReceivedFileByVM;
    Platform::Published<QStringList> syncedSSHAliases;
    std::optional<QUuid> lastConsoleWithKeyboard; // what the user copies is for this machine's guest to paste
    // The desktop's count as they left that guest, and with what it has copied since; none while they work in it.
    std::optional<int> clipboardAtLeaving;
    void giveKeyboard(const QUuid& console);
    // Whichever way a guest's text comes, it passes here. False where it isn't to reach the host.
    bool putOnHost(const QUuid& id, const QString& text, GuestClipboard& clipboard);
    Platform::Notification<> hasTextOfAnother; // guest than the one with the keyboard, which was cut there just before

    // Commands. Each result goes to guestExecLogs; they throw when there is no way into the guest.
    QCoro::Task<VMGuestExecResult> runInGuest(QUuid id, GuestCommand command); // whatever its exit code
    // What nobody has asked for. A guest may take the login and then say nothing, and each command holds a thread,
    // which others need: so it ends at the limit.
    QCoro::Task<VMGuestExecResult> runUnlogged(QUuid id, GuestCommand command,
                                               std::chrono::milliseconds limit = std::chrono::minutes(10));
    // Throws unless it succeeds. The text says meanwhile what it does.
    QCoro::Task<> runToSuccess(QUuid id, GuestCommand command, QString meanwhile);
    Operation runGuestSSHCommand(QUuid id, QString command); // what a person typed: the log tells how it went
    void stopTypedCommands(const QUuid& id);
    // Grown and trimmed at once, or by hand with the command on the clipboard.
    Operation growGuestRootPartition(QUuid id);
    Operation trimGuestDiskNow(QUuid id);
    // Whether the host may get back what a guest has deleted: something was written since it came up or was trimmed
    // last, and its disk is quiet now or has never been for an hour. A shutdown doesn't wait for that.
    static bool isTrimDue(const QDateTime& up, const QDateTime& trimmed, const QDateTime& written,
                          const QDateTime& now);

    // Files and the agent. The outcome of a transfer says where the files are; they may be deleted once it is there.
    Operation transferDroppedFilesToGuest(QUuid id, QStringList paths);
    Operation sendFilesPanel(QUuid id);
    Operation mountWindowsGuestToolsISO(QUuid id); // for guests of every system
    Operation copyGuestDropPortalURL(QUuid id);
    Operation revealGuestDownloadsFolder(QUuid id);

    // Other programs.
    QCoro::Task<bool> answersWithin(QUuid id, std::chrono::seconds patience, std::stop_token stop = {}); // over SSH
    QCoro::Task<Platform::GuestNetwork::Endpoint> reachSSH(QUuid id);
    QString sshAlias(const QUuid& id) const;
    QCoro::Task<> hasAlias(QUuid id); // `ssh NAME.vexovm` finds it, where it is to; throws when that can't be had
    Operation syncSSHConfig();
    Operation openSSHInSuiteTerminal(QUuid id);
    Operation openSFTPInSuiteFileTransfer(QUuid id);
    Operation openInVSCode(QUuid id, bool useCursor);
    Operation launchWindowsRDP(QUuid id);
    Operation connectAndroidADB(QUuid id);

private:
    using Endpoint = Platform::GuestNetwork::Endpoint;
    using Agent = VMWindowsGuestToolsISOBuilder::Agent;

    void tellOfMissingNetwork();

    // Endpoints.cpp: where to connect to for a guest's port.
    QCoro::Task<std::optional<Endpoint>> byAddress(QUuid id, quint16 guestPort);
    std::optional<Endpoint> byForward(const VMMachineSpec& machine, quint16 guestPort) const;
    QCoro::Task<std::optional<Endpoint>> sshEndpoint(QUuid id);
    QCoro::Task<Endpoint> requireSSHEndpoint(QUuid id);

    // GuestCommands.cpp
    QCoro::Task<VMGuestExecResult> run(QUuid id, GuestCommand command); // to its end
    QCoro::Task<> correctClock(QUuid id); // which stood still with the guest, or tells the person to; never fails
    std::chrono::seconds patienceFor(const QUuid& id) const; // with a guest that may still be booting

    // The last that it has said: before that, tools tell of other things. The Guest SSH log has all of it.
    static QString reasonOf(const VMGuestExecResult& result);

    // DiskUpkeep.cpp
    QCoro::Task<> growPartitionOnceReachable(QUuid id);
    QCoro::Task<> trimWhileIdle(QUuid id);

    // GuestTools.cpp, GuestDrops.cpp
    Agent agentFor(const VMMachineSpec& machine); // throws unless the bridge listens
    Operation installToolsOverSSH(VMMachineSpec machine);
    Operation attachToolsDisc(VMMachineSpec machine);
    Operation dropThroughAgent(VMMachineSpec machine, QStringList paths);
    static QString dropDisc(const VMMachineSpec& machine);
    Operation dropOnDisc(VMMachineSpec machine, QStringList paths);
    Operation dropWithoutAgent(VMMachineSpec machine, QStringList paths);
    QString waitingText(const VMMachineSpec& machine, qsizetype itemCount) const;
    qsizetype countWaiting(const QUuid& id, const QList<VMDroppedItemRecord>& items) const;
    QCoro::Task<> waitForGuest(VMMachineSpec machine, QList<VMDroppedItemRecord> items, std::chrono::seconds fetching);

    // SSHConfiguration.cpp
    void followMachinesInSSHConfig();
    void syncSSHConfigIfWanted();
    QCoro::Task<std::optional<Endpoint>> endpointForSSHConfig(QUuid id);
    QCoro::Task<> writeSSHConfig();

    // Launchers.cpp
    QCoro::Task<std::optional<Endpoint>> reachService(VMMachineSpec machine, quint16 guestPort);

    void tellOfForeignAgent(const QUuid& id);
    void tellWhatStays(const QUuid& id, const QString& file, const QString& reason);
    void itemRefused(const QUuid& id, const VMDroppedItemRecord& item, const QString& reason);
    void fileReceived(const QUuid& id, const QString& path);
    bool sharesClipboard(const QUuid& id) const;
    void exchangeWithAgents();

    GuestClipboard m_clipboard{studio.desktop};
    struct {
        QUuid console;
        int clipboard = 0; // the desktop's count then
        QDeadlineTimer isRecent;
    } m_left; // for another guest
    QSet<QUuid> m_growingVMIDs, m_trimmingVMIDs, m_receivingVMIDs, m_lateForSSHConfig;
    QHash<QUuid, QDateTime> m_trimmed; // in this run
    QSet<QUuid> m_foreignAgents;            // machines of which the person has been told
    QHash<QString, QString> m_awaitedItems; // dropped ones whose sender waits for them; why the guest can't take them
    QHash<QUuid, QDateTime> m_stoodStillSince; // of paused machines
    QFuture<void> m_lastSSHSync;
    Platform::Published<bool> m_isSSHConfigOutdated; // or being written
    QStringList m_refusedBySSHConfig;
    QHash<QUuid, QDateTime> m_withoutNetwork; // by the starts that were told of
};
