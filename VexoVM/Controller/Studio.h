#pragma once
#include "Platform/Foundation/MountWatch.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVMCore/Disks/MovedBundles.h"
#include "VexoVMCore/Host/HostMemoryGuard.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <QElapsedTimer>
#include <QTimer>

// The view model's own workings, for the files beside it and in Machines/ and Host/. Capabilities don't look in here.
struct VMStudioViewModel::Private : Platform::TaskOwner {
    explicit Private(VMStudioViewModel& studio) : studio(studio) {}

    VMStudioViewModel& studio;
    VMStudioWork work{studio};
    Platform::Published<bool> isQuittingAttended; // somebody can say how long to wait for a guest
    QCoro::Task<> askAboutSlowGuests();
    bool isQuitting() const { return work.quitting().stop_requested(); }

    // Launching.
    void createCapabilities();
    void listenToStore();
    void listenToEngines();
    void listenToHost();
    QCoro::Task<> hostWillSleep();
    QCoro::Task<> sweepLeftovers();
    Platform::Subscription suiteCommands, hostSleep, failures;

    // Drives that come and go.
    Platform::MountWatch drives{[this] {
        if (isADiskAway) studio.refreshDiskAndHibernationCache();
    }};
    QCoro::Task<> startMarkedMachines();
    QCoro::Task<> startWithItsDrive(QUuid id);
    QSet<QUuid> bootLater; // once their drive is there, unless somebody wants them off

    // What the engines report.
    void machineReported(const QUuid& id, const VMRuntimeStatus& status);
    void guestHasAddress(const QUuid& id, const QString& address);
    void machineCameToRest(const QUuid& id, const VMRuntimeStatus& before);

    // For a link, which may stand on any web page, also on a guest's: browsers offer to follow all such links from then
    // on. One question at a time, since a page follows links faster than a person reads, and a no holds for all that
    // wait. Whoever has said yes answers what else there is to ask.
    struct Link {
        Asker by;
        std::stop_token left;
        int turnedDownBefore; // linksTurnedDown, when it came
    };
    QCoro::Task<Asker> confirmLink(Link link, QString question, QString subject, QString action);
    Platform::Turns linkQuestions;
    int linksTurnedDown = 0;
    Operation importByLink(QString path, Link link);
    Operation openIfKnown(QString path);

    Operation told(Operation operation, VMNews about);
    Platform::PublishedMap<QString, int> questions; // which stands, by what it is about
    int questionsAsked = 0;

    // The regular look at the host and the guests.
    QTimer pollTimer;
    HostMemoryGuard memoryGuard;
    bool isGuardingMemory = false;
    QSet<QUuid> beingPaused;    // for want of memory
    QElapsedTimer sinceReclaim; // or since a person has set a guest's memory
    bool isShowingHost() const; // somebody looks at the host's figures
    std::optional<Platform::Observation> hostIsLookedAt, guestsMayWrite;
    void pollAtOnce();
    void waitForNextPoll();
    QCoro::Task<> pollAndWait();
    void powerWasSampled(const HostPowerTelemetry& power);
    void hostWasSampled(quint64 memoryUsed, qint64 storageFree);
    void addSparklineSample();
    QCoro::Task<> guardMemory();
    QCoro::Task<> reclaimMemory(bool isUrgent);
    QCoro::Task<> pauseLargestGuest();
    QCoro::Task<> resume(QUuid id); // look afterwards whether it still runs
    QCoro::Task<> refreshAddresses();
    void publishPortForwards();
    QCoro::Task<> probeHost();

    bool isInSight(const VMNews& problem) const;
    QCoro::Task<> notifyIfUnseen(VMNews problem);

    // Caches of what lies on the disk.
    int diskCacheRequests = 0;
    bool isADiskAway = false; // its drive may come back, with a saved memory on it
    QCoro::Task<> measureDisks();
    Platform::PublishedMap<QUuid, QStringList> cutOffDisks; // of which something is missing
    void tellOfCutOffDisks(const QList<VMMachineSpec>& measured, QHash<QUuid, QStringList> cutOff);

    // Machines whose files are elsewhere than their records say.
    QCoro::Task<> findMovedMachines();
    QCoro::Task<> storageFolderChanged();
    QCoro::Task<QString> whatIsUnlisted(QString folder); // machines without a record, in words; else empty
    QCoro::Task<> followBeforeStart(QUuid id, Asker by); // also to an outdated copy, if the person wants that
    QCoro::Task<std::optional<MovedBundles::Found>> findMoved(QUuid id);
    void follow(const VMMachineSpec& machine, const QString& bundlePath);

    struct Start; // Machines/Starting.cpp
    // An ordinary screen would show such a machine's texts at half their size.
    bool isShownHiDPI(const VMMachineSpec& machine) const { return machine.retinaHiDPI && studio.desktop.isHiDPI(); }
    QCoro::Task<QString> resizeDisplay(QUuid id, qint64 width, qint64 height); // the size applied

    // Creating.
    Operation finishSetup(QUuid id, Asker by);
    QCoro::Task<VMPendingSetup> completeSetup(QUuid id, Asker by);          // which says how it is to boot then
    QCoro::Task<bool> importPendingDisk(QUuid id, QString image, Asker by); // false: it is to be downloaded again

    QCoro::Task<> ensureAtRest(QUuid id, MutationGuard guard);
    // The user's own password, for what is locked. True as well where there is none to ask for.
    QCoro::Task<bool> authenticateDeviceOwner(QString reason, QuestionAbout about);

    std::shared_ptr<Capabilities> capabilities; // they end first
};

QString isNotRunning(const QString& name);
QString diskIsCutOff(const QString& name, const QStringList& disks);
std::optional<bool> hasMemoryOnDisk(const VMMachineSpec& machine); // nothing while its folder is away
Platform::Alert forceOffQuestion(); // "Keep Waiting" or, second, "Force Off"; without its message
