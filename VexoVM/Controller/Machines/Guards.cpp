// What stands between a person and an operation that would hurt a machine.
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Machines/MemoryLoss.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Host/HostStorageHealth.h"
#include "VexoVMCore/Host/HostVirtualizationProbe.h"

// Holds back an operation or a start until the machine's state allows it and whoever asked agrees.
// A guard that returns lets its caller go on; one that throws ends the operation, with Declined
// for a refusal. Changes to disks or hardware pass through ensureAtRest, which deals with a
// running machine and with saved memory, and then through the lock. The other guards stand before
// a start: a machine that came by a link, disks that were cut off, too little room. Slow looks at
// drives run in the background, so records and states are read again afterwards.
QCoro::Task<> VMStudioViewModel::guardMutationAllowed(QUuid id, MutationGuard guard) {
    co_await m->ensureAtRest(id, guard);
    // An empty title means that the operation needs no unlocking here. The lock comes second, so
    // nobody is asked to unlock a machine that is then refused for running.
    if (!guard.lockedTitle.isEmpty()) co_await authorizeLockedVMIfNeeded(id, guard.lockedTitle, guard.by);
}

// Whoever wrote the link chose what is in there, and could follow it with another one that starts it.
QCoro::Task<> VMStudioViewModel::confirmFirstStart(QUuid id, Asker by) {
    const VMMachineSpec machine = requireMachine(id);
    if (!machine.cameByLink) co_return;
    const QString name = machine.name;
    // A confirmedLink has had its answer already: the question is skipped, but the mark is still
    // cleared below.
    if (by != Asker::confirmedLink) {
        const Platform::Alert question = confirmation(
            vexoText("Start '{0}' for the first time?", "'{0}' ilk kez başlatılsın mı?", {name}),
            vexoText("It came by a link, perhaps one on a web page. Start it only if you trust its source.",
                     "Bir bağlantıyla, belki bir web sayfasından geldi. Yalnızca kaynağına güveniyorsanız "
                     "başlatın."),
            vexoText("Start", "Başlat"));
        const Platform::AlertAnswer answer = co_await askWhoClicked(
            *this, question,
            {.machine = id,
             .by = by,
             .isBeforeStart = true,
             .refusal = vexoText("'{0}' came by a link — start it on the computer the first time.",
                                 "'{0}' bir bağlantıyla geldi — ilk kez bilgisayarda başlatın.", {name})});
        // Button 0 is Start. With any other answer the mark stays, and the next attempt asks
        // again.
        if (answer.button != 0) throw Declined();
    }
    // Cleared only after consent, which lets later starts return at the check above.
    updateMachine(id, [](VMMachineSpec& record) { record.cameByLink = false; });
}

// Only builds the text, which serves both as part of the question and as the refusal for someone
// who can't be asked.
QString diskIsCutOff(const QString& name, const QStringList& disks) {
    return vexoText("A part of '{0}' is missing, as after a copy that was cut off: {1}. Copy it here again.",
                    "'{0}' makinesinin bir bölümü eksik, kopyalama yarıda kalmış olabilir: {1}. Yeniden kopyalayın.",
                    {name, disks.join(", ")});
}

// Grown to its former size, a guest would mount it, with zeros in its files.
QCoro::Task<> VMStudioViewModel::confirmCutOffDisks(QUuid id, Asker by, bool isBeforeStart) {
    const auto look = [machine = requireMachine(id)] {
        // fitToCutOffDisks changes the record it is given. It gets a copy, so the machine's own
        // record stays as it is until the question is answered.
        VMMachineSpec left = machine;
        const QStringList disks = DiskAndAPFSSnapshotEngine::fitToCutOffDisks(left);
        return std::pair(disks, left);
    };
    const auto [disks, left] = co_await Platform::inBackground(look);
    if (disks.isEmpty()) co_return;
    const QString problem = diskIsCutOff(left.name, disks);
    co_await confirmLoss(
        vexoText("Go on with what is left of '{0}'?", "'{0}' makinesinden kalanla devam edilsin mi?", {left.name}),
        problem + u' ' +
            vexoText("Its guest may damage what could still be saved.",
                     "Misafir sistem, hâlâ kurtarılabilecek olanlara zarar verebilir."),
        vexoText("Use What Is Left", "Kalanı Kullan"),
        {.machine = id, .by = by, .isBeforeStart = isBeforeStart, .refusal = problem});
    // Takes over just the fields that describe disks. Writing back all of left would undo other
    // changes made while the question stood. The capture is spelled out because left is a
    // structured binding, which a lambda couldn't capture plainly before C++20.
    updateMachine(id, [&left = left](VMMachineSpec& machine) {
        machine.diskSizeGB = left.diskSizeGB;
        machine.extraDisks = left.extraDisks;
        machine.diskBytes = left.diskBytes;
        // Left on, it could grow the disk again, which is what fitting the record to the shorter
        // files avoids.
        machine.autoExpandDisk = false;
    });
}

// The words for a guard that brings none of its own in savedMemory. The detail opens the question,
// so the person reads which operation is waiting.
static VMStudioViewModel::SavedMemoryQuestion usualSavedMemoryQuestion(const QString& name, const QString& detail) {
    return {.question = detail + u' ' +
                        vexoText("Changing disk or hardware layout invalidates the saved RAM hibernation snapshot. "
                                 "Discard the saved RAM state and continue now?",
                                 "Disk veya donanım düzenini değiştirmek kayıtlı RAM durumunu geçersiz kılar. Kayıtlı "
                                 "RAM durumunu temizleyip işleme devam etmek ister misiniz?"),
            .discard = vexoText("Discard Saved RAM & Continue", "RAM Durumunu Temizle ve Devam Et"),
            .declined = vexoText(
                "Action cancelled — resume & shut down '{0}' or discard saved RAM first.",
                "İşlem iptal edildi — önce '{0}' makinesini açıp kapatabilir veya kayıtlı RAM'i temizleyebilirsiniz.",
                {name})};
}

// For operations that saved memory doesn't hinder, or that ask about it later. The guard is a
// copy, so the caller's keeps its setting. The lock is not asked for here.
QCoro::Task<> VMStudioViewModel::ensureStopped(QUuid id, MutationGuard guard) {
    guard.blockHibernated = false;
    co_await m->ensureAtRest(id, guard);
}

// Returns only if the machine is inactive and, with blockHibernated set, has no saved memory left.
// Someone who picks the shutdown is declined as well, and has to ask for the operation again
// afterwards.
QCoro::Task<> VMStudioViewModel::Private::ensureAtRest(QUuid id, MutationGuard guard) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString name = machine.name, detail = guard.detail;
    if (guard.blockHibernated && !facts(studio.status(id).state).isActive) {
        // Its files decide: right after the launch they may not have been looked at.
        const auto look = [](const VMMachineSpec& machine) {
            // The drive has to answer before the files are looked at, so that silence isn't taken
            // for an absence of saved memory.
            Platform::mustAnswer(machine.bundlePath);
            return hasMemoryOnDisk(machine);
        };
        // An empty result says neither yes nor no, and leaves runStates as it was.
        if (const auto hasMemory = co_await Platform::inBackground(look, machine))
            studio.runStates.filesSay(id, *hasMemory);
    }
    // A machine whose start has failed may have one too.
    const auto hasSavedMemory = [&] { return studio.runStates.hasSavedMemory(id); };
    // Read only after the look in the background, during which the machine may have been started.
    const VMRunState state = studio.status(id).state;
    QuestionAbout about{.machine = id, .by = guard.by, .refusal = detail};
    Platform::Alert alert;

    if (state == VMRunState::stopping && guard.by == Asker::person) {
        co_await studio.offerToForceOff(id);
        throw Declined(); // whoever wants it gone still has to say that
    }
    if (facts(state).isActive) {
        alert.message = guard.title;
        alert.information = detail;
        // An active machine that isn't live can't be shut down in an orderly way, so its alert
        // offers just OK.
        const bool canShutDown = studio.status(id).isLive();
        const QString leave = canShutDown ? vexoText("Cancel", "Vazgeç") : vexoText("OK", "Tamam");
        alert.buttons = {{.title = leave, .cancels = true, .isDefault = true}};
        if (canShutDown) alert.buttons.append({.title = vexoText("Shut Down VM", "VM'i Düzenli Kapat")});
        // The question makes sense only while the machine is active; once it has stopped, there is
        // nothing left to shut down.
        about.holds = [this, id] { return facts(studio.status(id).state).isActive; };
        const Platform::AlertAnswer answer = co_await studio.ask(alert, about);
        // Button 1 exists only if canShutDown added it, so no second check is needed here.
        if (answer.button == 1) co_await studio.gracefulShutdown(id);
        throw Declined(); // the question has told why
    }
    if (!guard.blockHibernated || !hasSavedMemory()) co_return;

    alert.style = Platform::Alert::Style::warning;
    alert.message = vexoText("'{0}' Has a Saved RAM State", "'{0}' Hazırda Bekliyor (RAM Kayıtlı)", {name});
    const SavedMemoryQuestion words = guard.savedMemory.value_or(usualSavedMemoryQuestion(name, detail));
    alert.information = words.question + "\n\n" + memoryLossWarning();
    // The order differs from the alert above: here button 0 discards. Cancel is the default, so
    // pressing Return doesn't erase the memory.
    alert.buttons = {{.title = words.discard, .destructive = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = true}};
    // Two things can make this question pointless: the memory is gone, or the machine has been
    // resumed.
    about.holds = [this, id] {
        return studio.runStates.hasSavedMemory(id) && !facts(studio.status(id).state).isActive;
    };
    about.refusal = words.declined;
    const Platform::AlertAnswer answer = co_await studio.ask(alert, about);
    if (answer.button != 0) throw Declined(words.declined);
    // Discarding waits, and the machine can change meanwhile. The state is therefore checked once
    // more, and the operation fails with its own detail if the machine became active or still has
    // saved memory.
    studio.tell((co_await studio.snapshots().discardHibernatedState(id)).text, id);
    if (facts(studio.status(id).state).isActive || hasSavedMemory()) throw Platform::Error(detail);
}

// Takes two measurements: the storage folder's free bytes only refresh the figure in
// hostCapabilities, while the room on the machine's own drive decides about the warning.
QCoro::Task<> VMStudioViewModel::confirmHostStorageBeforeBoot(QUuid id, Asker by) {
    const auto inStorage =
        co_await Platform::inBackground(HostVirtualizationProbe::sampleLiveTelemetry, settings->vmStorageRootPath);
    hostCapabilities.change([&](auto& host) { host.storageFreeBytes = inStorage.storageFreeBytes; });
    // A machine stays on its drive when the storage folder changes.
    const auto look = [](const VMMachineSpec& machine) -> std::optional<qint64> {
        const QString& folder = machine.bundlePath;
        if (!Platform::driveAnswers(folder, Platform::untilDisksSpin))
            throw Platform::Error(vexoText("'{0}' can't start: the drive with {1} doesn't answer.",
                                           "'{0}' başlatılamıyor: {1} klasörünün sürücüsü yanıt vermiyor.",
                                           {machine.name, folder}));
        // This is the room left after what is promised, not the plain free space that the storage
        // folder's figure shows.
        return Platform::PromisedRoom::left(folder);
    };
    const std::optional<qint64> free = co_await Platform::inBackground(look, requireMachine(id));
    // Fetched again because the record may have changed during the look.
    const VMMachineSpec machine = requireMachine(id);
    // Without a figure there is nothing to judge, and the start goes on without a warning.
    if (!free) co_return;

    const bool isInstalling = machine.isoInstallerPath && !machine.isoInstallerPath->isEmpty();
    // On a full drive free is 0 and known becomes 1, so the drive is still judged as nearly full.
    // The texts use free itself and show the true 0.
    const qint64 known = qMax(*free, 1); // 0 would mean that there is no figure
    if (!HostStorageHealth::shouldWarnBeforeBoot(known, isInstalling)) co_return;
    const bool isCritical = HostStorageHealth::evaluate(known).level == HostStorageHealth::Level::critical;

    const QString name = machine.name, left = VexoByteFormatter::format(*free);
    Platform::Alert alert;
    alert.style = isCritical ? Platform::Alert::Style::critical : Platform::Alert::Style::warning;
    alert.message = isCritical ? vexoText("Critically Low Host SSD Space ({0} free)",
                                          "Ana Makinede SSD Alanı Kritik Düzeyde Az ({0} boş)", {left})
                               : vexoText("Low Host SSD Space for OS Installation ({0} free)",
                                          "İşletim Sistemi Kurulumu İçin Ana Makinede SSD Alanı Az ({0} boş)", {left});
    // Who can't be asked couldn't overrule a refusal either, and QEMU pauses a guest whose disk finds no room.
    if (!canBeAsked(by)) {
        // Returns after the warning, so the start goes ahead; only someone who can be asked gets
        // the chance to stop it.
        warn({.text =
                  vexoText("'{0}' starts with only {1} free on its drive. It pauses when that is used up.",
                           "'{0}' sürücüsünde yalnızca {1} boş alanla başlıyor. Alan bitince duraklar.", {name, left}),
              .machine = id,
              .holds = whileUp(*this, id)});
        co_return;
    }
    alert.information = vexoText(
        "VexoVM virtual disks grow dynamically as data is written. Installing or running '{0}' with only {1} free on "
        "the host's SSD can trigger disk-full I/O errors (`Read-only file system` during Ubuntu/Linux `dracut` or "
        "package installs).\n\nFree at least 20–25 GB on the host's SSD first for a smooth installation, or reclaim "
        "unused blocks from stopped VMs.",
        "VexoVM sanal diskleri veri yazıldıkça büyür. '{0}' makinesini ana makinenin SSD'sinde yalnızca {1} boş alan "
        "varken kurmak veya çalıştırmak, disk dolu G/Ç hatalarına yol açabilir (Ubuntu/Linux `dracut` veya paket "
        "kurulumlarında `Read-only file system`).\n\nSorunsuz bir kurulum için önce ana makinenin SSD'sinde en az "
        "20–25 GB yer açın veya durmuş VM'lerin kullanılmayan bloklarını geri kazanın.",
        {name, left});
    // The answers below go by position: 0 cancels, 1 boots, and 2 reclaims space.
    alert.buttons = {{.title = vexoText("Cancel Boot", "Başlatmayı İptal Et"), .cancels = true},
                     {.title = vexoText("Boot Anyway", "Yine de Başlat")},
                     {.title = vexoText("Reclaim Stopped VM SSD Space", "Durmuş VM'lerin SSD Alanını Geri Kazan")}};
    const Platform::AlertAnswer answer = co_await ask(alert, {.machine = id, .by = by, .isBeforeStart = true});
    if (answer.button == 0)
        throw Declined(vexoText(
            "Boot paused — free up host SSD space (currently {0} free) and try again.",
            "Başlatma duraklatıldı — ana makinenin SSD'sinde yer açıp (şu an {0} boş) yeniden deneyin.", {left}));
    if (answer.button == 1) co_return;
    // Not awaited, because this start has to end before its machine counts as stopped. The
    // lifetime token is checked first, as the studio may be gone when the main thread gets to it.
    Platform::onMainThread([this, alive = lifetime()] { // when this machine is at rest again, and compacted too
        if (alive) Platform::spawn(announced(disks().compactAllStoppedMachines()));
    });
    // Reclaiming ends this start as well. The compaction doesn't resume it, so the machine has to
    // be started again.
    throw Declined();
}
