// What is asked of a machine while it runs.
#include "Platform/Foundation/Changes.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"

// Carries out what is asked of a machine that is up: show it, pause it, hibernate it, shut it
// down, force it off, or feed it an ISO or serial input. An operation typically checks the
// machine's state first, throws when that doesn't fit, and then awaits the engine that engine()
// finds for it. Closing interactively branches into hibernateMachine(), gracefulShutdown() or
// offerToForceOff(), which make their own checks again, since a question may have stood open for
// long. The two ways of turning a machine off gently first go through requireStartIsOver(), which
// also cancels a promised boot.
QString isNotRunning(const QString& name) { return vexoText("'{0}' isn't running.", "'{0}' çalışmıyor.", {name}); }

static void requireLive(const VMStudioViewModel& studio, const QUuid& id) {
    const QString name = studio.requireMachine(id).name;
    if (!studio.status(id).isLive()) throw Declined(isNotRunning(name));
}

// Whoever wants it off wants no boot later either. While it starts there is no guest yet, and one that has only just
// begun would miss its power button. So it comes up, and whoever asked must hear that.
static void requireStartIsOver(VMStudioViewModel& studio, const QUuid& id) {
    const QString name = studio.requireMachine(id).name;
    // This comes ahead of the check, so the promised boot is gone even when the request itself is
    // refused below.
    studio.giveUpPromisedBoot(id);
    if (studio.isStarting(id))
        throw Refused(vexoText("'{0}' is still starting. Try again once it runs.",
                               "'{0}' hâlâ başlatılıyor. Çalıştığında yeniden deneyin.", {name}),
                      {.machine = id, .holds = [&studio, id] { return studio.isStarting(id); }});
}

static VMEngine& engineOf(const VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // The order in studio.engines matters here: the usual engine first, the legacy one second. The
    // binding takes exactly two, so a third engine has to be dealt with here as well.
    const auto [usual, legacy] = studio.engines;
    return machine.hasLegacyBIOS() ? *legacy : *usual;
}

// An engine that already runs the machine wins over what its spec says. Only when none does is the
// choice made by the BIOS type, and an id without a machine gets the engine for a default spec
// instead of an error.
VMEngine& VMStudioViewModel::engine(const QUuid& id) const {
    for (VMEngine* engine : engines)
        if (engine->isRunning(id)) return *engine;
    return engineOf(*this, machine(id).value_or(VMMachineSpec()));
}

VMAbilities VMStudioViewModel::abilities(const VMMachineSpec& machine) const {
    // This starts from what the engine for this spec can do, and the two steps below only take
    // away: &= never grants an ability that the engine lacks.
    VMAbilities abilities = engineOf(*this, machine).abilities();
    abilities.hibernate &= VZConfigurationBuilder::canSaveMemory(machine);
    abilities.liveShares &= !machine.seesFolderAsDisk();
    return abilities;
}

Operation VMStudioViewModel::openConsole(QUuid id) {
    if (const VMMachineSpec machine = requireMachine(id); !abilities(machine).consoleWindow)
        throw Declined(
            status(id).isHeadless
                ? vexoText("'{0}' was started without a display.", "'{0}' ekransız başlatıldı.", {machine.name})
                : vexoText("'{0}' shows its display in QEMU's own window.",
                           "'{0}' ekranını QEMU'nun kendi penceresinde gösterir.", {machine.name}));
    // Without a handler for windows or a virtual machine in the runtime controller there is
    // nothing to show, and it is declined without a text.
    if (!onOpenConsoleWindow || !runtimeController.virtualMachine(id)) throw Declined();
    onOpenConsoleWindow(id);
    co_return {};
}

// Tries twice. The first attempt lets the engine object with VMSharedFilesOpen; any other error
// goes straight to the caller. Only after that objection is the loss confirmed and the engine
// called again with true, which goes ahead despite the open files.
Operation VMStudioViewModel::hibernateMachine(QUuid id, Asker by) {
    const QString name = requireMachine(id).name;
    requireStartIsOver(*this, id);
    if (!facts(status(id).state).isActive) throw Refused(isNotRunning(name), {.machine = id});
    QString text = vexoText("'{0}' hibernated (RAM saved to disk for a quick resume).",
                            "'{0}' hazırda beklemeye alındı (RAM diske kaydedildi).", {name});
    // Carries the engine's objection out of the handler, because C++ allows no co_await inside a
    // catch block.
    QString refusal;
    try {
        co_await engine(id).hibernate(id);
        co_return {text};
    } catch (const VMSharedFilesOpen& error) {
        refusal = error.text();
    }
    // A confirmed link isn't asked again. It hears of the cut-off files in the outcome's text
    // instead.
    if (by != Asker::confirmedLink)
        co_await confirmLoss(
            vexoText("'{0}' has files open in its shared folders",
                     "'{0}' paylaşılan klasörlerinde açık dosyalar tutuyor", {name}),
            vexoText("Hibernating cuts them off: what a program there hasn't written yet is lost.",
                     "Hazırda bekletmek onları keser: bir programın henüz yazmadığı kaybolur."),
            vexoText("Hibernate Anyway", "Yine de Hazırda Beklet"),
            {.machine = id, .by = by, .refusal = refusal, .holds = [this, id] { return status(id).isLive(); }});
    co_await engine(id).hibernate(id, true);
    if (by == Asker::confirmedLink)
        text += u' ' + vexoText("The files that it had open in its shared folders were cut off.",
                                "Paylaşılan klasörlerinde açık tuttuğu dosyalar kesildi.");
    co_return {text};
}

Operation VMStudioViewModel::togglePause(QUuid id) {
    requireLive(*this, id);
    // Whatever is live but not running is resumed, and that goes through m->resume() rather than
    // straight to the engine.
    co_await (status(id).state == VMRunState::running ? engine(id).pause(id) : m->resume(id));
    co_return {};
}

Operation VMStudioViewModel::forceStop(QUuid id) {
    // Must precede the await: ForcedOff in Starting.cpp notices it at once and remembers it, even
    // if another start is asked for while the engine is still busy.
    runStates.startEnded(id); // a start that is still being prepared goes no further
    co_await engine(id).forceStop(id);
    co_return {};
}

// The caller fills in the message. The order of the buttons is part of the contract:
// offerToForceOff() takes button 1 for Force Off.
Platform::Alert forceOffQuestion() {
    Platform::Alert alert;
    alert.style = Platform::Alert::Style::warning;
    alert.information = vexoText("Forcing it off is like pulling the plug: what the guest hasn't saved is lost.",
                                 "Zorla kapatmak fişi çekmek gibidir: misafirin kaydetmediği her şey kaybolur.");
    alert.buttons = {{.title = vexoText("Keep Waiting", "Beklemeye Devam Et"), .cancels = true, .isDefault = true},
                     {.title = vexoText("Force Off", "Zorla Kapat"), .destructive = true}};
    return alert;
}

Operation VMStudioViewModel::offerToForceOff(QUuid id, Asker by) {
    const QString name = requireMachine(id).name;
    Platform::Alert alert = forceOffQuestion();
    alert.message = vexoText("'{0}' is still shutting down", "'{0}' hâlâ kapanıyor", {name});
    const auto isStopping = [this, id] { return status(id).state == VMRunState::stopping; };
    const Platform::AlertAnswer answer = co_await ask(alert, {.machine = id, .by = by, .holds = isStopping});
    // Every answer but button 1 leaves the machine to its shutdown.
    if (answer.button != 1) throw Declined();
    co_return co_await forceStop(id);
}

Operation VMStudioViewModel::gracefulShutdown(QUuid id) {
    requireStartIsOver(*this, id);
    // An active machine passes even if it isn't live. Only an inactive one gets to requireLive(),
    // which throws unless it is live.
    if (!facts(status(id).state).isActive) requireLive(*this, id);
    co_await engine(id).requestGracefulShutdown(id);
    // The outcome says that the shutdown goes on after this returns; hasShutDown() is there to
    // wait for its end.
    co_return {.goesOn = true};
}

QCoro::Task<> VMStudioViewModel::hasShutDown(QUuid id) {
    Platform::Changes news(*this, [&] { (void)status(id); });
    // Looks at the status anew after each change. Running, stopping, stopped returns; running,
    // stopping, running throws, because wasAsked remembers that the shutdown had begun. Without
    // it, a machine that is merely still running at the first look would count as a failure.
    for (bool wasAsked = false;; co_await news) {
        const VMRuntimeStatus now = status(id);
        if (!facts(now.state).isActive) co_return;
        // One that stands still won't shut down: its drive is full, or somebody paused it.
        if (now.state == VMRunState::paused || (wasAsked && now.isLive()))
            throw Platform::Error(now.lastErrorMessage.value_or(
                requireMachine(id).name + ": " + vexoText(facts(now.state).labelEN, facts(now.state).labelTR)));
        wasAsked |= now.state == VMRunState::stopping || now.state == VMRunState::savingState; // which may fail
    }
}

Operation VMStudioViewModel::requestInteractiveClose(QUuid id) {
    if (status(id).state == VMRunState::stopping) co_return co_await offerToForceOff(id);
    requireLive(*this, id);
    const VMConsoleCloseBehavior behavior = settings->consoleCloseBehavior;
    // Shutting down is also the fallback when hibernating isn't available, even if the setting
    // prefers it. What gets past both checks is asked.
    if (!action(VMMachineAction::hibernate, id).isAvailable() || behavior == VMConsoleCloseBehavior::shutdown)
        co_return co_await gracefulShutdown(id);
    if (behavior == VMConsoleCloseBehavior::hibernate) co_return co_await hibernateMachine(id);

    const VMMachineSpec machine = requireMachine(id);
    Platform::Alert alert;
    alert.message =
        vexoText("Hibernate '{0}' before closing?", "'{0}' kapatılıyor — Hazırda bekletilsin mi?", {machine.name});
    alert.information =
        vexoText("Hibernating saves the VM's full RAM state to disk so it resumes where it was next time, or "
                 "choose Shut Down for a full guest power off.",
                 "Hazırda bekletme, VM'in tüm RAM durumunu diske kaydederek bir sonraki açılışta kaldığınız "
                 "yerden devam etmenizi sağlar; tamamen kapatmak için Düzenli Kapat seçebilirsiniz.");
    alert.buttons = {{.title = vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM Kaydet)")},
                     {.title = vexoText("Shut Down VM", "Düzenli Kapat (Shut Down)")},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    const auto isLive = [this, id] { return status(id).isLive(); };
    const Platform::AlertAnswer answer = co_await ask(alert, {.machine = id, .holds = isLive});
    // Buttons count from 0: hibernate, shut down, cancel. So 2 declines, and 0 or 1 picks the
    // operation below.
    if (answer.button > 1) throw Declined();
    co_return co_await (answer.button == 0 ? hibernateMachine(id) : gracefulShutdown(id));
}

static Operation hibernateIfItStaysUp(VMStudioViewModel& studio, QUuid id) {
    studio.giveUpPromisedBoot(id);
    // A machine that doesn't stay up is passed over without an error, though its promised boot is
    // already given up.
    if (facts(studio.status(id).state).staysUp) studio.tell((co_await studio.hibernateMachine(id)).text, id);
    co_return {};
}

Operation VMStudioViewModel::hibernateAllRunningMachines() {
    stackManager().giveUpBoots();
    const auto all = work().hibernateSeveral();
    // std::ref keeps bind_front from storing a copy of the studio. The problems come back as a
    // list and are thrown together, one to a line.
    const QStringList problems = co_await work().inTurn(
        *machines, std::bind_front(hibernateIfItStaysUp, std::ref(*this)), {.patience = work().hibernationPatience});
    if (!problems.isEmpty()) throw Platform::Error(problems.join(u'\n'));
    co_return {};
}

Operation VMStudioViewModel::hotPlugISOPanel(QUuid id) {
    const QString path = co_await work().chooseFile({.extensions = {"iso", "img", "dmg"}});
    // The engine is looked up only once a file is chosen, as the machine may have changed its
    // state while the panel was open.
    co_await engine(id).attachHotPlugISO(id, path);
    const QString name = QFileInfo(path).fileName();
    co_return {vexoText("Hot-plugged USB ISO: {0}", "Çalışırken ISO takıldı: {0}", {name})};
}

Operation VMStudioViewModel::detachHotPlugISO(QUuid id) {
    co_await engine(id).detachHotPlugISO(id);
    co_return {vexoText("Ejected hot-plugged USB ISO.", "Takılı USB ISO çıkarıldı.")};
}

bool VMStudioViewModel::sendSerialLine(const QUuid& id, const QString& line) {
    return engine(id).sendSerialLine(id, line);
}
bool VMStudioViewModel::sendSerialCtrlC(const QUuid& id) { return engine(id).sendSerialCtrlC(id); }
// The output is held in two places, by the engine and in serialBuffers, which onSerialOutput
// fills, so both are cleared.
void VMStudioViewModel::clearSerialOutput(const QUuid& id) {
    engine(id).clearSerialOutput(id);
    serialBuffers.remove(id); // no engine has what a stopped machine left
}
