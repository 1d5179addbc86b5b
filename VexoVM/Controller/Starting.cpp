// What lies between "Start" and a running machine.
#include "VexoVM/Controller/Studio.h"

using Growth = DiskAndAPFSSnapshotEngine::AutoExpandDiskDecision;

// Runs the questions first, then the disk work, then boot(), and stops quietly at the first no.
// The view model may be gone after any co_await, so `alive`, taken before the first of them, is
// looked at before members are used again.
QCoro::Task<> VMStudioViewModel::startMachine(QUuid id, StartOptions options) {
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    const auto asked = machine(id);
    if (!asked || m->quitting.stop_requested()) co_return;
    // An id in startingVMIDs counts like a running machine: while a question below still stands,
    // the state isn't active yet, and a second Start must not begin another boot.
    if (facts(status(id).state).isActive || m->startingVMIDs.contains(id)) {
        // Also the way back to a guest that doesn't shut down though it was asked to.
        if (!options.burner && !options.headless.value_or(false) && onOpenConsoleWindow &&
            runtimeController.virtualMachine(id)) {
            onOpenConsoleWindow(id);
            co_return;
        }
        // Reached when no console was opened above, for instance because the start was asked for
        // as headless.
        if (status(id).state == VMRunState::stopping) {
            co_await m->offerToForceOff(id, asked->name);
            co_return;
        }
        errorBanner = vexoText("'" + asked->name + "' is already running.", "'" + asked->name + "' zaten çalışıyor.");
        co_return;
    }
    // No co_await lies between the check above and this insertion, so two calls can't both pass.
    // The guard takes the id out again on every way out, also after an exception, and leaves the
    // set alone if the view model is gone.
    m->startingVMIDs.insert(id);
    const auto started = qScopeGuard([this, alive, id] {
        if (alive) m->startingVMIDs.remove(id);
    });

    const bool isAuthorized = co_await authorizeLockedVMIfNeeded(id, QStringLiteral("Boot"), QStringLiteral("Başlat"));
    if (!alive || !isAuthorized) co_return;
    const bool hasRoom = co_await confirmHostStorageBeforeBoot(id);
    if (!alive || !hasRoom) co_return;
    // A burner start goes without prepareDisk(): the disk isn't grown and no snapshot is made
    // before it.
    if (!options.burner) {
        const bool isReady = co_await m->prepareDisk(id);
        if (!alive || !isReady) co_return;
    }
    // C++ allows no co_await in a catch block, so this flag carries the case out to the alert
    // after it.
    bool lacksQEMU = false;
    try {
        co_await m->hostIsKnown();
        if (alive) co_await m->boot(id, options);
    } catch (const std::exception& error) {
        if (!alive) co_return;
        // The cast gives null for other types of error, which then show in the banner. A missing
        // QEMU is logged too, but gets the alert instead of the banner.
        const auto* failure = dynamic_cast<const QEMUEngineError*>(&error);
        lacksQEMU = failure && failure->kind == QEMUEngineError::Kind::qemuNotInstalled;
        if (!lacksQEMU) errorBanner = Platform::errorText(error);
        logger.error(QStringLiteral("Failed to start VM '%1': %2").arg(asked->name, Platform::errorText(error)),
                     QStringLiteral("vm"));
    }
    if (lacksQEMU) co_await m->presentMissingQEMUAlert(false, asked->name);
}

// A guest may ignore its power button, and it may have no console that leads to it.
QCoro::Task<> VMStudioViewModel::Private::offerToForceOff(QUuid id, QString name) {
    const auto alive = lifetime.token();
    Platform::Alert alert;
    alert.style = Platform::Alert::Style::warning;
    alert.message = vexoText("'" + name + "' is still shutting down", "'" + name + "' hâlâ kapanıyor");
    alert.information = vexoText("Forcing it off is like pulling the plug: what the guest hasn't saved is lost.",
                                 "Zorla kapatmak fişi çekmek gibidir: misafirin kaydetmediği her şey kaybolur.");
    // The answer is the button's index: 0 keeps waiting, 1 forces off. Whoever reorders these must
    // change the comparison below.
    alert.buttons = {{.title = vexoText("Keep Waiting", "Beklemeye Devam Et"), .cancels = true, .isDefault = true},
                     {.title = vexoText("Force Off", "Zorla Kapat"), .destructive = true}};
    const Platform::AlertAnswer answer = co_await studio.desktop.ask(alert);
    // Looked at again, since the guest may have finished shutting down, or have been started anew,
    // while the question stood.
    if (alive && answer.button == 1 && studio.status(id).state == VMRunState::stopping) co_await studio.forceStop(id);
}

// A machine that goes on from its saved memory needs its disk as it is.
QCoro::Task<bool> VMStudioViewModel::Private::prepareDisk(QUuid id) {
    // False ends the start: when workOnFiles() gives nothing, or when the view model has gone. A
    // disk that fails to grow doesn't count as a reason.
    const auto alive = lifetime.token();
    struct Disk {
        bool mayChange = false;
        Growth growth = {};
    };
    const auto grow = [free = studio.hostCapabilities->storageFreeBytes,
                       &logger = studio.logger](const VMMachineClaim& claim, const VMMachineSpec& machine, VMDiskWork) {
        // mayChange stays false here, which also keeps the snapshot below from being made.
        if (machine.hasHibernatedState()) return Disk();
        try {
            return Disk{true, DiskAndAPFSSnapshotEngine::autoExpandDiskIfNeeded(claim, machine, free)};
        } catch (const std::exception& error) { // it starts with the disk that it has
            logger.warn(QStringLiteral("The disk of %1 doesn't grow: %2").arg(machine.name, Platform::errorText(error)),
                        QStringLiteral("disk"));
            return Disk{true};
        }
    };
    bool mayChange = false;
    {
        // `disk` ends with this block, before a snapshot is asked for. Only mayChange is carried
        // over.
        const auto disk = co_await workOnFiles(id, VMMachineClaim::Use::running, grow);
        if (!disk) co_return false;
        mayChange = disk->result.mayChange;
        if (disk->result.growth.shouldExpand) diskHasGrown(id, disk->result.growth);
    }
    // Comes after the growth, so the snapshot is of the disk at its new size. The label's time is
    // in UTC and goes down to minutes: two boots within one minute give the same label.
    if (mayChange && studio.settings->autoSnapshotBeforeBoot) {
        const QString time = QDateTime::currentDateTimeUtc().toString(QStringLiteral("yyyy-MM-dd'T'HH:mm"));
        co_await studio.createSnapshot(id, QStringLiteral("Auto Pre-Boot ") + time,
                                       QStringLiteral("Auto snapshot before boot"));
    }
    co_return bool(alive);
}

// Brings the record up to the new size first; the refresh and the banner come after it.
void VMStudioViewModel::Private::diskHasGrown(const QUuid& id, const Growth& growth) {
    studio.updateMachine(id, [&](VMMachineSpec& machine) { setDiskSize(machine, growth.targetSizeGB); });
    // A larger virtual disk doesn't enlarge the partition inside it, so the id is kept for that
    // step.
    studio.pendingAutoGrowPartitionVMIDs.insert(id);
    studio.refreshDiskAndHibernationCache();
    const auto machine = studio.machine(id);
    if (!machine) return;
    const QString from = QString::number(growth.currentSizeGB), to = QString::number(growth.targetSizeGB),
                  ceiling = QString::number(machine->maxAutoExpandDiskGB);
    studio.statusBanner = vexoText("Auto-Expanded '" + machine->name + "' virtual disk: " + from + " GB → " + to +
                                       " GB (APFS thin sparse, ceiling " + ceiling + " GB).",
                                   "'" + machine->name + "' sanal diski otomatik büyütüldü: " + from + " GB → " + to +
                                       " GB (APFS ince/seyrek, tavan " + ceiling + " GB).");
}

// Only warns; the boot goes on. With 20 GB running and 8 GB wanted, the total of 28 GB exceeds a
// recommended 24 and warns, while a total of exactly 24 doesn't. Call it before the machine runs,
// or its memory would count twice.
void VMStudioViewModel::Private::warnOfMemory(const VMMachineSpec& machine) {
    const qint64 total = studio.allocatedRunningRAMGB() + machine.memoryGB;
    if (total <= studio.hostCapabilities->recommendedMaxMemoryGB()) return;
    const QString wanted = QString::number(total), host = QString::number(studio.hostCapabilities->hostMemoryGB());
    studio.statusBanner =
        vexoText("Heads up: Running VMs now allocate " + wanted + " GB of " + host + " GB unified memory.",
                 "Uyarı: Çalışan VM'ler toplam " + wanted + " GB / " + host + " GB birleşik bellek kullanıyor.");
}

// Hands the machine to one of two engines and records the boot afterwards. An exception from an
// engine goes up to startMachine(), so a failed start leaves lastBootedAt as it was.
QCoro::Task<> VMStudioViewModel::Private::boot(QUuid id, StartOptions options) {
    const auto alive = lifetime.token();
    // Fetched anew, since diskHasGrown() may have changed the record, and the machine may have
    // been deleted or quitting begun during the questions.
    auto machine = studio.machine(id);
    if (!machine || quitting.stop_requested()) co_return;
    // Set on what the engine is handed, and not through updateMachine() as the boot time is below:
    // it depends on the screen of the moment.
    machine->retinaHiDPI = isShownHiDPI(*machine);
    // What the caller says wins both ways: an explicit false gives a window even to a machine that
    // is headless by default.
    const bool isHeadless = options.headless.value_or(machine->headlessByDefault);
    warnOfMemory(*machine);
    // Who wants the machine behind Tor must know that it isn't.
    if (machine->autoRouteThroughTorOnBoot) notAvailableYet(QStringLiteral("Tor"), QStringLiteral("Tor"));

    const bool isEmulated = machine->architecture == VMArchitecture::x86_64QEMU;
    if (isEmulated) {
        const QEMUEmulationEngine::StartOptions run{.burner = options.burner, .headless = isHeadless};
        co_await studio.qemuEngine.start(*machine, run);
    } else {
        // Only this engine is told of macOS Recovery; the QEMU branch drops that option.
        const VMRuntimeController::StartOptions run{
            .burner = options.burner, .headless = isHeadless, .bootToMacOSRecovery = options.bootToMacOSRecovery};
        co_await studio.runtimeController.start(*machine, run);
    }
    if (!alive) co_return;

    // Cut to whole seconds.
    const QDateTime now = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch(), Qt::UTC);
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.lastBootedAt = now; });
    const QString name = machine->name;
    if (isHeadless) {
        studio.selectedSection = VMStudioSection::machines;
        studio.selectedInspectorTab = VMInspectorTab::serialConsole;
        studio.statusBanner = vexoText("'" + name + "' booted in Headless Server Mode (Serial TTY active).",
                                       "'" + name + "' Headless Sunucu Modunda başlatıldı (Seri TTY aktif).");
    }
    // Not tied to the headless case above: an emulated headless machine gets the serial console
    // tab from there and its banner from here. A console window opens only for a machine that is
    // neither.
    if (isEmulated)
        studio.statusBanner = vexoText("Launched '" + name + "' via Hybrid QEMU x86_64 TCG Engine.",
                                       "'" + name + "' Hibrit QEMU x86_64 TCG Motoru ile başlatıldı.");
    else if (!isHeadless && studio.onOpenConsoleWindow)
        studio.onOpenConsoleWindow(id);
    studio.publishTelemetry();
}
