// Putting a guest behind Tor over SSH, and knowing whether it still is.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include <QCoroTimer>
#include <QTimer>

using TorState = TorRouting::State;

// With a guest until it admits SSH, and with Tor until it connects.
static constexpr std::chrono::minutes torBootPatience{5};
static constexpr std::chrono::seconds torHeartbeatLimit{8}; // the watch in the guest speaks every 3

TorRouting VMStudioTor::routing(const QUuid& id) const {
    const TorRouting known = m_routings.value(id);
    if (known.state != TorState::routed) return known;
    if (m_silentVMIDs.contains(id) && studio.status(id).state != VMRunState::paused) return {TorState::pending};
    return {torGatewayStatus->isBootstrapped ? TorState::routed : TorState::cutOff};
}

bool VMStudioTor::isReachable(const QUuid& id) const {
    const VMRuntimeStatus status = studio.status(id);
    return status.state == VMRunState::running && status.guestIPAddress;
}

std::stop_token VMStudioTor::beginAnew(const QUuid& id) {
    std::exchange(m_work[id], std::stop_source()).request_stop();
    m_silentVMIDs.remove(id);
    return m_work[id].get_token();
}

void VMStudioTor::forget(const QUuid& id) {
    m_work.take(id).request_stop();
    m_routings.remove(id);
    m_pendingAutoTorRouteVMIDs.remove(id);
}

// Keeps it for the card, and returns it for whoever asked.
Platform::Error VMStudioTor::fail(const QUuid& id, const QString& reason) {
    const QString name = studio.requireMachine(id).name;
    const QString text =
        vexoText("'" + name + "' is NOT routed through Tor. ", "'" + name + "' Tor'a yönlendirilmiş DEĞİL. ") + reason;
    m_routings.set(id, {TorState::failed, text});
    return Platform::Error(text);
}

void VMStudioTor::machineWillStart(const VMMachineSpec& machine) {
    if (!machine.autoRouteThroughTorOnBoot && !m_hibernatedBehindTor.contains(machine.id)) return;
    if (!guestGatewayIP(machine)) {
        if (machine.networkMode != VMNetworkMode::isolated)
            studio.warn(fail(machine.id, whyUnroutable(machine)).text());
        return;
    }
    Platform::spawn(studio.announced(startTorGatewayForMachineIfNeeded(machine)));
    if (studio.status(machine.id).isLive()) return; // it was only asked for once more
    // Also when the gateway doesn't start: the rules then keep the guest from going out directly.
    m_pendingAutoTorRouteVMIDs.insert(machine.id);
    m_routings.set(machine.id, {TorState::pending});
}

void VMStudioTor::guestHasAddress(const QUuid& id) {
    if (!m_pendingAutoTorRouteVMIDs.remove(id)) return;
    const auto machine = studio.machine(id);
    if (!machine || !(machine->autoRouteThroughTorOnBoot || m_hibernatedBehindTor.contains(id))) return forget(id);
    Platform::spawn(studio.announced(machine->guestOS == VMGuestOS::windows ? routeByScripts(*machine)
                                                                            : applyRouting(id, torBootPatience)));
}

void VMStudioTor::machineCameToRest(const QUuid& id) {
    if (studio.status(id).state == VMRunState::hibernated && m_routings.contains(id))
        m_hibernatedBehindTor.insert(id);
    else if (!studio.hibernatedVMIDs.contains(id))
        m_hibernatedBehindTor.remove(id);
    forget(id);
}

Operation VMStudioTor::routeVMThroughTor(QUuid id) {
    routeOf(studio.requireMachine(id)); // before anything is started for a machine that can't use it
    co_await startTorGatewayForMachineIfNeeded(studio.requireMachine(id));
    const VMMachineSpec machine = studio.requireMachine(id);
    if (machine.guestOS == VMGuestOS::windows) co_return co_await sendScripts(machine);
    if (!isReachable(id)) co_return co_await presentTorManualOrConsoleGuide(machine);
    const bool isAwaited = m_routings.value(id).state == TorState::pending; // asking again mustn't shorten that wait
    co_return co_await applyRouting(id, isAwaited ? torBootPatience : std::chrono::seconds(30));
}

// What was to happen by itself needs a person here, who must hear of that.
Operation VMStudioTor::routeByScripts(VMMachineSpec machine) {
    const QString advice =
        vexoText("Run Enable-VexoVM-Tor.bat inside it. ", "İçinde Enable-VexoVM-Tor.bat çalıştırın. ");
    studio.warn(fail(machine.id, advice).text());
    co_return co_await sendScripts(machine);
}

Operation VMStudioTor::applyRouting(QUuid id, std::chrono::seconds patience) {
    const std::stop_token token = beginAnew(id);
    m_pendingAutoTorRouteVMIDs.remove(id);
    m_routings.set(id, {TorState::pending});
    VMGuestExecResult result;
    try {
        result = co_await runEnableCommand(id, patience, token);
    } catch (const std::exception& error) {
        if (token.stop_requested()) throw Declined();
        throw fail(id, Platform::errorText(error));
    }
    if (token.stop_requested()) throw Declined();
    const QString name = studio.requireMachine(id).name, problem = result.standardError.trimmed().right(400);
    if (!result.succeeded() && result.exitCode != TorGuestCommands::unconfirmed) throw fail(id, problem);

    Platform::spawn(watchRules(id, token));
    if (result.succeeded() && torGatewayStatus->isRunning) {
        m_routings.set(id, {TorState::routed});
        co_return {vexoText("'" + name + "' is routed through Tor.", "'" + name + "' Tor'a yönlendirildi.")};
    }
    const QString text = vexoText("'" + name + "' has its Tor rules, but no way out through Tor is confirmed. ",
                                  "'" + name + "' içinde Tor kuralları kurulu, ancak Tor'dan çıkış doğrulanmadı. ") +
                         problem;
    m_routings.set(id, {TorState::cutOff, text});
    throw Platform::Error(text);
}

// The rules go in as early as can be, whether or not Tor is connected: only their confirmation waits for that.
QCoro::Task<VMGuestExecResult> VMStudioTor::runEnableCommand(QUuid id, std::chrono::seconds patience,
                                                             std::stop_token token) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const TorGuestCommands::Route route = routeOf(machine);
    const QString way = QString("(%1:%2 + Tor DNS)").arg(route.gatewayIP).arg(route.ports.socks);
    const auto progress = studio.work().showProgress(
        vexoText("Applying system-wide Tor IP routing " + way + " to '" + machine.name + "' via SSH…",
                 "'" + machine.name + "' için sistem geneli Tor IP yönlendirmesi " + way + " SSH ile uygulanıyor…"));
    for (int attempt = 1;; ++attempt) {
        // If it doesn't, the command's own result says why.
        const bool answered = co_await studio.guests().answersWithin(id, patience);
        const VMGuestExecResult result =
            co_await runInTurn(id, TorGuestCommands::renderEnableCommand(machine.guestOS, route), token);
        if (attempt == 3) co_return result;
        if (answered && result.exitCode == VMGuestSSHExecEngine::noConnection) continue; // it was on its way down
        if (result.exitCode != TorGuestCommands::unconfirmed || !(co_await gatewayConnects(token))) co_return result;
    }
}

// One command at a time in a guest, so that what was asked for last is what holds.
QCoro::Task<VMGuestExecResult> VMStudioTor::runInTurn(QUuid id, QString command, std::stop_token token) {
    while (m_commandedVMIDs.contains(id) && !token.stop_requested())
        co_await QCoro::sleepFor(std::chrono::milliseconds(200));
    if (token.stop_requested()) throw Declined();
    m_commandedVMIDs.insert(id);
    const auto ended = atExit([this, id] { m_commandedVMIDs.remove(id); });
    co_return co_await studio.guests().runInGuest(id, {command});
}

QCoro::Task<bool> VMStudioTor::gatewayConnects(std::stop_token token) {
    const QDeadlineTimer deadline(torBootPatience);
    while (torGatewayStatus->isRunning && !torGatewayStatus->isBootstrapped && !deadline.hasExpired() &&
           !token.stop_requested())
        co_await QCoro::sleepFor(std::chrono::milliseconds(200));
    co_return torGatewayStatus->isBootstrapped;
}

// One connection stays open for as long as the rules stand. However it ends, they are no longer known to.
QCoro::Task<> VMStudioTor::watchRules(QUuid id, std::stop_token token) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto command = TorGuestCommands::renderWatchCommand(machine.guestOS);
    if (!command) co_return;
    const QDeadlineTimer steady(std::chrono::seconds(30));
    // A guest that was reset falls silent long before its connection ends.
    const auto silence = std::make_shared<QTimer>();
    silence->setSingleShot(true);
    silence->callOnTimeout([this, id, token, alive = lifetime()] {
        if (alive && !token.stop_requested()) m_silentVMIDs.insert(id);
    });
    const auto heard = [this, id, token, alive = lifetime(), weak = std::weak_ptr(silence)](const QString& output) {
        if (!output.contains(TorGuestCommands::heartbeat)) return; // the client's last words come this way too
        Platform::onMainThread([=, this] {
            const auto silence = weak.lock();
            if (!alive || !silence || token.stop_requested()) return;
            m_silentVMIDs.remove(id);
            silence->start(torHeartbeatLimit);
        });
    };
    silence->start(torHeartbeatLimit);
    VMGuestExecResult end;
    try {
        end = co_await VMGuestSSHExecEngine::runCommand(studio.status(id).guestIPAddress.value_or(QString()),
                                                        machine.sshUsername, VMGuestSSHExecEngine::sshPort, *command,
                                                        {.cancellation = token, .onOutput = heard});
    } catch (const std::exception& error) {
        end.standardError = Platform::errorText(error);
    }
    if (token.stop_requested()) co_return;
    if (end.exitCode == TorGuestCommands::disabledInGuest) {
        studio.warn(
            fail(id, vexoText("Routing was switched off inside the guest.", "Yönlendirme misafirin içinden kapatıldı."))
                .text());
        co_return;
    }
    // Rules that don't last, time after time, aren't put back for ever.
    int& losses = m_quickLosses[id];
    losses = steady.hasExpired() ? 0 : losses + 1;
    if (losses > 3) {
        m_quickLosses.remove(id);
        studio.warn(fail(id, vexoText("Its Tor rules don't stay in place. ", "Tor kuralları yerinde kalmıyor. ") +
                                 end.standardError.trimmed())
                        .text());
        co_return;
    }
    Platform::spawn(studio.announced(applyRouting(id, torBootPatience)));

    // A guest that shuts down ends the connection too, and that is no news: it gets a moment to be gone.
    co_await QCoro::sleepFor(std::chrono::seconds(15));
    if (routing(id).state == TorState::pending && isReachable(id))
        studio.warn(vexoText("'" + machine.name +
                                 "' has restarted or lost its Tor rules. It goes out directly until "
                                 "they are applied again.",
                             "'" + machine.name +
                                 "' yeniden başladı veya Tor kurallarını yitirdi. Kurallar yeniden "
                                 "uygulanana dek doğrudan çıkar."));
}

Operation VMStudioTor::disableTorRoutingOnVM(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString &name = machine.name, command = TorGuestCommands::renderDisableCommand(machine.guestOS);
    forget(id);
    m_hibernatedBehindTor.remove(id);
    if (machine.guestOS == VMGuestOS::windows) co_return co_await sendScripts(machine);
    if (!isReachable(id)) {
        studio.desktop.setClipboardText(command);
        co_return {
            vexoText("Copied Tor disable command — paste it in '" + name + "' Terminal to restore direct internet.",
                     "Tor kapatma komutu panoya kopyalandı — doğrudan internete dönmek için '" + name +
                         "' Terminal'ine yapıştırın.")};
    }
    const auto progress =
        studio.work().showProgress(vexoText("Restoring direct internet on '" + name + "' via SSH…",
                                            "'" + name + "' üzerinde doğrudan internet bağlantısı geri yükleniyor…"));
    const VMGuestExecResult result = co_await runInTurn(id, command, beginAnew(id));
    if (!result.succeeded())
        throw Platform::Error(vexoText("Direct internet could not be restored on '" + name + "': ",
                                       "'" + name + "' üzerinde doğrudan internet geri yüklenemedi: ") +
                              result.standardError.trimmed());
    co_return {vexoText("'" + name + "' reaches the internet directly again.",
                        "'" + name + "' internete yeniden doğrudan çıkıyor.")};
}

Operation VMStudioTor::verifyGuestTorIP(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    if (!isReachable(id))
        throw Platform::Error(vexoText(
            "Start '" + machine.name + "' and wait for its IP address to verify its outbound Tor IP via SSH.",
            "VM'in çıkış Tor IP'sini SSH ile doğrulamak için önce '" + machine.name + "' makinesini başlatın."));
    studio.selectedSection = VMStudioSection::machines;
    studio.selectedMachineID = id;
    studio.selectedInspectorTab = VMInspectorTab::guestExec;
    const VMGuestExecResult result =
        co_await studio.guests().runInGuest(id, {TorGuestCommands::renderCheckCommand(machine.guestOS)});
    const TorExitCheck check = TorExitCheck::fromAnswer(result.standardOutput.toUtf8());
    if (check.confirmsTor())
        co_return {vexoText("'" + machine.name + "' comes out of Tor at ",
                            "'" + machine.name + "' Tor'dan şu adresle çıkıyor: ") +
                   *check.ip};
    if (!check.ip)
        throw Platform::Error(vexoText("The exit check in '" + machine.name + "' got no answer. ",
                                       "'" + machine.name + "' içindeki çıkış denetimi yanıt almadı. ") +
                              result.standardError.trimmed());
    throw fail(id, vexoText("The exit check saw it at ", "Çıkış denetiminin gördüğü adres: ") + *check.ip);
}
