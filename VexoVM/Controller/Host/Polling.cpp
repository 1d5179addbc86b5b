// The one thing that happens by itself: a look at the host, and at the guests while there are any.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Host/HostVirtualizationProbe.h"

// Decides both how often the host is sampled while no guest runs and whether hostWasSampled passes
// on small changes.
bool VMStudioViewModel::Private::isShowingHost() const {
    const VMStudioSection section = *studio.selectedSection;
    return studio.desktop.isActive() &&
           (section == VMStudioSection::dashboard || section == VMStudioSection::hostHardware);
}

// The order of the cases matters: with a guest running while the dashboard is shown, the wait is 3
// seconds and not 6. Travel mode stretches each of the three.
void VMStudioViewModel::Private::waitForNextPoll() {
    using std::chrono::seconds;
    const bool saves = studio.settings->travelModeEnabled;
    if (studio.runningCount() > 0)
        pollTimer.start(saves ? seconds(10) : seconds(3));
    else if (isShowingHost())
        pollTimer.start(saves ? seconds(12) : seconds(6));
    else
        pollTimer.start(saves ? seconds(60) : seconds(30));
}

// What people look at, or how much there is to see, has just changed.
void VMStudioViewModel::Private::pollAtOnce() {
    // A timer that isn't active is left alone, as pollAndWait sets the next wait itself when its
    // poll is through.
    if (pollTimer.isActive()) pollTimer.start(0);
}

// Keeps the chain of polls going: the next wait is set here, after the poll, so a slow poll delays
// the next one instead of overlapping with it.
QCoro::Task<> VMStudioViewModel::Private::pollAndWait() {
    try {
        co_await studio.poll();
    } catch (const std::exception& error) {
        // Logged and not passed on, or a single failed poll would skip the line that sets the next
        // wait.
        studio.logger.error(Platform::errorText(error), "poll");
    }
    if (!isQuitting()) waitForNextPoll();
}

QCoro::Task<> VMStudioViewModel::poll() {
    struct Sample {
        HostVirtualizationProbe::LiveHostTelemetry live;
        HostPowerTelemetry power;
    };
    // The folder is copied into the lambda, so that the background work doesn't read the settings.
    const auto sample = [folder = settings->vmStorageRootPath] {
        return Sample{HostVirtualizationProbe::sampleLiveTelemetry(folder),
                      VMSecurityVaultEngine::sampleHostPowerTelemetry()};
    };
    const Sample now = co_await Platform::inBackground(sample);
    m->powerWasSampled(now.power);
    m->hostWasSampled(now.live.hostMemoryUsedBytes, now.live.storageFreeBytes);
    // Asks at each poll until a measurement finds no disk of size zero. If one is still under way,
    // this only adds to its count of requests.
    if (m->isADiskAway) refreshDiskAndHibernationCache();
    store.lookForRestored();
    if (runningCount() > 0) {
        // guardMemory lasts as long as guests run, so it is spawned and not awaited. It raises the
        // flag at its very start, which keeps later polls from adding a second loop.
        if (!m->isGuardingMemory) Platform::spawn(m->guardMemory());
        co_await m->refreshAddresses();
        m->publishPortForwards();
    }
    // Posted last, when the addresses and port figures of this round are in place.
    if (!m->isQuitting()) events.polled.post();
}

void VMStudioViewModel::Private::powerWasSampled(const HostPowerTelemetry& power) {
    // An unchanged sample ends here, so travel mode is considered only when something about the
    // power has changed. Switched off by hand on battery, it isn't switched on again from here
    // until the next differing sample.
    if (power == *studio.hostPower) return;
    // Stored first, because setTravelMode quotes the battery's percentage from it.
    studio.hostPower = power;
    const VexoVMSettings& settings = *studio.settings;
    // The threshold itself counts: set to 20, it switches at 20 percent and not yet at 21.
    if (settings.autoTravelModeOnBattery && !settings.travelModeEnabled && power.hasBattery && power.isOnBatteryPower &&
        power.batteryPercent <= settings.autoTravelModeBatteryThreshold)
        Platform::spawn(studio.announced(studio.setTravelMode(true, true)));
}

// The figures move all the time. Who doesn't look at them is told of large steps only.
void VMStudioViewModel::Private::hostWasSampled(quint64 memoryUsed, qint64 storageFree) {
    HostVirtualizationCapabilities host = *studio.hostCapabilities;
    // Measured from the figures last stored, not from the last sample, so slow drifts add up.
    // Memory that grows by 30 MB a poll is passed on at the third, when 90 exceeds 64.
    const auto moved = [](qint64 from, qint64 to, int megabytes) { return qAbs(to - from) >= qint64(megabytes) << 20; };
    if (isShowingHost() || moved(qint64(host.hostMemoryUsedBytes), qint64(memoryUsed), 64) ||
        moved(host.storageFreeBytes, storageFree, 256)) {
        host.hostMemoryUsedBytes = memoryUsed;
        host.storageFreeBytes = storageFree;
        // Both figures go in with one assignment, even if only one of them has moved far enough.
        studio.hostCapabilities = host;
    }
    // Comes after the update above, as the sample is taken from the stored figures. While nobody
    // looks at the host, it may therefore lag by just under 64 MB.
    if (isShowingHost() || studio.runningCount() > 0) addSparklineSample();
}

void VMStudioViewModel::Private::addSparklineSample() {
    QList<double> history = *studio.ramUsageHistory;
    history.append(studio.hostCapabilities->hostMemoryUsedFraction());
    // Keeps the newest 60: of 61 entries mid(1) drops the oldest. With fewer, the difference is
    // negative and qMax makes it 0, which keeps them all.
    studio.ramUsageHistory = history.mid(qMax(0, history.size() - 60));
}

QCoro::Task<> VMStudioViewModel::Private::refreshAddresses() {
    for (VMEngine* engine : studio.engines) co_await engine->refreshGuestIPAddresses(*studio.machines);
}

void VMStudioViewModel::Private::publishPortForwards() {
    QHash<QUuid, QHash<QUuid, PortForwardLiveMetric>> metrics;
    // The map is built anew from the machines active in either engine, so one that has stopped is
    // no longer in it.
    for (const QUuid& id : studio.runtimeController.activeVMIDs() + studio.qemuEngine.activeVMIDs()) {
        const auto rules = studio.runtimeController.portForwardEngine.liveMetrics(id);
        metrics.insert(id, QHash<QUuid, PortForwardLiveMetric>(rules.constKeyValueBegin(), rules.constKeyValueEnd()));
    }
    // Needed to tell a new error from a lasting one: only a rule that had none at the last look
    // leads to a warning.
    const auto before = studio.portForwardMetrics.all();
    studio.portForwardMetrics.setAll(metrics);
    for (const QUuid& id : metrics.keys())
        for (const PortForwardLiveMetric& now : metrics.value(id))
            if (now.lastError && !before.value(id).value(now.ruleID).lastError) {
                studio.warn({.text = studio.whatPortsLack(id), .machine = id, .topic = "ports", .holds = [this, id] {
                                 return !studio.whatPortsLack(id).isEmpty();
                             }});
                // One warning for each machine is enough, since its text already lists the other
                // ports in trouble.
                break;
            }
}

// Whoever uses such a port reaches another program, or another machine.
QString VMStudioViewModel::whatPortsLack(const QUuid& id) const {
    const auto metrics = portForwardMetrics.value(id);
    QStringList problems;
    // An unknown machine counts as one without rules and gives an empty answer, so requireMachine
    // below is reached only for a machine that was found. The loop's range keeps the temporary
    // record alive.
    for (const VMPortForwardRule& rule : machine(id).value_or(VMMachineSpec()).portForwards)
        if (const auto problem = metrics.value(rule.id).lastError) {
            problems << QString::number(rule.hostPort) + " (" + *problem + u')';
            // The twentieth problem is followed by the dots and the end of the loop, so the list
            // has at most 21 entries.
            if (problems.size() < 20) continue;
            problems << "…"; // their page tells of all
            break;
        }
    if (problems.isEmpty()) return {};
    return vexoText("These ports of this computer don't lead to '{0}': {1}",
                    "Bu bilgisayarın şu portları '{0}' makinesine götürmüyor: {1}",
                    {requireMachine(id).name, problems.join(", ")});
}

Operation VMStudioViewModel::setTravelMode(bool on, bool automatic) {
    updateSettings([&](VexoVMSettings& settings) { settings.travelModeEnabled = on; });
    if (!on)
        co_return {vexoText("Travel Mode OFF — full performance telemetry restored.",
                            "Seyahat Modu KAPALI — tam performans telemetrisi etkin.")};
    // Goes straight to the controller and not through reclaimMemory, so neither the pause between
    // two reclaims nor the setting for automatic reclaiming applies here.
    const QString count = QString::number(co_await runtimeController.reclaimIdleRAMUnderHostPressure(0.75));
    co_return {
        automatic
            ? vexoText(
                  "Travel Mode auto-enabled on battery ({0}%): low-energy polling & idle RAM reclaimed ({1} VM).",
                  "Pil modunda (% {0}) Seyahat Modu otomatik açıldı: düşük enerji modu ve boşta RAM iadesi ({1} VM).",
                  {hostPower->batteryPercent, count})
            : vexoText("Travel Mode ON — low-energy polling active and idle RAM reclaimed from {0} VM(s).",
                       "Seyahat Modu AÇIK — düşük enerji taraması aktif, {0} VM'den boşta RAM iade edildi.", {count})};
}

void VMStudioViewModel::refreshHostCapabilities() { Platform::spawn(m->probeHost()); }

QCoro::Task<> VMStudioViewModel::Private::probeHost() {
    const auto inspect = [folder = studio.settings->vmStorageRootPath] {
        return std::pair(HostVirtualizationProbe::inspect(folder), VMSecurityVaultEngine::sampleHostPowerTelemetry());
    };
    const auto [host, power] = co_await Platform::inBackground(inspect);
    powerWasSampled(power);
    // Read before the new figures replace the old ones. Zero physical memory stands for a host not
    // yet probed, as it does in hostIsKnown.
    const bool isFirst = studio.hostCapabilities->hostPhysicalMemoryBytes == 0;
    studio.hostCapabilities = host;
    // Reads the stored figures, so it has to follow the assignment.
    addSparklineSample();
    if (isFirst) studio.publishTelemetry();
}

// For callers that need the host's figures: returns at once if a probe has landed, and otherwise
// waits for one.
QCoro::Task<> VMStudioViewModel::hostIsKnown() {
    if (hostCapabilities->hostPhysicalMemoryBytes == 0) co_await m->probeHost();
}
