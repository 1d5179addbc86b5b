// What lies between "Start" and a running machine.
#include "VexoVM/Controller/Studio.h"

using Growth = DiskAndAPFSSnapshotEngine::AutoExpandDiskDecision;

QCoro::Task<> VMStudioViewModel::startMachine(QUuid id, StartOptions options) {
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    const auto asked = machine(id);
    if (!asked || m->quitting.stop_requested()) co_return;
    if (facts(status(id).state).isActive || m->startingVMIDs.contains(id)) {
        errorBanner = vexoText("'" + asked->name + "' is already running.", "'" + asked->name + "' zaten çalışıyor.");
        co_return;
    }
    m->startingVMIDs.insert(id);
    const auto started = qScopeGuard([this, alive, id] {
        if (alive) m->startingVMIDs.remove(id);
    });

    const bool isAuthorized = co_await authorizeLockedVMIfNeeded(id, QStringLiteral("Boot"), QStringLiteral("Başlat"));
    if (!alive || !isAuthorized) co_return;
    const bool hasRoom = co_await confirmHostStorageBeforeBoot(id);
    if (!alive || !hasRoom) co_return;
    try {
        if (!options.burner) co_await m->prepareDisk(id);
        if (!alive) co_return;
        co_await m->hostIsKnown();
        if (alive) co_await m->boot(id, options);
    } catch (const std::exception& error) {
        if (!alive) co_return;
        errorBanner = Platform::errorText(error);
        logger.error(QStringLiteral("Failed to start VM '%1': %2").arg(asked->name, Platform::errorText(error)),
                     QStringLiteral("vm"));
    }
}

// A machine that goes on from its saved memory needs its disk as it is.
QCoro::Task<> VMStudioViewModel::Private::prepareDisk(QUuid id) {
    const auto alive = lifetime.token();
    const auto machine = studio.machine(id);
    if (!machine) co_return;
    struct Prepared {
        VMMachineClaim claim;
        Growth growth;
    };
    const auto grow = [machine = *machine, free = studio.hostCapabilities->storageFreeBytes,
                       &logger = studio.logger]() -> std::optional<Prepared> {
        Prepared disk{VMMachineClaim::takeForStart(machine.bundlePath), {}};
        if (machine.hasHibernatedState()) return {};
        try {
            disk.growth = DiskAndAPFSSnapshotEngine::autoExpandDiskIfNeeded(disk.claim, machine, free);
        } catch (const std::exception& error) { // it starts with the disk that it has
            logger.warn(QStringLiteral("The disk of %1 doesn't grow: %2").arg(machine.name, Platform::errorText(error)),
                        QStringLiteral("disk"));
        }
        return disk;
    };
    const std::optional<Prepared> disk = co_await Platform::inBackground(grow);
    if (!alive || !disk) co_return;
    if (disk->growth.shouldExpand) diskHasGrown(id, disk->growth);
    if (studio.settings->autoSnapshotBeforeBoot) {
        const QString time = QDateTime::currentDateTimeUtc().toString(QStringLiteral("yyyy-MM-dd'T'HH:mm"));
        co_await takeSnapshot(disk->claim, id, QStringLiteral("Auto Pre-Boot ") + time,
                              QStringLiteral("Auto snapshot before boot"));
    }
}

void VMStudioViewModel::Private::diskHasGrown(const QUuid& id, const Growth& growth) {
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.diskSizeGB = growth.targetSizeGB; });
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

void VMStudioViewModel::Private::warnOfMemory(const VMMachineSpec& machine) {
    const qint64 total = studio.allocatedRunningRAMGB() + machine.memoryGB;
    if (total <= studio.hostCapabilities->recommendedMaxMemoryGB()) return;
    const QString wanted = QString::number(total), host = QString::number(studio.hostCapabilities->hostMemoryGB());
    studio.statusBanner =
        vexoText("Heads up: Running VMs now allocate " + wanted + " GB of " + host + " GB unified memory.",
                 "Uyarı: Çalışan VM'ler toplam " + wanted + " GB / " + host + " GB birleşik bellek kullanıyor.");
}

QCoro::Task<> VMStudioViewModel::Private::boot(QUuid id, StartOptions options) {
    const auto alive = lifetime.token();
    const auto machine = studio.machine(id);
    if (!machine || quitting.stop_requested()) co_return;
    const bool isHeadless = options.headless.value_or(machine->headlessByDefault);
    warnOfMemory(*machine);
    // Who wants the machine behind Tor must know that it isn't.
    if (machine->autoRouteThroughTorOnBoot) notAvailableYet(QStringLiteral("Tor"), QStringLiteral("Tor"));

    if (machine->architecture == VMArchitecture::x86_64QEMU) {
        notAvailableYet(QStringLiteral("Intel x86_64 machines"), QStringLiteral("Intel x86_64 makineleri"));
        co_return;
    }
    VMRuntimeController::StartOptions runtimeOptions;
    runtimeOptions.burner = options.burner;
    runtimeOptions.headless = isHeadless;
    runtimeOptions.bootToMacOSRecovery = options.bootToMacOSRecovery;
    co_await studio.runtimeController.start(*machine, runtimeOptions);
    if (!alive) co_return;

    const QDateTime now = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch(), Qt::UTC);
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.lastBootedAt = now; });
    const QString name = machine->name;
    if (isHeadless) {
        studio.selectedSection = VMStudioSection::machines;
        studio.selectedInspectorTab = VMInspectorTab::serialConsole;
        studio.statusBanner = vexoText("'" + name + "' booted in Headless Server Mode (Serial TTY active).",
                                       "'" + name + "' Headless Sunucu Modunda başlatıldı (Seri TTY aktif).");
    } else if (studio.onOpenConsoleWindow) {
        studio.onOpenConsoleWindow(id);
    }
    studio.publishTelemetry();
}
