// Following a guest that is to be behind Tor: through boots, resets and hibernation, and whatever befalls its rules.
#include "Platform/Foundation/Characters.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QCoroTimer>
#include <QTimer>

void VMStudioTor::guestWillBoot(const VMMachineSpec& machine, Asker by) {
    if (!machine.autoRouteThroughTorOnBoot) return;
    if (!guestGatewayIP(machine)) {
        if (machine.networkMode != VMNetworkMode::isolated) warnOf(fail(machine.id, whyUnroutable(machine)));
        return;
    }
    Platform::spawn(studio.announced(startTorGatewayForMachineIfNeeded(machine, by)));
    // Also when the gateway doesn't start: the rules then keep the guest from going out directly.
    m_pendingAutoTorRouteVMIDs.insert(machine.id);
    m_routings.set(machine.id, {TorRouting::State::pending});
}

void VMStudioTor::guestHasAddress(const QUuid& id) {
    if (!m_pendingAutoTorRouteVMIDs.remove(id)) return;
    const auto machine = studio.machine(id);
    if (!machine || !machine->autoRouteThroughTorOnBoot) return forget(id);
    Platform::spawn(studio.announced(machine->guestOS == VMGuestOS::windows ? routeByScripts(*machine)
                                                                            : applyRouting(id, bootPatience)));
}

// What was to happen by itself needs a person here, who must hear of that.
Operation VMStudioTor::routeByScripts(VMMachineSpec machine) {
    const QString advice =
        vexoText("Run Enable-VexoVM-Tor.bat inside it. ", "İçinde Enable-VexoVM-Tor.bat çalıştırın. ");
    warnOf(fail(machine.id, advice));
    co_return co_await sendScripts(machine);
}

void VMStudioTor::guestWasReset(const QUuid& id) {
    const auto machine = studio.machine(id);
    if (!machine || !TorGuestCommands::isRoutedByRules(machine->guestOS) || m_pendingAutoTorRouteVMIDs.contains(id))
        return;
    if (const auto state = routing(id).state;
        state == TorRouting::State::direct || state == TorRouting::State::failed) {
        guestWillBoot(*machine, Asker::launch); // a boot like any other
        if (isReachable(id)) guestHasAddress(id);
        return;
    }
    warnOfLostRules(id);
    Platform::spawn(studio.announced(applyRouting(id, bootPatience)));
}

// Its rules are in its memory, wherever that comes from: its last run, a snapshot, an archive or another machine.
QCoro::Task<> VMStudioTor::followMemory(QUuid id) {
    const auto machine = studio.machine(id);
    if (!machine || !TorGuestCommands::isRoutedByRules(machine->guestOS) || m_routings.contains(id)) co_return;
    const std::stop_token token = beginAnew(id);
    const auto isEnabled = [](VMStudioTor& tor, QUuid id, std::stop_token token) -> QCoro::Task<bool> {
        if (!co_await tor.studio.guests().answersWithin(id, std::chrono::seconds(30), token)) co_return false;
        co_return (co_await tor.studio.guests().runUnlogged(id, {TorGuestCommands::renderIsEnabledCommand()}))
            .succeeded();
    };
    bool hasRules = false;
    co_await Platform::Failure::of(isEnabled(*this, id, token), &hasRules);
    if (!hasRules || isObsolete(token)) co_return;
    Platform::spawn(studio.announced(startTorGatewayForMachineIfNeeded(*machine, Asker::launch)));
    co_await studio.announced(applyRouting(id, bootPatience));
}

void VMStudioTor::warnOfLostRules(const QUuid& id) {
    const QString name = studio.requireMachine(id).name;
    studio.warn(
        {.text = vexoText(
             "'{0}' has restarted or lost its Tor rules. It goes out directly until they are applied again.",
             "'{0}' yeniden başladı veya Tor kurallarını yitirdi. Kurallar yeniden uygulanana dek doğrudan çıkar.",
             {name}),
         .machine = id,
         .holds = [this, id] { return !isRouted(id) && facts(studio.status(id).state).isActive; }});
}

// One connection stays open for as long as the rules stand. However it ends, they are no longer known to.
QCoro::Task<> VMStudioTor::watchRules(QUuid id, std::stop_token token) {
    const QDeadlineTimer steady(std::chrono::seconds(30));
    const VMGuestExecResult end = co_await listenToWatch(id, token);
    if (isObsolete(token)) co_return;
    const auto giveUp = [&](const QString& reason) {
        m_quickLosses.remove(id);
        warnOf(fail(id, reason));
    };
    if (end.exitCode == TorGuestCommands::disabledInGuest)
        co_return giveUp(
            vexoText("Routing was switched off inside the guest.", "Yönlendirme misafirin içinden kapatıldı."));
    // Rules that don't last, time after time, aren't put back for ever.
    int& losses = m_quickLosses[id];
    losses = steady.hasExpired() ? 0 : losses + 1;
    if (losses > 3)
        co_return giveUp(vexoText("Its Tor rules don't stay in place. ", "Tor kuralları yerinde kalmıyor. ") +
                         Platform::lastWords(end.standardError));
    Platform::spawn(studio.announced(applyRouting(id, bootPatience)));
    if (end.exitCode == TorGuestCommands::rulesChanged) co_return warnOfLostRules(id);

    // A guest that shuts down ends the connection too, and that is no news: it gets a moment to be gone.
    const std::stop_token next = m_work[id].get_token();
    co_await QCoro::sleepFor(std::chrono::seconds(15));
    if (next.stop_requested()) co_return;
    if (routing(id).state == TorRouting::State::pending && isReachable(id)) warnOfLostRules(id);
}

// To its end. A guest that hangs, or has gone over to another kernel, falls silent long before that.
QCoro::Task<VMGuestExecResult> VMStudioTor::listenToWatch(QUuid id, std::stop_token token) {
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
            silence->start();
        });
    };
    silence->start(std::chrono::seconds(8)); // it speaks every 3
    try {
        const auto endpoint = co_await studio.guests().reachSSH(id);
        co_return co_await VMGuestSSHExecEngine::runCommand(endpoint, studio.requireMachine(id),
                                                            TorGuestCommands::renderWatchCommand(),
                                                            {.cancellation = token, .onOutput = heard});
    } catch (const std::exception& error) {
        VMGuestExecResult end;
        end.standardError = Platform::errorText(error);
        co_return end;
    }
}
