/*
 * Brings the controller to life from the saved inventory and takes it down again. The constructor
 * loads the state once, moves it into the view model's own fields, and then connects the store,
 * the engines and the host. Slower work starts afterwards in tasks of its own: sweeping leftovers,
 * polling, and starting marked machines. The handlers hold a plain pointer to the controller's
 * private half, so the destructor ends the tasks and clears the handlers of the store and the
 * engines before that pointer goes bad.
 */
#include "Platform/Desktop/HostPower.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Suite/VexoSuiteCommandBus.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/MovedBundles.h"
#include "VexoVMCore/Disks/Unrecorded.h"

VMStudioViewModel::VMStudioViewModel(VMStore& store, Platform::Desktop& desktop)
    : desktop(desktop)
    , store(store)
    , logger(VexoAppLogger::shared("VexoVM"))
    , m(std::make_unique<Private>(*this)) {
    auto state = store.load();
    // Kept for the comparison further down: settle may rewrite the settings, and the inventory is
    // written at launch if they come out different.
    const VexoVMSettings before = state.settings;
    MovedBundles::settle(state.settings);
    // Has to come before the list is moved out of state; afterwards this would look at a
    // moved-from list.
    if (!state.machines.isEmpty()) selectedMachineID = state.machines.first().id;
    runStates.filesSay(QSet<QUuid>(state.hibernated.cbegin(), state.hibernated.cend()));
    machines = std::move(state.machines);
    stacks = std::move(state.stacks);
    settings = std::move(state.settings);
    m->work.recall(state.quittingHasCost);

    m->createCapabilities();
    // A machine with one writable and one read-only shared folder adds two entries: the folder for
    // what its guest drops, and the writable one. A guest can't put anything into the read-only
    // one.
    m->guestsMayWrite.emplace([this] {
        QStringList folders;
        for (const VMMachineSpec& machine : *machines) {
            folders << guests().guestDropBridge.receivedFolder(machine.name);
            for (const VMSharedFolder& folder : machine.sharedFolders)
                if (!folder.readOnly) folders << folder.hostPath;
        }
        Platform::GuestGround::set(folders);
    });
    // Connected before persist below, so that a save that fails already at launch is shown.
    m->listenToStore();
    m->listenToEngines();
    m->listenToHost();

    if (*settings != before) persist();
    refreshHostCapabilities();
    refreshDiskAndHibernationCache();
    refreshConnectedUSBDevices();
    Platform::spawn(m->sweepLeftovers());
    // The timer doesn't repeat by itself: a timeout starts one poll, and the next needs the timer
    // to be started again.
    m->pollTimer.setSingleShot(true);
    m->pollTimer.callOnTimeout([this] { Platform::spawn(m->pollAndWait()); });
    m->waitForNextPoll();
    m->hostIsLookedAt.emplace([this] {
        if (m->isShowingHost()) m->pollAtOnce();
    });
    events.launched.post();
    Platform::spawn(m->startMarkedMachines());
}

VMStudioViewModel::~VMStudioViewModel() {
    endTasks();
    store.onSaveFailed = nullptr;
    store.onDamagedFileKept = nullptr;
    store.onRestored = nullptr;
    // They outlive what listens to them.
    for (VMEngine* engine : engines) {
        engine->onStatusChange = nullptr;
        engine->onSerialOutput = engine->onGuestAddress = nullptr;
    }
}

void VMStudioViewModel::Private::listenToStore() {
    studio.store.onSaveFailed = [this](const QString& problem) {
        studio.logger.error("Failed to persist VexoVM state: " + problem, "store");
        // The warning carries a condition that reads the store's present state, so it can be
        // tested again later and isn't fixed at the moment of failure.
        studio.warn({.text = inventoryIsUnsaved(), .holds = [this] { return *studio.store.isUnsaved; }});
    };
    studio.store.onDamagedFileKept = [this](const QString& path) {
        studio.warn(vexoText("The inventory that wasn't read is kept at {0}.",
                             "Okunmayan envanter şurada saklanıyor: {0}", {path}));
    };
    studio.store.onRestored = [this] {
        studio.warn(vexoText("Another list of machines has taken the place of this one, as from a backup. Quit VexoVM "
                             "and start it again to use it.",
                             "Bu listenin yerini, yedekten gelmiş olabilecek başka bir makine listesi aldı. Onu "
                             "kullanmak için VexoVM'den çıkıp yeniden başlatın."));
    };
    // The constructor has loaded the store before these handlers exist, so the problems of that
    // load are asked for here.
    if (const auto& problem = studio.store.loadProblem()) {
        studio.logger.error("The inventory can't be read: " + *problem, "store");
        studio.warn(vexoText("Your machines can't be listed, because the inventory can't be read: {0}",
                             "Envanter okunamadığı için makineleriniz listelenemiyor: {0}", {*problem}));
    }
    if (const QStringList parts = studio.store.unreadParts(); !parts.isEmpty()) {
        studio.logger.error("Parts of the inventory can't be read: " + parts.join("; "), "store");
        // With the parts a and b the log gets "a; b", while the warning shows "a …": the user sees
        // the first, and the ellipsis stands for the rest.
        studio.warn(parts.size() > 1
                        ? vexoText("Parts of the inventory are from another version and stay as they are: {0} …",
                                   "Envanterin başka bir sürümden kalan bölümleri olduğu gibi bırakıldı: {0} …",
                                   {parts.first()})
                        : vexoText("Parts of the inventory are from another version and stay as they are: {0}",
                                   "Envanterin başka bir sürümden kalan bölümleri olduğu gibi bırakıldı: {0}",
                                   {parts.first()}));
    }
}

void VMStudioViewModel::Private::listenToHost() {
    suiteCommands = VexoSuiteCommandBus::shared().startListening(
        VexoSuiteApp::vexoVM,
        [this](const VexoSuiteCommandEnvelope& command) { studio.request(studio.handleSuiteCommand(command)); });
    failures =
        Platform::callbackHasFailed.subscribeOnMainThread([this](const QString& problem) { studio.warn(problem); });
    hostSleep = Platform::HostPower::observe(Platform::HostPower::Event::sleep,
                                             vexoText("Pausing virtual machines", "Sanal makineler duraklatılıyor"),
                                             [this] { return hostWillSleep(); });
}

QCoro::Task<> VMStudioViewModel::Private::hostWillSleep() {
    studio.events.hostWillSleep.post();
    if (studio.settings->autoPauseOnHostSleep) co_await studio.runtimeController.pauseAllRunningForHostSleep();
}

QCoro::Task<> VMStudioViewModel::Private::sweepLeftovers() {
    co_await findMovedMachines(); // whose files are no leftovers
    co_await work.storageRoot();  // learns its drive while that is there
    // What today's inventory doesn't name may be wanted by one that couldn't be read.
    const bool isComplete =
        !studio.store.loadProblem() && studio.store.unreadParts().isEmpty() && !studio.store.keepsDamagedFile();
    // Copies, since the sweep runs in the background while the view model may go on changing its
    // list. They are taken after findMovedMachines, so what that found is in them.
    const auto sweep = [isComplete, machines = *studio.machines, root = studio.settings->vmStorageRootPath] {
        DiskAndAPFSSnapshotEngine::sweepOrphanBurnerSessions(machines);
        if (isComplete)
            DiskAndAPFSSnapshotEngine::sweepUnrecordedFiles(root, machines);
        else
            Unrecorded::sweepUnfinished(root); // no inventory has ever named these
    };
    co_await Platform::inBackground(sweep);
    // Without a readable inventory, machines on the drive would look unlisted merely because no
    // list was read.
    if (!studio.store.loadProblem()) {
        const QString unlisted = co_await whatIsUnlisted(studio.settings->vmStorageRootPath);
        // Who has others may keep a copy there.
        studio.machines->isEmpty() && !unlisted.isEmpty() ? studio.warn(unlisted) : studio.note(unlisted);
    }
    // Last, because the sweep may have removed files that the cache counted at launch.
    studio.refreshDiskAndHibernationCache();
}
