// What lies between "Start" and a running machine.
#include "Platform/Desktop/Display.h"
#include "Platform/Foundation/Changes.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/SharedMounts.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/MissingQEMU.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/DiskGrowth.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include <QDeadlineTimer>

using Growth = DiskAndAPFSSnapshotEngine::AutoExpandDiskDecision;

namespace {
// Whether a start has been forced off. It hears that at once: by the next turn of the event loop somebody may have
// started the machine again, and this one stays off.
class ForcedOff : Platform::Reader {
public:
    ForcedOff(const VMRunStates& states, const QUuid& id) : m_states(states), m_id(id) {
        track([this] { return m_states.isStartAsked(m_id); });
    }
    explicit operator bool() const { return m_isTrue; }

private:
    void sourceChanged() override { m_isTrue |= !m_states.isStartAsked(m_id); }

    const VMRunStates& m_states;
    const QUuid m_id;
    bool m_isTrue = false;
};
} // namespace

// One start of a machine: what "start" means in one state or another, and then the way up. It lives in the frame of
// startMachine(), which awaits it: news and questions mustn't refer to it.
struct VMStudioViewModel::Private::Start {
    Private& m;
    const QUuid id;
    StartOptions options;
    bool hasEmptyDisk = false; // nothing was ever written to it
    VMStudioViewModel& studio = m.studio;
    Platform::Lifetime::Token lifetime() const { return m.lifetime(); }

    Operation fromRest();
    Operation join();
    Operation resumeAndShow();
    Operation show();
    Operation regretShutdown();

private:
    bool canShow() const;
    QCoro::Task<bool> setUp();                        // false: it boots later
    QCoro::Task<> askAbout(VMMemoryNotRestored kept); // what its options say from then on
    QCoro::Task<> prepareDisk();
    void diskHasGrown(const Growth& growth);
    QCoro::Task<> mustOwnNetworkDisks() const; // throws when another machine writes to one
    void warnOfMemory(const VMMachineSpec& machine) const;
    Operation boot();
    QCoro::Task<VMStartOutcome> launch(VMMachineSpec machine, bool isHeadless);
    QString losses(const VMStartOutcome& start) const; // what the machine has started without
};

// What "start" means for a machine, whatever it does now.
Operation VMStudioViewModel::startMachine(QUuid id, StartOptions options) {
    const QString name = requireMachine(id).name;
    if (m->isQuitting())
        throw Declined(vexoText("VexoVM is quitting: nothing starts any more.",
                                "VexoVM kapanıyor: artık hiçbir şey başlatılmaz."));
    // One that was forced off is about to be off: whoever starts it now wants it up after that.
    const VMRuntimeStatus now = engine(id).isForcedOff(id) ? runStates.withoutEngine(id) : status(id);
    if (facts(now.state).staysUp && now.isBurnerSession != options.burner)
        throw Platform::Error(
            options.burner ? vexoText("'{0}' itself is running, not a burner copy.",
                                      "'{0}' makinesinin kendisi çalışıyor, tek kullanımlık kopyası değil.", {name})
                           : vexoText("Only a burner copy of '{0}' is running.",
                                      "'{0}' makinesinin yalnızca tek kullanımlık kopyası çalışıyor.", {name}));
    Private::Start start{*m, id, options};
    switch (now.state) {
    case VMRunState::stopped:
    case VMRunState::hibernated:
    case VMRunState::error: co_return co_await start.fromRest();
    case VMRunState::starting:
    case VMRunState::installing: co_return co_await start.join();
    case VMRunState::running: co_return co_await start.show();
    case VMRunState::paused: co_return co_await start.resumeAndShow();
    case VMRunState::savingState: // it is about to be off
        throw Platform::Error("'" + name + "': " + vexoText(facts(now.state).labelEN, facts(now.state).labelTR));
    case VMRunState::stopping: co_return co_await start.regretShutdown();
    }
    Q_UNREACHABLE();
}

bool VMStudioViewModel::Private::Start::canShow() const {
    return !options.isInStack && !options.headless.value_or(false) && studio.onOpenConsoleWindow &&
           studio.runtimeController.virtualMachine(id);
}

Operation VMStudioViewModel::Private::Start::show() {
    if (canShow()) co_return co_await studio.openConsole(id);
    if (options.isInStack) co_return {};
    const QString text =
        vexoText("'{0}' is already running.", "'{0}' zaten çalışıyor.", {studio.requireMachine(id).name});
    if (studio.canBeAsked(options.by)) throw Platform::Error(text);
    co_return {text}; // a script wants it up, whoever was quicker
}

// Who sits there sees how far it is. Everybody else hears how it ends.
Operation VMStudioViewModel::Private::Start::join() {
    if (canShow()) co_return co_await studio.openConsole(id);
    const QString name = studio.requireMachine(id).name;
    const auto isAskedAbout = [this] { return m.questions.contains(id.toString()); };
    Platform::Changes news(m, [&] {
        (void)studio.status(id);
        (void)isAskedAbout();
    });
    const bool waits = options.isInStack || !studio.canBeAsked(options.by);
    while (waits && studio.isStarting(id) && !isAskedAbout()) co_await news;
    if (studio.isStarting(id)) {
        if (!waits) studio.desktop.activate(); // its question may stand behind other windows
        throw Refused(vexoText("'{0}' is already starting.", "'{0}' zaten başlatılıyor.", {name}),
                      {.machine = id, .holds = [&studio = studio, id = id] { return studio.isStarting(id); }});
    }
    const VMRuntimeStatus now = studio.status(id);
    if (!now.isLive()) throw Platform::Error(now.lastErrorMessage.value_or(isNotRunning(name)));
    co_return co_await show();
}

Operation VMStudioViewModel::Private::Start::resumeAndShow() {
    const VMRunStateFacts& paused = facts(VMRunState::paused);
    if (options.isInStack) throw Declined(vexoText(paused.labelEN, paused.labelTR)); // what somebody froze stays so
    co_await m.resume(id);
    // Its drive is still full, or somebody is forcing it off.
    if (const VMRuntimeStatus now = studio.status(id); now.state == VMRunState::paused)
        throw Platform::Error(
            now.lastErrorMessage.value_or("'" + studio.requireMachine(id).name +
                                          "': " + vexoText(facts(now.state).labelEN, facts(now.state).labelTR)));
    if (canShow()) co_return co_await studio.openConsole(id);
    co_return {};
}

// A script that restarts it must hear that it won't be up.
Operation VMStudioViewModel::Private::Start::regretShutdown() {
    const bool isShown = canShow(); // also the way back to a guest that stays up
    if (isShown) co_await studio.openConsole(id);
    if (!isShown && !options.isInStack) co_await studio.offerToForceOff(id, options.by);
    if (!isShown && !options.isInStack) throw Declined();
    throw Declined(vexoText("'{0}' is still shutting down", "'{0}' hâlâ kapanıyor", {studio.requireMachine(id).name}));
}

Operation VMStudioViewModel::Private::Start::fromRest() {
    const QString name = studio.requireMachine(id).name;
    const bool mustEndFirst = studio.engine(id).isForcedOff(id);
    if (studio.isUnfinished(id) && !co_await setUp())
        co_return {.text =
                       vexoText("'{0}' boots as soon as it is set up.", "'{0}' hazır olur olmaz başlatılacak.", {name}),
                   .goesOn = true};
    studio.news.closeIf([this](const VMNews& news) { // of old, but for what still offers its remedy
        return news.kind == VMNews::problem && news.machine == id && !news.action;
    });
    studio.runStates.startAsked(id, options.burner);
    const ForcedOff isForcedOff(studio.runStates, id);
    const auto started = m.atExit([&] {
        if (!isForcedOff) studio.runStates.startEnded(id);
    });

    if (mustEndFirst) co_await studio.engine(id).forceStop(id);
    co_await m.followBeforeStart(id, options.by);
    co_await studio.confirmFirstStart(id, options.by);
    co_await studio.authorizeLockedVMIfNeeded(
        id, vexoText("Boot locked VM '{0}'", "Kilitli '{0}' makinesi için: Başlat", {studio.requireMachine(id).name}),
        options.by, true);
    co_await studio.confirmHostStorageBeforeBoot(id, options.by); // which asks whether its drive answers
    co_await studio.confirmCutOffDisks(id, options.by, true);
    // What was answered above isn't asked again when only the memory doesn't come back.
    for (QString lostMemory;;) {
        co_await studio.disks().renewForeignFirmware(id, options.givesUpMemory);
        if (!options.burner) co_await prepareDisk();
        co_await studio.hostIsKnown();
        if (!options.burner) co_await mustOwnNetworkDisks(); // nothing waits between this and the engine
        if (isForcedOff) throw Declined();
        std::optional<VMMemoryNotRestored> kept;
        try {
            Outcome outcome = co_await boot();
            if (!lostMemory.isEmpty())
                outcome.text = vexoText("'{0}' booted afresh, without its saved memory: {1}",
                                        "'{0}' kayıtlı belleği olmadan baştan başlatıldı: {1}", {name, lostMemory});
            co_return outcome;
        } catch (const std::exception& error) {
            if (isForcedOff) throw Declined(); // whoever did that has no failure to hear of
            studio.logger.error(QStringLiteral("Failed to start VM '%1': %2").arg(name, Platform::errorText(error)),
                                "vm");
            const auto* failure = dynamic_cast<const QEMUEngineError*>(&error);
            if (const auto* memory = dynamic_cast<const VMMemoryNotRestored*>(&error))
                kept.emplace(*memory);
            else if (!studio.canBeAsked(options.by) || !failure ||
                     failure->kind != QEMUEngineError::Kind::qemuNotInstalled)
                throw;
        }
        if (!kept) throw co_await presentMissingQEMUAlert(studio, false, name, studio.requireMachine(id).architecture);
        co_await askAbout(*kept);
        if (options.by == Asker::confirmedLink) lostMemory = kept->why;
    }
}

// A memory that doesn't come back is given up, or gets what other programs need, only by whoever wants just this
// machine, and has said so or is asked.
QCoro::Task<> VMStudioViewModel::Private::Start::askAbout(VMMemoryNotRestored kept) {
    using enum VMMemoryNotRestored::Because;
    const QString name = studio.requireMachine(id).name;
    if (options.by == Asker::confirmedLink && kept.reason == unfit && !options.isInStack) {
        options.givesUpMemory = true;
        co_return;
    }
    QuestionAbout about{.machine = id, .by = options.by, .isBeforeStart = true, .refusal = kept.text()};
    if (options.by != Asker::person && kept.reason == unfitHere) // whoever has the other computer can go back to it
        about.refusal += u'\n' + vexoText("`rm {0}` deletes that saved memory.", "`rm {0}` o belleği siler.",
                                          {shellQuoted(studio.requireMachine(id).savedStatePath())});
    if (options.by != Asker::person && kept.reason == unfit)
        about.refusal += u'\n' + vexoText("`VexoVM --yes vexovm://start/{0}` boots it afresh, without that memory.",
                                          "`VexoVM --yes vexovm://start/{0}` onu bu bellek olmadan baştan başlatır.",
                                          {QString::fromLatin1(QUrl::toPercentEncoding(name))});
    if (options.isInStack) throw Refused(kept.text(), about);

    Platform::Alert alert;
    alert.style = Platform::Alert::Style::warning;
    alert.message = vexoText("'{0}' can't resume now", "'{0}' şu anda kaldığı yerden devam edemiyor", {name});
    alert.information = kept.text() + "\n\n" +
                        vexoText("Booting afresh loses that memory, and with it whatever wasn't saved "
                                 "inside the guest.",
                                 "Baştan başlatmak bu belleği ve misafirde kaydedilmemiş her şeyi siler.");
    if (kept.reason != passing) alert.information += u' ' + vexoText("Its disks are whole.", "Diskleri sağlam.");
    alert.buttons = {{.title = vexoText("Boot Afresh", "Baştan Başlat"), .destructive = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = kept.reason != passing}};
    if (kept.reason == passing)
        alert.buttons.prepend({.title = vexoText("Try Again", "Yeniden Dene"), .isDefault = true});
    if (kept.reason == hostLacksMemory) {
        alert.information += u' ' + vexoText("Resuming anyway may cost you other programs: the system ends them "
                                             "when it runs out of memory.",
                                             "Yine de sürdürmek başka programlara mal olabilir: sistem, belleği "
                                             "bitince onları sonlandırır.");
        alert.buttons.prepend({.title = vexoText("Resume Anyway", "Yine de Sürdür"), .destructive = true});
    }
    const qsizetype chosen = (co_await studio.ask(alert, about)).button + 2 - alert.buttons.size();
    if (chosen > 0) throw Declined();
    options.givesUpMemory = chosen == 0;
    options.mayExhaustHost = chosen < 0 && kept.reason == hostLacksMemory;
}

QCoro::Task<bool> VMStudioViewModel::Private::Start::setUp() {
    if (options.burner) studio.requireSetUp(id); // what follows changes the machine itself, and promises to boot it
    studio.updateMachine(id, [this](VMMachineSpec& machine) {
        if (!machine.pendingSetup) return;
        machine.pendingSetup->boot = true;
        machine.pendingSetup->headless = options.headless;
        machine.pendingSetup->unattended = options.by != Asker::person;
    });
    // The machines whose turn comes next don't wait for a download.
    if (options.by == Asker::launch && !studio.settingUpVMIDs.contains(id))
        Platform::spawn(studio.announced(m.finishSetup(id, options.by), id));
    if (studio.settingUpVMIDs.contains(id)) co_return false;
    const VMPendingSetup ordered = co_await m.completeSetup(id, options.by);
    if (!ordered.boot) throw Declined(); // somebody has wanted it off since
    options.headless = ordered.headless;
    co_return true;
}

Operation VMStudioViewModel::startAndShow(QUuid id, StartOptions options) {
    const Whereabouts asked(*this);
    const Outcome outcome = co_await startMachine(id, options);
    if (status(id).isHeadless) asked.leadTo(id, VMInspectorTab::serialConsole);
    co_return outcome;
}

// A machine that goes on from its saved memory needs its disk as it is.
QCoro::Task<> VMStudioViewModel::Private::Start::prepareDisk() {
    struct Disk {
        bool mayChange = false;
        Growth growth = {};
        bool isEmpty = false;
    };
    const auto grow = [&logger = studio.logger](const VMMachineClaim& claim, const VMMachineSpec& machine,
                                                const VMDiskWork& work) {
        SavedMemory(machine).bringBack(); // after a crash, ahead of the launch's own look
        if (machine.hasHibernatedState()) return Disk();
        const qint64 free = Platform::PromisedRoom::left(machine.bundlePath).value_or(0);
        try {
            const bool isEmpty = DiskAndAPFSSnapshotEngine::isBlank(machine.diskImagePath());
            return Disk{true, DiskAndAPFSSnapshotEngine::autoExpandDiskIfNeeded(claim, machine, free, work), isEmpty};
        } catch (const std::exception& error) { // it starts with the disk that it has
            logger.warn(QStringLiteral("The disk of %1 doesn't grow: %2").arg(machine.name, Platform::errorText(error)),
                        "disk");
            return Disk{true};
        }
    };
    bool mayChange = false;
    {
        const auto disk = co_await m.work.workOnFiles(id, VMMachineClaim::Use::running, grow);
        mayChange = disk.result.mayChange;
        hasEmptyDisk = disk.result.isEmpty;
        if (disk.result.growth.shouldExpand) diskHasGrown(disk.result.growth);
    }
    if (mayChange && studio.settings->autoSnapshotBeforeBoot) {
        const QString time = QDateTime::currentDateTimeUtc().toString("yyyy-MM-dd'T'HH:mm");
        co_await studio.announced(studio.snapshots().createSnapshot(id, "Auto Pre-Boot " + time,
                                                                    "Auto snapshot before boot",
                                                                    VMSnapshotOrigin::preBoot),
                                  id); // it starts without one too
    }
}

void VMStudioViewModel::Private::Start::diskHasGrown(const Growth& growth) {
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        setDiskSize(machine, growth.targetSizeGB);
        machine.pendingAutoGrowPartition = true;
    });
    studio.refreshDiskAndHibernationCache();
    const auto machine = studio.machine(id);
    if (!machine) return;
    const QString from = QString::number(growth.currentSizeGB), to = QString::number(growth.targetSizeGB),
                  ceiling = QString::number(machine->maxAutoExpandDiskGB);
    studio.tell(vexoText("Auto-Expanded '{0}' virtual disk: {1} GB → {2} GB (thin sparse, ceiling {3} GB).",
                         "'{0}' sanal diski otomatik büyütüldü: {1} GB → {2} GB (ince/seyrek, tavan {3} GB).",
                         {machine->name, from, to, ceiling}),
                id);
}

// The address of a network disk that both write to; none when there isn't any.
static QString sharedNetworkDisk(const VMMachineSpec& one, const VMMachineSpec& other) {
    for (const VMNetworkBlockDisk& disk : one.nbdDisks)
        for (const VMNetworkBlockDisk& its : other.nbdDisks)
            if (!disk.readOnly && !its.readOnly && disk.isSameAs(its)) return its.nbdURL.trimmed();
    return {};
}

// A disk in the network belongs to one guest that writes to it, as a file does. One that is hibernated still has parts
// of its file systems in memory, of which a studio that was just launched may not know yet.
QCoro::Task<> VMStudioViewModel::Private::Start::mustOwnNetworkDisks() const {
    const VMMachineSpec machine = studio.requireMachine(id);
    QList<VMMachineSpec> others = *studio.machines;
    others.removeIf(
        [&](const VMMachineSpec& other) { return other.id == id || sharedNetworkDisk(machine, other).isEmpty(); });
    if (others.isEmpty()) co_return;
    const auto hibernated = co_await Platform::inBackground([others] {
        QHash<QUuid, bool> known;
        for (const VMMachineSpec& other : others)
            if (Platform::driveAnswers(QFileInfo(other.bundlePath).path(), Platform::untilDisksSpin))
                if (const auto hasMemory = hasMemoryOnDisk(other)) known[other.id] = *hasMemory;
        return known;
    });
    for (const VMMachineSpec& other : std::as_const(others)) {
        const bool runs = studio.engine(other.id).isRunning(other.id) && !studio.status(other.id).isBurnerSession;
        const bool wentHibernated = studio.runStates.hasSavedMemory(other.id); // with its drive, and comes back so
        if (!runs && !hibernated.value(other.id, wentHibernated)) continue;
        throw Platform::Error(
            vexoText("'{0}' is using the disk {1}. Two machines that write to one disk destroy what is on it: "
                     "remove it from one of them, or attach it read-only.",
                     "'{0}' şu diski kullanıyor: {1}. Aynı diske yazan iki makine üzerindekileri bozar: diski "
                     "birinden kaldırın ya da salt okunur bağlayın.",
                     {other.name, sharedNetworkDisk(machine, other)}));
    }
}

void VMStudioViewModel::Private::Start::warnOfMemory(const VMMachineSpec& machine) const {
    const qint64 total = studio.allocatedRunningRAMGB(); // this one's too, which is starting
    if (total <= studio.hostCapabilities->recommendedMaxMemoryGB()) return;
    const QString wanted = QString::number(total), host = QString::number(studio.hostCapabilities->hostMemoryGB());
    studio.note(vexoText("Heads up: Running VMs now allocate {0} GB of {1} GB memory.",
                         "Uyarı: Çalışan VM'ler toplam {0} GB / {1} GB bellek kullanıyor.", {wanted, host}),
                machine.id);
}

QString VMStudioViewModel::Private::Start::losses(const VMStartOutcome& start) const {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString name = machine.name;
    QStringList losses;
    if (hasEmptyDisk && !machine.isoInstallerPath && !machine.linuxKernelPath && machine.extraDisks.isEmpty() &&
        machine.nbdDisks.isEmpty()) // all that the firmware has to say about it is "Shell>"
        losses << vexoText("The disk of '{0}' is empty, and no installer is attached. Attach one in 'Storage & ISO', "
                           "or delete the machine and choose an image in 'New VM'.",
                           "'{0}' diski boş ve kurulum diski takılı değil. 'Diskler & ISO' bölümünden bir tane takın "
                           "ya da makineyi silip 'Yeni VM' ile bir imaj seçin.",
                           {name});
    if (const QString disks = start.missingDisks.join(", "); !disks.isEmpty())
        losses << vexoText("Started '{0}' without these disks, which can't be reached: {1}",
                           "'{0}' erişilemeyen şu diskler olmadan başlatıldı: {1}", {name, disks});
    if (!start.allowBridges.isEmpty())
        losses << MachineNetwork::howToAllowBridges(start.allowBridges);
    else if (start.lacksBridge)
        losses << vexoText("Started '{0}' without its bridge, which isn't there: others in the network can't reach it "
                           "as usual. Bring the bridge up and start it again.",
                           "'{0}', köprüsü bulunamadığı için onsuz başlatıldı: ağdakiler ona her zamanki gibi "
                           "ulaşamaz. Köprüyü etkinleştirip yeniden başlatın.",
                           {name});
    if (start.acceleration == Platform::Acceleration::denied)
        losses << vexoText(
            "'{0}' runs many times slower than it could, because you may not use KVM. Run `sudo usermod -aG kvm "
            "$USER`, log out and in again, and restart it.",
            "KVM kullanma izniniz olmadığı için '{0}' olabileceğinden kat kat yavaş çalışıyor. `sudo usermod -aG kvm "
            "$USER` komutunu çalıştırın, oturumu kapatıp açın ve makineyi yeniden başlatın.",
            {name});
    if (start.acceleration == Platform::Acceleration::busy)
        losses << vexoText(
            "'{0}' runs many times slower than it could, because another hypervisor uses the processor's "
            "virtualization. Quit that one and restart '{1}'.",
            "Başka bir sanallaştırma programı işlemcinin sanallaştırmasını kullandığı için '{0}' olabileceğinden kat "
            "kat yavaş çalışıyor. O programı kapatıp '{1}' makinesini yeniden başlatın.",
            {name, name});
    if (start.goesOnEmulated)
        losses << vexoText("'{0}' was hibernated without KVM, so it goes on slowly. It is fast again once you shut it "
                           "down and start it.",
                           "'{0}' KVM olmadan hazırda bekletildiği için yavaş devam ediyor. Kapatıp başlattığınızda "
                           "yeniden hızlı olur.",
                           {name});
    return losses.join(u'\n');
}

QCoro::Task<VMStartOutcome> VMStudioViewModel::Private::Start::launch(VMMachineSpec machine, bool isHeadless) {
    const bool copies = options.burner && !studio.hostCapabilities->storageSharesBlocks;
    const auto progress = m.work.showProgress(
        copies ? vexoText("Copying the disks of '{0}'…", "'{0}' diskleri kopyalanıyor…", {machine.name}) : QString(),
        machine.id);
    const VMDiskWork copying = progress.diskWork();
    VMEngine& engine = studio.engine(machine.id);
    // Only a copy is given up by that: quitting ends the others in its own way, which saves their memory.
    const std::stop_callback cancelled(options.burner ? copying.stop : std::stop_token(),
                                       [&engine, id = id] { Platform::spawn(engine.forceStop(id)); });
    co_return co_await engine.start(machine, {.burner = options.burner,
                                              .headless = isHeadless,
                                              .restoreHibernationIfPresent = !options.givesUpMemory,
                                              .mayExhaustHost = options.mayExhaustHost,
                                              .copyProgress = copying.progress});
}

// Its memory was saved while it shut down, as when the host is restarted. It ends that first, and nobody is there to
// start it again. Who sits there sees it, and one that is still up after a while has thought better of it.
static QCoro::Task<> startOnceOff(VMStudioViewModel& studio, QUuid id, VMStudioViewModel::StartOptions options) {
    const QDeadlineTimer longestShutdown(std::chrono::minutes(10));
    const auto state = [&] { return studio.status(id).state; };
    Platform::Changes news(studio, [&] { (void)state(); });
    while (state() == VMRunState::running || state() == VMRunState::starting) co_await news;
    // Somebody who wants it off has asked it to shut down, paused it or saved its memory.
    if (state() == VMRunState::stopped && !longestShutdown.hasExpired() && !studio.work().quitting().stop_requested())
        co_await studio.announced(studio.startMachine(id, options), id);
}

Operation VMStudioViewModel::Private::Start::boot() {
    VMMachineSpec machine = studio.requireMachine(id);
    if (m.isQuitting()) throw Declined();
    machine.retinaHiDPI = m.isShownHiDPI(machine);
    const bool cantOpenWindow = !studio.abilities(machine).consoleWindow && !Platform::hasDisplay(); // QEMU's own
    const bool isHeadless = cantOpenWindow || options.headless.value_or(machine.headlessByDefault);
    warnOfMemory(machine);
    studio.events.machineWillStart.post(machine, options.by);

    const ForcedOff isForcedOff(studio.runStates, id);
    const VMStartOutcome start = co_await launch(machine, isHeadless);
    if (start.hasResumed) studio.events.guestHasResumed.post(id);
    if (start.endsShutdown && options.by != Asker::person && !isForcedOff)
        Platform::spawn(startOnceOff(studio, id, options));
    if (!options.burner)
        studio.updateMachine(id, [](VMMachineSpec& machine) { machine.lastBootedAt = Platform::currentSecond(); });
    const QString name = machine.name;
    Outcome outcome;
    if (isHeadless || !studio.desktop.isSeen())
        outcome.text = vexoText("'{0}' booted in Headless Server Mode (Serial TTY active).",
                                "'{0}' Headless Sunucu Modunda başlatıldı (Seri TTY aktif).", {name});
    if (!studio.abilities(machine).consoleWindow) {
        const QString accelerator = start.acceleration == Platform::Acceleration::available ? "KVM" : "TCG";
        outcome.text = vexoText("Launched '{0}' via Hybrid QEMU x86_64 {1} Engine.",
                                "'{0}' Hibrit QEMU x86_64 {1} Motoru ile başlatıldı.", {name, accelerator});
    } else if (!isHeadless && studio.onOpenConsoleWindow) {
        studio.onOpenConsoleWindow(id);
    }
    if (!start.missingDisks.isEmpty()) studio.refreshDiskAndHibernationCache(); // the machine's page names them too
    const QString folders = start.whyFoldersAreMissing(name), others = losses(start);
    if (!folders.isEmpty()) tellOfMissingFolders(studio, id, folders);
    if (!others.isEmpty()) studio.warn(others, id);
    outcome.lacks = QStringList{folders, others}.join(u'\n').trimmed();
    studio.publishTelemetry();
    co_return outcome;
}
