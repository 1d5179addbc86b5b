// The gateway itself.
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Tor/VMTorGatewayError.h"
#include <QCoroTimer>

VMStudioTor::VMStudioTor(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    m_gateway.onStatusChange = [this](const VMTorGatewayStatus& status) { gatewayReported(status); };
    m_gateway.onUnexpectedEnd = [this](const QString& why) { gatewayEnded(why); };
    on(studio.events.machineWillStart, [this](const VMMachineSpec& machine, Asker by) { guestWillBoot(machine, by); });
    on(studio.events.guestHasAddress, [this](const QUuid& id, const QString&) { guestHasAddress(id); });
    on(studio.events.guestHasResumed, [this](const QUuid& id) { Platform::spawn(followMemory(id)); });
    on(studio.events.guestWasReset, [this](const QUuid& id) { guestWasReset(id); });
    on(studio.events.machineCameToRest, [this](const QUuid& id, const VMRuntimeStatus&) { forget(id); });
    on(studio.events.polled, [this] { startAgainForGuests(); });
    on(studio.events.quitting, [this] { m_gateway.stop(); });
}

VMStudioTor::~VMStudioTor() {
    endTasks();
    for (std::stop_source& work : m_work) work.request_stop();
}

void VMStudioTor::gatewayReported(const VMTorGatewayStatus& status) {
    const bool hasConnected = status.isBootstrapped && !torGatewayStatus->isBootstrapped;
    torGatewayStatus = status;
    if (!hasConnected) return;
    if (!status.verifiedExitIP) Platform::spawn(m_gateway.probeExitIP()); // its answer comes this way too
    const auto routings = m_routings.all();
    for (const auto& [id, routing] : routings.asKeyValueRange()) {
        const bool leadsElsewhere = routing.state == TorRouting::State::routed && routing.ports != status.ports;
        if ((routing.state == TorRouting::State::cutOff || leadsElsewhere) && isReachable(id))
            Platform::spawn(studio.announced(applyRouting(id, {})));
    }
}

// Routed guests are cut off without it. One that doesn't last, time after time, isn't started for ever.
void VMStudioTor::gatewayEnded(const QString& why) {
    const auto holds = [this] { return !torGatewayStatus->isBootstrapped; };
    m_quickEnds = m_gatewayHasLasted.hasExpired() ? 0 : m_quickEnds + 1;
    if (m_routings.all().isEmpty() || m_quickEnds > 3) {
        m_nextStart.setRemainingTime(std::chrono::minutes(5));
        return studio.warn(
            {.text = vexoText("VexoVM Tor Gateway has ended: ", "VexoVM Tor Ağ Geçidi sona erdi: ") + why,
             .holds = holds});
    }
    studio.warn({.text = vexoText("VexoVM Tor Gateway has ended and is being started again: ",
                                  "VexoVM Tor Ağ Geçidi sona erdi, yeniden başlatılıyor: ") +
                         why,
                 .holds = holds});
    m_gatewayHasLasted.setRemainingTime(std::chrono::seconds(30));
    Platform::spawn(studio.announced(startTorGateway(torGatewayStatus->exitCountry, Asker::launch)));
}

// Whatever kept it from starting, such as a port that another program had, may have gone.
void VMStudioTor::startAgainForGuests() {
    using enum TorRouting::State;
    const auto routings = m_routings.all();
    const bool isNeeded = std::ranges::any_of(routings, [](const TorRouting& routing) {
        return routing.state == pending || routing.state == routed || routing.state == cutOff;
    });
    if (!isNeeded || !m_wantedExit || torGatewayStatus->isRunning || !m_nextStart.hasExpired()) return;
    m_nextStart.setRemainingTime(std::chrono::seconds(30));
    const auto start = [](VMStudioTor& tor) -> QCoro::Task<> { // in silence: the card says what is wrong
        co_await Platform::Failure::of(tor.m_gateway.start(tor.configuration(*tor.m_wantedExit)));
    };
    Platform::spawn(start(*this));
}

TorConfiguration VMStudioTor::configuration(const QString& exitCountry) const {
    const VexoVMSettings& settings = *studio.settings;
    const quint16 dns = settings.torDNSPort == TorPorts::localNames ? TorPorts().dns : settings.torDNSPort;
    return {.ports = {settings.torSocksPort, settings.torHTTPPort, dns, settings.torControlPort},
            .exitCountry = exitCountry,
            .bridgeMode = settings.torBridgeMode,
            .bridgeLines = settings.torBridgeLines};
}

TorPorts VMStudioTor::ports() const {
    return torGatewayStatus->isRunning ? torGatewayStatus->ports : configuration({}).ports;
}

Operation VMStudioTor::startTorGateway(std::optional<QString> overrideExitCountry, Asker by) {
    using Kind = VMTorGatewayError::Kind;
    const VMTorBridgeMode mode = studio.settings->torBridgeMode;
    m_wantedExit = overrideExitCountry.value_or(studio.settings->torExitCountry);
    std::optional<Kind> missing;
    try {
        co_await m_gateway.start(configuration(*m_wantedExit));
    } catch (const VMTorGatewayError& error) {
        if (error.kind != Kind::torBinaryMissing && error.kind != Kind::bridgeTransportMissing) throw;
        missing = error.kind;
    }
    if (missing == Kind::torBinaryMissing) throw co_await presentMissingProgramAlert({}, by);
    if (missing) throw co_await presentMissingProgramAlert(mode, by);
    if (!torGatewayStatus->isRunning) throw Declined(); // stopped meanwhile

    const TorPorts listening = ports();
    const QString bridges =
        mode == VMTorBridgeMode::none ? QString() : " · " + vexoText(facts(mode).labelEN, facts(mode).labelTR);
    const auto isConnecting = [this] { return torGatewayStatus->isRunning && !torGatewayStatus->isBootstrapped; };
    co_return {.text =
                   vexoText("VexoVM Tor Gateway starting on 127.0.0.1 (Per-VM Stream Isolation · HTTP :{0} · SOCKS5 "
                            ":{1} · DNS :{2}{3})…",
                            "VexoVM Tor Ağ Geçidi 127.0.0.1 üzerinde başlatılıyor (VM Başına Devre İzolasyonu · "
                            "HTTP :{0} · SOCKS5 :{1} · DNS :{2}{3})…",
                            {listening.httpTunnel, listening.socks, listening.dns, bridges}),
               .goesOn = true,
               .holds = isConnecting};
}

Operation VMStudioTor::stopTorGateway() {
    m_wantedExit.reset();
    m_gateway.stop();
    co_return {vexoText("VexoVM Tor Gateway stopped.", "VexoVM Tor Ağ Geçidi durduruldu.")};
}

Operation VMStudioTor::toggleTorGateway() { return torGatewayStatus->isRunning ? stopTorGateway() : startTorGateway(); }

QString VMStudioTor::effectiveTorExitCountry(const VMMachineSpec& machine) const {
    const QString own = TorConfiguration::sanitizeCountryCode(machine.torPreferredExitCountry);
    return own.isEmpty() ? TorConfiguration::sanitizeCountryCode(studio.settings->torExitCountry) : own;
}

Operation VMStudioTor::startTorGatewayForMachineIfNeeded(VMMachineSpec machine, Asker by) {
    const QString country = effectiveTorExitCountry(machine);
    const bool wantsOther = !machine.torPreferredExitCountry.isEmpty() && torGatewayStatus->exitCountry != country;
    if (torGatewayStatus->isRunning && !wantsOther) co_return {};
    co_return co_await startTorGateway(country, by);
}

QCoro::Task<TorExitCheck> VMStudioTor::probe(bool withNewIdentity) {
    ++m_probes;
    isProbingTorIP = true;
    const auto ended = atExit([this] { isProbingTorIP = --m_probes > 0; });
    if (withNewIdentity) {
        co_await m_gateway.requestNewIdentity();
        co_await QCoro::sleepFor(std::chrono::milliseconds(1200)); // for a new circuit
    }
    co_return co_await m_gateway.probeExitIP();
}

Operation VMStudioTor::rotateTorExitIP(Asker by) {
    if (!torGatewayStatus->isRunning) co_return co_await startTorGateway({}, by);
    const TorExitCheck check = co_await probe(true);
    if (check.confirmsTor())
        co_return {vexoText("New Tor Exit IP active: ", "Yeni Tor Çıkış IP'si aktif: ") + *check.ip};
    co_return {vexoText("New Tor circuit requested — its exit IP is not verified yet.",
                        "Yeni Tor rotası istendi — çıkış IP'si henüz doğrulanmadı.")};
}

Operation VMStudioTor::verifyTorGatewayExitIP() {
    const TorExitCheck check = co_await probe(false);
    if (!torGatewayStatus->isRunning)
        throw Platform::Error(vexoText("Start VexoVM Tor Gateway first.", "Önce VexoVM Tor Ağ Geçidini başlatın."));
    if (check.confirmsTor())
        co_return {
            vexoText("Verified Tor Exit IP: {0} (routed VMs may exit through other Tor IPs).",
                     "Doğrulanan Tor Çıkış IP'si: {0} (Tor'a yönlendirilen VM'ler başka Tor IP'leriyle çıkabilir).",
                     {*check.ip})};
    if (torGatewayStatus->isBootstrapped)
        throw Platform::Error(vexoText("Tor is connected, but {0} did not confirm a Tor exit.",
                                       "Tor bağlı, ancak {0} bir Tor çıkışını doğrulamadı.", {TorExitCheck::host}));
    throw Platform::Error(vexoText("Tor circuit is still bootstrapping ({0}%) — try again in a few seconds.",
                                   "Tor devresi hâlâ bağlanıyor (%{0}) — birkaç saniye sonra tekrar deneyin.",
                                   {torGatewayStatus->bootstrapPercent}));
}

Operation VMStudioTor::setTorBridgeConfiguration(VMTorBridgeMode mode, QString lines) {
    studio.updateSettings([&](VexoVMSettings& settings) {
        settings.torBridgeMode = mode;
        settings.torBridgeLines = lines;
    });
    const QString bridges = vexoText(facts(mode).labelEN, facts(mode).labelTR);
    if (!torGatewayStatus->isRunning)
        co_return {
            vexoText("Saved Tor Bridge configuration ({0}).", "Tor Köprü yapılandırması kaydedildi ({0}).", {bridges})};
    m_gateway.stop(); // who asks for bridges mustn't stay on the open relays because theirs don't start
    co_return co_await startTorGateway();
}

Operation VMStudioTor::setTorExitCountry(QString country) {
    studio.updateSettings(
        [&](VexoVMSettings& settings) { settings.torExitCountry = TorConfiguration::sanitizeCountryCode(country); });
    if (!torGatewayStatus->isRunning) co_return {};
    co_return co_await startTorGateway();
}

Operation VMStudioTor::followLink(QString action, QString targetVM, Asker by) {
    const auto machine = targetVM.isEmpty() ? std::nullopt : studio.findMachine(targetVM);
    const auto isOneOf = [&](const QStringList& words) { return words.contains(action); };
    const auto showCard = [&] {
        if (isWindowInUse(studio)) return;
        if (machine) studio.selectedMachineID = machine->id;
        studio.selectedSection = VMStudioSection::machines;
        studio.selectedInspectorTab = VMInspectorTab::networkAndShares;
    };
    if (isOneOf({"stop", "off"})) co_return co_await stopTorGateway();
    if (isOneOf({"newip", "newnym", "rotate"})) co_return co_await rotateTorExitIP(by);
    if (endsRouting(action)) {
        if (!machine) throw Declined();
        co_return co_await disableTorRoutingOnVM(machine->id);
    }
    if (action != u"route") {
        showCard();
    } else if (machine) {
        showCard();
        co_return co_await routeVMThroughTor(machine->id, by);
    } else if (!targetVM.isEmpty()) {
        co_await studio.announced(startTorGateway({}, by));
        throw Declined(); // whoever named a machine mustn't take that for its routing
    }
    co_return co_await startTorGateway({}, by);
}
