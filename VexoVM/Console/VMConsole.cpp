#include "VexoVM/Console/VMConsole.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

std::optional<QString> VMConsoleSessionState::inputRefusal() const {
    if (status().state != VMRunState::paused && status().state != VMRunState::savingState) return {};
    return vexoText("The VM is paused and takes no input.", "VM duraklatıldı ve giriş almıyor.");
}

VMConsole::VMConsole(const VMMachineSpec& machine, VMStudioViewModel& actions)
    : actions(actions)
    , session(machine, actions)
    , bridge(actions.desktop) {
    m_problem = std::make_unique<Platform::Observation>([this, told = std::optional<QString>()]() mutable {
        const auto problem = session.status().lastErrorMessage; // why the guest stands still, or what it has lost
        if (std::exchange(told, problem) != problem && problem) tellError(*problem);
    });
    m_noticeEnds.setSingleShot(true);
    m_noticeEnds.callOnTimeout([this] { ui.notice = std::nullopt; });
    m_truth = std::make_unique<Platform::Observation>([this] {
        if (const auto notice = *ui.notice; notice && notice->holds && !notice->holds()) ui.notice = std::nullopt;
    });
    if (session.status().isBurnerSession) note(burnerMeaning());
    m_clipboard =
        std::make_unique<Platform::Observation>([this] { bridge.sharesClipboard = session.spec->enableClipboardSync; });
}

void VMConsole::show(const Notice& notice) {
    ui.notice = notice;
    constexpr int shortText = 80;
    m_noticeEnds.start(notice.isError() || notice.text.size() > shortText ? 8000 : 4000); // longer to read, and to hear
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

void VMConsole::run(Operation operation, const QString& done) { Platform::spawn(follow(std::move(operation), done)); }

void VMConsole::runAndTell(Operation operation, const QString& meanwhile) {
    if (!meanwhile.isEmpty()) {
        note(meanwhile);
        m_noticeEnds.stop();
    }
    Platform::spawn(follow(std::move(operation), {}));
}

QCoro::Task<> VMConsole::follow(Operation operation, std::optional<QString> done) {
    try {
        const Outcome outcome = co_await actions.requested(std::move(operation));
        if (const QString text = done.value_or(outcome.text); !text.isEmpty())
            show({text, outcome.goesOn ? Notice::neutral : Notice::success, outcome.holds});
    } catch (const Declined& declined) {
        if (!declined.text().isEmpty()) note(declined.text());
    } catch (const std::exception& error) {
        tellError(Platform::errorText(error));
    }
}
