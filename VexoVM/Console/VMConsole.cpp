/*
 * Chooses the message a console window shows and how long it stays, and turns the end of a
 * person's request into such a message. Successes, notes, errors and refusals pass through show(),
 * which replaces the notice and starts its timer. When the time is up, or the notice's condition
 * no longer holds, showWhatHolds() puts back the reason why the guest stands still, or clears the
 * notice.
 */
#include "VexoVM/Console/VMConsole.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

std::optional<QString> VMConsoleSessionState::whyItStandsStill() const {
    return status().state == VMRunState::paused ? status().lastErrorMessage : std::nullopt;
}

// While the state is being saved whyItStandsStill() has nothing to say, so the general sentence is
// used then, as it is for a pause without a message.
std::optional<QString> VMConsoleSessionState::inputRefusal() const {
    if (status().state != VMRunState::paused && status().state != VMRunState::savingState) return {};
    return whyItStandsStill().value_or(
        vexoText("The VM is paused and takes no input.", "VM duraklatıldı ve giriş almıyor."));
}

// The disc of Windows asks for a key, and doesn't wait for long. It asks only as long as the machine's disk is empty.
static bool mustPressKey(const VMMachineSpec& machine, qint64 writtenBytes) {
    return machine.guestOS == VMGuestOS::windows && machine.bootMode == VMBootMode::efi && machine.isoInstallerPath &&
           writtenBytes < 1 << 30;
}

VMConsole::VMConsole(const VMMachineSpec& machine, VMStudioViewModel& actions)
    : actions(actions)
    , session(machine, actions)
    , bridge(actions.desktop) {
    // What goes wrong with this machine is told here too, and again only when it is told again.
    m_problem =
        std::make_unique<Platform::Observation>([this, told = std::chrono::steady_clock::time_point()]() mutable {
            QStringList untold;
            const auto before = told;
            // Compares with the time before this pass, not with the growing maximum, so that of
            // several new problems none is skipped, in whatever order they are listed.
            for (const VMNews& news : this->actions.news.all()) {
                if (news.kind != VMNews::problem || news.machine != session.vmID || news.toldAt <= before) continue;
                untold << news.text;
                told = std::max(told, news.toldAt);
            }
            if (!untold.isEmpty()) tellError(untold.join(u'\n'));
        });
    m_noticeEnds.setSingleShot(true);
    m_noticeEnds.callOnTimeout([this] { showWhatHolds(); });
    m_truth = std::make_unique<Platform::Observation>([this] {
        // A notice without a condition is left to its timer. Without a notice, a reason for
        // standing still is enough to show one.
        const auto notice = *ui.notice;
        if (notice ? notice->holds && !notice->holds() : session.whyItStandsStill().has_value()) showWhatHolds();
    });
    if (session.status().isBurnerSession) note(burnerMeaning());
    if (mustPressKey(machine, actions.cachedPrimaryDiskBytes.value(machine.id))) {
        note(vexoText("Press a key as soon as the screen asks for one: it waits only five seconds. If you have missed "
                      "it, force the machine off and boot it again.",
                      "Ekran bir tuşa basmanızı ister istemez basın: yalnızca beş saniye bekler. Kaçırdıysanız "
                      "makineyi zorla kapatıp yeniden başlatın."));
        // Has to follow note(), which has just started the same timer with a few seconds.
        m_noticeEnds.start(60'000); // the firmware comes first, and who has missed it still wants to read this
    }
    bridge.sharesClipboard = [this] { return this->actions.guests().guestDropBridge.sharesClipboard(session.vmID); };
    bridge.onCopy = [this](const QString& text, GuestClipboard& clipboard) {
        this->actions.guests().putOnHost(session.vmID, text, clipboard);
    };
}

void VMConsole::show(const Notice& notice) {
    ui.notice = notice;
    // A neutral text of 80 characters gets 4 seconds, one of 81 gets 8.
    m_noticeEnds.start(notice.isInFront() ? 8000 : 4000); // longer to read, and to hear
}

void VMConsole::showWhatHolds() {
    const auto why = session.whyItStandsStill();
    // Compares the reason itself, so a changed reason replaces the old text too. No timer is
    // started: this notice may stay.
    const auto holds = [this, why] { return session.whyItStandsStill() == why; };
    ui.notice = why ? std::optional(Notice{*why, Notice::problem, holds}) : std::nullopt;
}

bool VMConsole::refusesInput() {
    const auto refusal = session.inputRefusal();
    if (refusal) show({*refusal, Notice::problem, [this] { return session.inputRefusal().has_value(); }});
    return refusal.has_value();
}

void VMConsole::releaseKeyboard() {
    if (!bridge.view || bridge.view->window()->focusWidget() != bridge.view) return;
    bridge.view->clearFocus();
    note(vexoText("Keyboard released", "Klavye bırakıldı"));
}

// Even an empty `done` arrives in follow() as a given text, so a success is then silent and only
// failures are told.
void VMConsole::run(Operation operation, const QString& done) { Platform::spawn(follow(std::move(operation), done)); }

void VMConsole::runAndTell(Operation operation, const QString& meanwhile) {
    if (!meanwhile.isEmpty()) {
        note(meanwhile);
        // Stops the timer that note() started, so the text stays until another notice replaces it.
        m_noticeEnds.stop();
    }
    // Here no text is given at all, which makes follow() use the outcome's own.
    Platform::spawn(follow(std::move(operation), {}));
}

// Takes its arguments by value, because the coroutine goes on after its caller has returned.
QCoro::Task<> VMConsole::follow(Operation operation, std::optional<QString> done) {
    try {
        const Outcome outcome = co_await actions.requested(std::move(operation), session.vmID);
        if (const QString text = done.value_or(outcome.text); !text.isEmpty())
            show({text, outcome.goesOn ? Notice::neutral : Notice::success, outcome.holds});
    } catch (const Declined& declined) {
        if (!declined.text().isEmpty()) note(declined.text());
    } catch (const std::exception& error) {
        tellError(Platform::errorText(error));
    }
}
