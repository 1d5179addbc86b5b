// What is asked of a machine while it runs.
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Studio.h"

static void requireLive(const VMStudioViewModel& studio, const QUuid& id) {
    const QString name = studio.requireMachine(id).name;
    if (!studio.status(id).isLive())
        throw Declined(vexoText("'" + name + "' isn't running.", "'" + name + "' çalışmıyor."));
}

bool VMStudioViewModel::Private::isEmulated(const QUuid& id) const {
    const auto machine = studio.machine(id);
    return machine && machine->architecture == VMArchitecture::x86_64QEMU;
}

Operation VMStudioViewModel::openConsole(QUuid id) {
    if (!onOpenConsoleWindow || !runtimeController.virtualMachine(id)) throw Declined();
    onOpenConsoleWindow(id);
    co_return {};
}

Operation VMStudioViewModel::hibernateMachine(QUuid id) {
    const QString name = requireMachine(id).name;
    co_await runtimeController.hibernate(id);
    co_return {vexoText("'" + name + "' hibernated (RAM saved to disk for instant <2s resume).",
                        "'" + name + "' hazırda beklemeye alındı (RAM diske kaydedildi, <2 sn devam).")};
}

Operation VMStudioViewModel::togglePause(QUuid id) {
    requireLive(*this, id);
    const bool pauses = status(id).state == VMRunState::running;
    if (m->isEmulated(id))
        co_await (pauses ? qemuEngine.pause(id) : qemuEngine.resume(id));
    else
        co_await (pauses ? runtimeController.pause(id) : runtimeController.resume(id));
    co_return {};
}

Operation VMStudioViewModel::forceStop(QUuid id) {
    if (m->isEmulated(id))
        qemuEngine.stop(id, true);
    else
        co_await runtimeController.forceStop(id);
    co_return {};
}

Operation VMStudioViewModel::gracefulShutdown(QUuid id) {
    if (!facts(status(id).state).isActive) requireLive(*this, id);
    if (status(id).state == VMRunState::paused)
        co_await togglePause(id); // it wouldn't hear the request
    else
        co_await guests().trimBeforeShutdown(id);
    if (!facts(status(id).state).isActive) co_return {}; // it has gone by itself
    if (m->isEmulated(id))
        qemuEngine.stop(id);
    else
        co_await runtimeController.requestGracefulShutdown(id);
    co_return {};
}

Operation VMStudioViewModel::requestInteractiveClose(QUuid id) {
    requireLive(*this, id);
    const VMConsoleCloseBehavior behavior = settings->consoleCloseBehavior;
    if (!action(VMMachineAction::hibernate, id).isAvailable() || behavior == VMConsoleCloseBehavior::shutdown)
        co_return co_await gracefulShutdown(id);
    if (behavior == VMConsoleCloseBehavior::hibernate) co_return co_await hibernateMachine(id);

    const VMMachineSpec machine = requireMachine(id);
    Platform::Alert alert;
    alert.message = vexoText("Hibernate '" + machine.name + "' before closing?",
                             "'" + machine.name + "' kapatılıyor — Hazırda bekletilsin mi?");
    alert.information =
        vexoText("Hibernating saves the VM's full RAM state to disk so it resumes in under 2 seconds next time, or "
                 "choose Shut Down for a full guest power off.",
                 "Hazırda bekletme, VM'in tüm RAM durumunu diske kaydederek bir sonraki açılışta 2 saniyeden kısa "
                 "sürede devam etmenizi sağlar; tamamen kapatmak için Düzenli Kapat seçebilirsiniz.");
    alert.buttons = {{.title = vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM Kaydet)")},
                     {.title = vexoText("Shut Down VM", "Düzenli Kapat (Shut Down)")},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    desktop.activate();
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    if (answer.button > 1) throw Declined();
    requireLive(*this, id);
    co_return co_await (answer.button == 0 ? hibernateMachine(id) : gracefulShutdown(id));
}

Operation VMStudioViewModel::hibernateAllRunningMachines() {
    QStringList problems;
    for (const auto& machine : activeRunningMachines()) {
        if (!action(VMMachineAction::hibernate, machine.id).isAvailable()) continue;
        try {
            tell((co_await hibernateMachine(machine.id)).text);
        } catch (const std::exception& error) { // the others go on
            problems.append(Platform::errorText(error));
        }
    }
    if (!problems.isEmpty()) throw Platform::Error(problems.join(u'\n'));
    co_return {};
}

Operation VMStudioViewModel::hotPlugISOPanel(QUuid id) {
    const QStringList files = co_await desktop.chooseFiles({.extensions = {"iso", "img", "dmg"}});
    if (files.isEmpty()) throw Declined();
    co_await runtimeController.attachHotPlugISO(id, files.first());
    const QString name = QFileInfo(files.first()).fileName();
    co_return {vexoText("Hot-plugged USB ISO: " + name, "Çalışırken ISO takıldı: " + name)};
}

Operation VMStudioViewModel::detachHotPlugISO(QUuid id) {
    co_await runtimeController.detachHotPlugISO(id);
    co_return {vexoText("Ejected hot-plugged USB ISO.", "Takılı USB ISO çıkarıldı.")};
}

bool VMStudioViewModel::sendSerialLine(const QUuid& id, const QString& line) {
    m->isEmulated(id) ? qemuEngine.sendSerialLine(id, line) : runtimeController.sendSerialLine(id, line);
    return status(id).isLive();
}
void VMStudioViewModel::sendSerialCtrlC(const QUuid& id) {
    m->isEmulated(id) ? qemuEngine.sendSerialCtrlC(id) : runtimeController.sendSerialCtrlC(id);
}
void VMStudioViewModel::clearSerialOutput(const QUuid& id) {
    m->isEmulated(id) ? qemuEngine.clearSerialOutput(id) : runtimeController.clearSerialOutput(id);
}
