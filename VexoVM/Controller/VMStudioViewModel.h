#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/Foundation/Published.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include "VexoKit/Suite/VexoSuiteCommandEnvelope.h"
#include "VexoVM/Controller/CachedImageEntry.h"
#include "VexoVM/Controller/VMStudioSection.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Guests/VMGuestDropBridgeServer.h"
#include "VexoVMCore/Host/HostUSBDeviceInfo.h"
#include "VexoVMCore/Images/VMImageDownloaderService.h"
#include "VexoVMCore/Machines/HostPowerTelemetry.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/PortForwardLiveMetric.h"
#include "VexoVMCore/Machines/VMDisplayPreset.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include "VexoVMCore/Machines/VMStackSpec.h"
#include "VexoVMCore/Machines/VMStore.h"
#include "VexoVMCore/Machines/VMTemplateItem.h"
#include "VexoVMCore/Machines/VMURLCommand.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"

// The application's state and everything that can be done to it, for any front end: a window, the tray, a phone, a
// link. Used on the main thread. Operations name a machine by its identifier and look its record up when they need it,
// after every wait anew; none of them throws. Successes and progress show in statusBanner, failures in errorBanner.
class VMStudioViewModel {
public:
    VMStudioViewModel(VMStore& store, Platform::Desktop& desktop);
    ~VMStudioViewModel();
    VMStudioViewModel(const VMStudioViewModel&) = delete;
    VMStudioViewModel& operator=(const VMStudioViewModel&) = delete;

    Platform::Desktop& desktop;
    VMStore& store;
    VexoAppLogger& logger;
    VMRuntimeController runtimeController; // every machine but the x86-64 ones
    QEMUEmulationEngine qemuEngine;
    VMImageDownloaderService downloader;
    VMGuestDropBridgeServer guestDropBridge;

    // The inventory and what of it is in view.
    Platform::Published<QList<VMMachineSpec>> machines;
    Platform::Published<QList<VMStackSpec>> stacks;
    Platform::Published<VexoVMSettings> settings;
    Platform::Published<std::optional<QUuid>> selectedMachineID;
    Platform::Published<VMStudioSection> selectedSection{VMStudioSection::machines};
    Platform::Published<VMInspectorTab> selectedInspectorTab{VMInspectorTab::computeAndBoot};
    Platform::Published<QString> searchQuery;

    // What the machines do. Read a machine's state by status().
    Platform::PublishedMap<QUuid, VMRuntimeStatus> runtimeStatuses;
    Platform::PublishedMap<QUuid, QString> serialBuffers;
    Platform::PublishedMap<QUuid, QList<VMGuestExecResult>> guestExecLogs; // newest first
    Platform::Published<bool> isRunningGuestCommand;
    Platform::PublishedSet<QUuid> hibernatedVMIDs, secureBootEnabledVMIDs, autoCompactingVMIDs;
    Platform::PublishedSet<QUuid> pendingAutoGrowPartitionVMIDs, connectedGuestToolsVMIDs;
    Platform::PublishedMap<QUuid, qint64> cachedAllocatedDiskBytes;
    Platform::PublishedMap<QUuid, QString> lastReceivedFileByVM;
    Platform::PublishedMap<QUuid, QHash<QUuid, PortForwardLiveMetric>> portForwardMetrics;

    // Images of operating systems.
    Platform::Published<QList<VMDownloadJob>> downloadJobs; // newest first
    Platform::Published<QList<CachedImageEntry>> cachedImages;

    // The host.
    Platform::Published<HostVirtualizationCapabilities> hostCapabilities;
    Platform::Published<HostPowerTelemetry> hostPower;
    Platform::Published<QList<double>> ramUsageHistory; // used fraction, newest last
    Platform::Published<QList<HostUSBDeviceInfo>> connectedUSBDevices;

    // Sheets and banners.
    Platform::Published<bool> isCommandPalettePresented, isCreationSheetPresented, isBusy;
    Platform::Published<std::optional<VMTemplateItem>> creationTemplate;
    Platform::Published<std::optional<QString>> pendingISOPathForCreation;
    Platform::Published<std::optional<QString>> statusBanner, errorBanner;

    // The window layer, which the application installs after its launch.
    std::function<void(const QUuid& vmID)> onOpenConsoleWindow; // opens or fronts a running machine's console
    std::function<void(const QUuid& vmID)> onCloseConsoleWindow;
    std::function<void(const VMMachineSpec& machine)> onUpdateConsoleTitle;

    // Looking things up. Each depends on no more than it reads.
    std::optional<VMMachineSpec> machine(const QUuid& id) const;
    std::optional<VMMachineSpec> selectedMachine() const; // else the first of the list
    VMRuntimeStatus status(const QUuid& id) const;
    QList<VMMachineSpec> activeRunningMachines() const; // starting, running or paused, as in the next two
    int runningCount() const;
    qint64 allocatedRunningRAMGB() const;
    QList<VMMachineSpec> activeMachines() const; // those too that are on their way up or down: quitting waits for them
    qint64 allocatedDiskBytes(const QUuid& id) const;
    QList<VMMachineSpec> filteredMachines() const; // by searchQuery
    int totalSnapshotsCount() const;
    qint64 totalActualAPFSDiskBytes() const;
    qint64 totalLogicalSparseDiskGB() const;

    // Records. A change applies to the current record and is saved in the background.
    void updateMachine(QUuid id, const std::function<void(VMMachineSpec&)>& change);
    void updateSettings(const std::function<void(VexoVMSettings&)>& change);
    void persist();
    bool renameMachine(const QUuid& id, const QString& name); // false for an empty name
    QCoro::Task<> promptRenameMachine(QUuid id);
    void updateMachineTagsAndNotes(const QUuid& id, const QString& rawTags, const QString& notes);

    // Running.
    struct StartOptions {
        bool burner = false;
        std::optional<bool> headless = {}; // absent: as the machine's record says
        bool bootToMacOSRecovery = false;
    };
    QCoro::Task<> startMachine(QUuid id, StartOptions options);
    QCoro::Task<> startMachine(QUuid id) { return startMachine(id, StartOptions()); }
    QCoro::Task<> hibernateMachine(QUuid id);
    QCoro::Task<> togglePause(QUuid id);
    QCoro::Task<> forceStop(QUuid id);
    QCoro::Task<> gracefulShutdown(QUuid id);
    QCoro::Task<> requestInteractiveClose(QUuid id);
    QCoro::Task<> hibernateAllRunningMachines();
    QCoro::Task<> hotPlugISOPanel(QUuid id);
    QCoro::Task<> detachHotPlugISO(QUuid id);
    void sendSerialLine(const QUuid& id, const QString& line);
    void sendSerialCtrlC(const QUuid& id);
    void clearSerialOutput(const QUuid& id);

    // Creating and removing.
    void presentCreationWizard(const std::optional<VMTemplateItem>& item = {},
                               const std::optional<QString>& isoPath = {});
    struct CreationOptions {
        bool startImmediately = false;
        std::optional<QString> importBootDiskPath = {};
        bool autoProvisionSeedISO = false;
    };
    QCoro::Task<std::optional<QUuid>> createMachine(VMManagerService::CreationRequest request, CreationOptions options);
    QCoro::Task<> cloneMachine(QUuid id);
    QCoro::Task<> deleteMachine(QUuid id); // at once: a front end asks before

    // Snapshots.
    QCoro::Task<> createSnapshot(QUuid id, QString name, QString notes);
    QCoro::Task<> captureLiveRAMAndDiskSnapshot(QUuid id, QString name);
    QCoro::Task<> restoreSnapshot(QUuid snapshotID, QUuid id);
    QCoro::Task<> deleteSnapshot(QUuid snapshotID, QUuid id);
    QCoro::Task<> discardHibernatedState(QUuid id);

    // Disks, images, archives, port forwards.
    QCoro::Task<> expandPrimaryDisk(QUuid id, qint64 addGB);
    QCoro::Task<> addSecondaryDisk(QUuid id, QString name, qint64 sizeGB);
    QCoro::Task<> removeSecondaryDisk(QUuid diskID, QUuid id);
    QCoro::Task<> exportPortableArchive(QUuid id);
    QCoro::Task<> buildAndAttachCloudInitISO(QUuid id, VMCloudInitConfig config);
    QCoro::Task<> detachCloudInitISO(QUuid id);
    void togglePortForward(const QUuid& ruleID, const QUuid& id);
    void removePortForward(const QUuid& ruleID, const QUuid& id);
    void compactPrimaryDisk(const QUuid& id);
    void compactAllStoppedMachines();

    // What a machine boots from and shares, chosen in file panels.
    QCoro::Task<> pickISOForMachine(QUuid id);
    QCoro::Task<> ejectISO(QUuid id);
    QCoro::Task<> pickLinuxKernelFile(QUuid id, bool isInitrd);
    QCoro::Task<> addSharedFolder(QUuid id);
    void removeSharedFolder(const QUuid& folderID, const QUuid& id);

    // Inside guests, over SSH.
    void runGuestSSHCommand(const QUuid& id, const QString& command); // the result goes to guestExecLogs
    // Grown and trimmed at once, or by hand with the command on the clipboard.
    void growGuestRootPartition(const QUuid& id);
    void trimGuestDiskNow(const QUuid& id);
    QCoro::Task<> openLocalGatewayOrGuide(QUuid id, std::optional<quint16> guestPort);

    // Guards: whether the operation may go ahead, after asking where the user decides.
    struct MutationGuard {
        QString actionTitleEN, actionTitleTR, detailEN, detailTR;
        bool blockHibernated = true;
    };
    QCoro::Task<bool> guardMutationAllowed(QUuid id, MutationGuard guard);
    QCoro::Task<bool> confirmHostStorageBeforeBoot(QUuid id);
    QCoro::Task<bool> authorizeLockedVMIfNeeded(QUuid id, QString actionLabelEN, QString actionLabelTR);
    QCoro::Task<> toggleVMLock(QUuid id);

    // The display of a running machine.
    QCoro::Task<std::optional<QString>> fitLiveDisplayToWindow(QUuid id, QSizeF viewSize);
    QCoro::Task<> applyLiveDisplayResolution(QUuid id, VMDisplayPreset preset);
    QCoro::Task<> applyLiveMemoryBalloon(QUuid id, qint64 targetMB);

    // The host and caches. The refreshing ones return at once.
    void refreshHostCapabilities();
    void refreshDiskAndHibernationCache();
    void refreshCachedImages();
    void refreshConnectedUSBDevices();
    void publishTelemetry(); // the live tile that the suite's other applications show
    void setTravelMode(bool on, bool automatic = false);
    QCoro::Task<> poll(); // a look at the host and the guests, as it happens by itself every few seconds

    // Links, files and commands from outside.
    std::optional<VMMachineSpec> findMachine(const QString& nameOrID) const;
    void handleURLCommand(const VMURLCommand& command);
    void handleSuiteCommand(const VexoSuiteCommandEnvelope& command);
    static bool canOpen(const QString& path); // by its kind: archives, images, plug-ins, blueprints
    void openFiles(const QStringList& paths); // leaves out what it can't open
    QCoro::Task<> chooseAndOpenFiles(QString title, QStringList extensions);
    QCoro::Task<> importPortableArchive(QString path);
    QCoro::Task<> importEncryptedVaultArchive(QString path); // asks for the password

    // Quitting. The first ends every machine and then does what the second does: that alone, when no machine is active.
    QCoro::Task<> shutdownAllForTermination(bool hibernateFirst);
    void cleanupBackgroundServicesBeforeExit(); // waits until the inventory is written

private:
    struct Private;
    std::unique_ptr<Private> m;
};
