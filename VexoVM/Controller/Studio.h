#pragma once
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/GuestClipboard.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <QElapsedTimer>
#include <QTimer>

qint64 diskSizeInGB(const QString& disk); // 0 when there is none

// What the controller's groups of operations share beside its published state. Each group is a file of this folder.
struct VMStudioViewModel::Private {
    explicit Private(VMStudioViewModel& studio) : studio(studio) {}

    VMStudioViewModel& studio;
    std::stop_source quitting; // hand its token to long work on disks, and start nothing any more

    // Launching.
    void listenToStore();
    void listenToEngines();
    void listenToHost();
    QCoro::Task<> sweepLeftovers();
    QCoro::Task<> startMarkedMachines();
    Platform::Subscription suiteCommands, hostSleep;

    // What the engines report.
    void machineReported(const QUuid& id, VMRuntimeStatus status);
    void guestHasAddress(const QUuid& id, const QString& address);
    void machineCameToRest(const QUuid& id, const VMRuntimeStatus& before);
    void downloadReported(const VMDownloadJob& job);
    void fileReceived(const QUuid& id, const QString& path);
    bool sharesClipboard(const QUuid& id) const;
    GuestClipboard clipboard{studio.desktop};

    // The regular look at the host and the guests.
    QTimer pollTimer;
    QElapsedTimer sinceReclaim;
    bool isShowingHost() const; // somebody looks at the host's figures
    void waitForNextPoll();
    QCoro::Task<> pollAndWait();
    void powerWasSampled(const HostPowerTelemetry& power);
    void hostWasSampled(quint64 memoryUsed, qint64 storageFree);
    void addSparklineSample();
    QCoro::Task<> reclaimMemoryUnderPressure();
    QCoro::Task<> reclaimForTravel(bool automatic);
    QCoro::Task<> refreshAddresses();
    void publishPortForwards();
    void exchangeWithAgents();
    QCoro::Task<> probeHost();
    QCoro::Task<> hostIsKnown(); // wait for it before a new machine is fitted to the host

    QCoro::Task<bool> addMachine(VMMachineSpec machine); // at the front of the list and selected; as isStored() says
    // The studio shows that something long is under way while the guard lives.
    [[nodiscard]] auto beBusy() {
        ++busyCount;
        studio.isBusy = true;
        return qScopeGuard([this, alive = lifetime.token()] {
            if (alive) studio.isBusy = --busyCount > 0;
        });
    }
    int busyCount = 0;

    // Caches of what lies on the disk.
    int diskCacheRequests = 0;
    QCoro::Task<> measureDisks();
    void disksChanged();

    // Disks of machines at rest.
    QCoro::Task<DiskAndAPFSSnapshotEngine::DiskCompactionResult> compact(VMMachineSpec machine);
    QCoro::Task<> compactOnRequest(QUuid id);
    QCoro::Task<> compactAllStopped();
    QCoro::Task<> compactAfterShutdown(QUuid id);

    // Starting.
    QSet<QUuid> startingVMIDs;               // from the request until their engine has started them
    QCoro::Task<bool> prepareDisk(QUuid id); // whether it can be started
    void diskHasGrown(const QUuid& id, const DiskAndAPFSSnapshotEngine::AutoExpandDiskDecision& growth);
    QCoro::Task<> offerToForceOff(QUuid id, QString name);
    void warnOfMemory(const VMMachineSpec& machine);
    // An ordinary screen would show such a machine's texts at half their size.
    bool isShownHiDPI(const VMMachineSpec& machine) const { return machine.retinaHiDPI && studio.desktop.isHiDPI(); }
    QCoro::Task<> boot(QUuid id, StartOptions options);

    bool isEmulated(const QUuid& id) const; // by the x86-64 engine
    // Whether it went well; a failure shows in the error banner. False as well when the studio ended meanwhile.
    QCoro::Task<bool> succeeds(QCoro::Task<> operation);

    // Work on the files of a machine at rest, off the main thread: `work` gets its claim, its record and a VMDiskWork.
    // No result means that it failed, as the error banner says, or that the studio has ended. The machine stays claimed
    // while the result exists: store first what was done. The text tells of the progress of what takes long.
    template<class T> struct Finished {
        VMMachineClaim claim;
        T result;
    };
    template<class F, class T = std::invoke_result_t<F&, VMMachineClaim, VMMachineSpec, VMDiskWork>>
    QCoro::Task<std::optional<Finished<T>>> workOnFiles(QUuid id, VMMachineClaim::Use use, F work,
                                                        QString progressText = {}) {
        const auto alive = lifetime.token();
        const auto asked = studio.machine(id);
        if (!asked) co_return std::nullopt;
        const auto busy = beBusy();
        try {
            // Not const: the background would keep a copy, and with it the machine, a moment longer than the result.
            VMMachineClaim claim =
                co_await Platform::inBackground(VMMachineClaim::takeFromCompaction, asked->bundlePath, use);
            // Who held the machine until now may have changed or deleted it.
            const auto machine = alive ? studio.machine(id) : std::nullopt;
            if (!machine) co_return std::nullopt;
            const auto run = [=, machine = *machine, report = diskWork(progressText)]() mutable {
                return work(claim, machine, report);
            };
            const T result = co_await Platform::inBackground(run);
            if (alive) co_return Finished<T>{claim, result};
        } catch (const std::exception& error) {
            if (alive) diskWorkFailed(progressText, error);
        }
        co_return std::nullopt;
    }
    VMDiskWork diskWork(const QString& progressText);
    void diskWorkFailed(const QString& progressText, const std::exception& error);
    static void setDiskSize(VMMachineSpec& machine, qint64 sizeGB);
    // Waits until the inventory names what was done, and the files that were made for it. Else the error banner says
    // so: announce no success.
    QCoro::Task<bool> isStored(QStringList newFiles = {});
    // Removes what no record names any more; mark it as unrecorded before. False when something went wrong, as the
    // error banner says.
    QCoro::Task<bool> discard(std::function<void()> removeFiles);

    // Creating.
    QCoro::Task<> provision(QUuid id, CreationOptions options);
    QCoro::Task<bool> importDisk(QUuid id, QString source);

    // Running guests.
    int guestCommandsRunning = 0;
    QSet<QUuid> growingVMIDs;
    QCoro::Task<VMGuestExecResult> runInGuest(QUuid id, QString command);
    void logGuestCommand(const QUuid& id, const VMGuestExecResult& result);
    QCoro::Task<> runInGuestAndTell(QUuid id, QString command, std::optional<QString> banner);
    QCoro::Task<> growPartitionOnceReachable(QUuid id);
    QCoro::Task<std::optional<QString>> resizeDisplay(QUuid id, qint64 width, qint64 height); // the size applied

    // The user's own password, for what is locked. True as well where there is none to ask for.
    QCoro::Task<bool> authenticateDeviceOwner(QString reason);

    // Offers the command that installs what is missing.
    QCoro::Task<> presentMissingQEMUAlert(bool forDiskConversion, QString vmName);

    // The answer of what waits for something that isn't built yet.
    void notAvailableYet(const QString& en, const QString& tr);
    QCoro::Task<> notAvailableYetTask(QString en, QString tr);

    Platform::Lifetime lifetime; // ends first
};
