// Putting a guest behind Tor over SSH, and taking it out again.
#include "Platform/Foundation/Characters.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

TorRouting VMStudioTor::routing(const QUuid& id) const {
    using enum TorRouting::State;
    const TorRouting known = m_routings.value(id);
    if (known.state != routed && known.state != cutOff) return known;
    if (m_silentVMIDs.contains(id) && studio.status(id).state != VMRunState::paused) return {pending};
    const bool isBehindTor = torGatewayStatus->isBootstrapped && known.ports == torGatewayStatus->ports;
    return known.state == routed && !isBehindTor ? TorRouting{cutOff} : known;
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

// Quitting ends every command, and hibernates guests, which ends their connections: that is no news of theirs.
bool VMStudioTor::isObsolete(const std::stop_token& token) const {
    return token.stop_requested() || studio.work().quitting().stop_requested();
}

void VMStudioTor::forget(const QUuid& id) {
    m_work.take(id).request_stop();
    m_routings.remove(id);
    m_quickLosses.remove(id);
    m_pendingAutoTorRouteVMIDs.remove(id);
}

static QString notRoutedThroughTor(const QString& name) {
    return vexoText("'{0}' is NOT routed through Tor. ", "'{0}' Tor'a yönlendirilmiş DEĞİL. ", {name});
}

// Keeps it for the card, and returns it for whoever asked.
Refused VMStudioTor::fail(const QUuid& id, const QString& reason) {
    const QString text = notRoutedThroughTor(studio.requireMachine(id).name) + reason;
    m_routings.set(id, {TorRouting::State::failed, text});
    return Refused(text, {.machine = id, .holds = [this, id] { return !isRouted(id); }});
}

void VMStudioTor::warnOf(const Refused& failure) {
    studio.warn({.text = failure.text(), .machine = failure.about.machine, .holds = failure.about.holds});
}

// What says "Tor" mustn't outlast that.
Outcome VMStudioTor::whileItHolds(const QUuid& id, const QString& news) {
    const auto holds = [this, id, then = routing(id)] { return routing(id) == then && studio.status(id).isLive(); };
    return {.text = news, .holds = holds};
}

Operation VMStudioTor::routeVMThroughTor(QUuid id, Asker by) {
    routeOf(studio.requireMachine(id)); // before anything is started for a machine that can't use it
    co_await startTorGatewayForMachineIfNeeded(studio.requireMachine(id), by);
    const VMMachineSpec machine = studio.requireMachine(id);
    if (machine.guestOS == VMGuestOS::windows) throw Declined((co_await sendScripts(machine)).text); // not routed yet
    if (!isReachable(id)) co_return co_await presentTorManualOrConsoleGuide(machine, by);
    const bool isAwaited =
        m_routings.value(id).state == TorRouting::State::pending; // asking again mustn't shorten that wait
    co_return co_await applyRouting(id, isAwaited ? bootPatience : std::chrono::seconds(30));
}

Operation VMStudioTor::applyRouting(QUuid id, std::chrono::seconds patience) {
    const std::stop_token token = beginAnew(id);
    m_pendingAutoTorRouteVMIDs.remove(id);
    m_routings.set(id, {TorRouting::State::pending});
    VMGuestExecResult result;
    TorGuestCommands::Route route;
    try {
        route = routeOf(studio.requireMachine(id));
        result = co_await runEnableCommand(id, route, patience, token);
    } catch (const std::exception& error) {
        if (isObsolete(token)) throw Declined();
        throw fail(id, Platform::errorText(error));
    }
    if (token.stop_requested()) throw Declined();
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString &name = machine.name, problem = Platform::lastWords(result.standardError);
    if (result.exitCode == VMGuestSSHExecEngine::noConnection)
        throw fail(
            id,
            vexoText("It admits no SSH login as '{0}': use Copy 1-Line Setup, and paste that inside it. ",
                     "'{0}' olarak SSH girişini kabul etmiyor: Tek Satır Komutu Kopyala'yı kullanıp içine yapıştırın. ",
                     {machine.sshUsername}) +
                problem);
    if (!result.succeeded() && result.exitCode != TorGuestCommands::unconfirmed) throw fail(id, problem);

    if (torGatewayStatus->isRunning && torGatewayStatus->ports != route.ports)
        co_return co_await applyRouting(id, patience); // it has started meanwhile, on others

    const bool hasRules = TorGuestCommands::isRoutedByRules(machine.guestOS);
    if (hasRules) Platform::spawn(watchRules(id, token));
    if (result.succeeded() && torGatewayStatus->isRunning) {
        const QString leak = hasRules && !route.killSwitch
                                 ? vexoText("'{0}' has its TCP and DNS routed through Tor, but UDP and ping go out "
                                            "directly until routing is re-applied with the Leak Kill-Switch on.",
                                            "'{0}' TCP ve DNS trafiği Tor'a yönlendirildi, ancak yönlendirme Sızıntı "
                                            "Kilidi açıkken yenilenene dek UDP ve ping doğrudan çıkar.",
                                            {name})
                                 : QString();
        m_routings.set(id, {TorRouting::State::routed, leak, route.ports});
        co_return whileItHolds(
            id,
            !leak.isEmpty() ? leak : vexoText("'{0}' is routed through Tor.", "'{0}' Tor'a yönlendirildi.", {name}));
    }
    const QString text = vexoText("'{0}' has its Tor rules, but no way out through Tor is confirmed. ",
                                  "'{0}' içinde Tor kuralları kurulu, ancak Tor'dan çıkış doğrulanmadı. ", {name}) +
                         problem;
    m_routings.set(id, {TorRouting::State::cutOff, text});
    throw Platform::Error(text);
}

// The rules go in as early as can be, whether or not Tor is connected: only their confirmation waits for that.
QCoro::Task<VMGuestExecResult> VMStudioTor::runEnableCommand(QUuid id, TorGuestCommands::Route route,
                                                             std::chrono::seconds patience, std::stop_token token) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto progress = studio.work().showProgress(
        vexoText("Applying system-wide Tor IP routing ({0}:{1} + Tor DNS) to '{2}' via SSH…",
                 "'{2}' için sistem geneli Tor IP yönlendirmesi ({0}:{1} + Tor DNS) SSH ile uygulanıyor…",
                 {route.gatewayIP, route.ports.socks, machine.name}),
        id);
    for (int attempt = 1;; ++attempt) {
        // If it doesn't, the command's own result says why.
        const bool answered = co_await studio.guests().answersWithin(id, patience, token);
        const VMGuestExecResult result =
            co_await runInTurn(id, TorGuestCommands::renderEnableCommand(machine.guestOS, route), token);
        if (attempt == 3) co_return result;
        if (answered && result.exitCode == VMGuestSSHExecEngine::noConnection) continue; // it was on its way down
        if (result.exitCode != TorGuestCommands::unconfirmed || !(co_await gatewayConnects(token))) co_return result;
    }
}

// One command at a time in a guest, so that what was asked for last is what holds.
QCoro::Task<VMGuestExecResult> VMStudioTor::runInTurn(QUuid id, QString command, std::stop_token token) {
    co_await Platform::until(*this, Platform::withoutLimit,
                             [&] { return token.stop_requested() || !m_commandedVMIDs.contains(id); });
    if (token.stop_requested()) throw Declined();
    m_commandedVMIDs.insert(id);
    const auto ended = atExit([this, id] { m_commandedVMIDs.remove(id); });
    co_return co_await studio.guests().runInGuest(id, {command});
}

QCoro::Task<bool> VMStudioTor::gatewayConnects(std::stop_token token) {
    co_await Platform::until(*this, bootPatience, [&] {
        return token.stop_requested() || !torGatewayStatus->isRunning || torGatewayStatus->isBootstrapped;
    });
    co_return torGatewayStatus->isBootstrapped;
}

Operation VMStudioTor::disableTorRoutingOnVM(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString &name = machine.name, command = TorGuestCommands::renderDisableCommand(machine.guestOS);
    forget(id);
    if (machine.guestOS == VMGuestOS::windows) throw Declined((co_await sendScripts(machine)).text);
    if (!isReachable(id)) {
        studio.desktop.setClipboardText(command);
        throw Declined( // that is left to a person
            vexoText(
                "Copied Tor disable command — paste it in '{0}' Terminal to restore direct internet.",
                "Tor kapatma komutu panoya kopyalandı — doğrudan internete dönmek için '{0}' Terminal'ine yapıştırın.",
                {name}));
    }
    const auto progress =
        studio.work().showProgress(vexoText("Restoring direct internet on '{0}' via SSH…",
                                            "'{0}' üzerinde doğrudan internet bağlantısı geri yükleniyor…", {name}),
                                   id);
    const VMGuestExecResult result = co_await runInTurn(id, command, beginAnew(id));
    if (!result.succeeded())
        throw Platform::Error(vexoText("Direct internet could not be restored on '{0}': ",
                                       "'{0}' üzerinde doğrudan internet geri yüklenemedi: ", {name}) +
                              Platform::lastWords(result.standardError));
    co_return {
        vexoText("'{0}' reaches the internet directly again.", "'{0}' internete yeniden doğrudan çıkıyor.", {name})};
}

Operation VMStudioTor::verifyGuestTorIP(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    if (!isReachable(id))
        throw Platform::Error(vexoText(
            "Start '{0}' and wait for its IP address to verify its outbound Tor IP via SSH.",
            "VM'in çıkış Tor IP'sini SSH ile doğrulamak için önce '{0}' makinesini başlatın.", {machine.name}));
    studio.selectedSection = VMStudioSection::machines;
    studio.selectedMachineID = id;
    studio.selectedInspectorTab = VMInspectorTab::guestExec;
    const VMGuestExecResult result =
        co_await studio.guests().runInGuest(id, {TorGuestCommands::renderCheckCommand(machine.guestOS)});
    const TorExitCheck check = TorExitCheck::fromAnswer(result.standardOutput.toUtf8());
    if (check.confirmsTor())
        co_return whileItHolds(
            id,
            vexoText("'{0}' comes out of Tor at ", "'{0}' Tor'dan şu adresle çıkıyor: ", {machine.name}) + *check.ip);
    if (!check.ip)
        throw Platform::Error(vexoText("The exit check in '{0}' got no answer. ",
                                       "'{0}' içindeki çıkış denetimi yanıt almadı. ", {machine.name}) +
                              Platform::lastWords(result.standardError));
    const QString seen = vexoText("The exit check saw it at ", "Çıkış denetiminin gördüğü adres: ") + *check.ip;
    if (m_routings.contains(id)) throw fail(id, seen);
    throw Platform::Error(notRoutedThroughTor(machine.name) + seen); // not kept: looking is no wish for Tor
}
