#include "VexoVM/Console/VMConsole.h"

VMConsole::VMConsole(const VMMachineSpec& machine, VMStudioViewModel& actions)
    : actions(actions)
    , session(machine, actions)
    , bridge(actions.desktop) {
    m_noticeEnds.setSingleShot(true);
    m_noticeEnds.callOnTimeout([this] { ui.notice = std::nullopt; });
    m_clipboard =
        std::make_unique<Platform::Observation>([this] { bridge.sharesClipboard = session.spec->enableClipboardSync; });
}

void VMConsole::show(const VMConsoleUIState::Notice& notice) {
    ui.notice = notice;
    m_noticeEnds.start(notice.isError ? 8000 : 4000); // an error takes longer to read
}

QCoro::Task<> VMConsole::follow(QCoro::Task<> operation, QString done) {
    const auto alive = lifetime();
    co_await std::move(operation);
    if (!alive) co_return;
    if (const auto problem = *actions.errorBanner)
        tellError(*problem);
    else if (!done.isEmpty())
        tell(done);
}

void VMConsole::command(VMURLCommand command) {
    command.nameOrID = session.vmID.toString(QUuid::WithoutBraces);
    actions.errorBanner = std::nullopt;
    actions.handleURLCommand(command);
    if (const auto problem = *actions.errorBanner) tellError(*problem);
}
