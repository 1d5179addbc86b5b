// What is done inside running guests, over SSH.
#include "Platform/Foundation/Characters.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/MaskSecrets.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include <QCoroTimer>
#include <QTimer>

QCoro::Task<VMGuestExecResult> VMStudioGuests::run(QUuid id, GuestCommand command) {
    const Endpoint endpoint = co_await requireSSHEndpoint(id);
    co_return co_await VMGuestSSHExecEngine::runCommand(endpoint, studio.requireMachine(id), command.text.trimmed(),
                                                        {.input = command.input,
                                                         .cancellation = studio.work().quitting(),
                                                         .interruption = command.interruption,
                                                         .onOutput = command.onOutput});
}

QCoro::Task<VMGuestExecResult> VMStudioGuests::runUnlogged(QUuid id, GuestCommand command,
                                                           std::chrono::milliseconds limit) {
    std::stop_source over;
    const auto end = [over]() mutable { over.request_stop(); };
    const std::stop_callback stopped(command.interruption, end);
    QTimer timer;
    timer.setSingleShot(true);
    timer.callOnTimeout(end);
    timer.start(limit);
    command.interruption = over.get_token();
    co_return co_await run(id, command);
}

// It tries a command that does nothing: one whose connection broke may have run, and mustn't run again. A refused key
// is waited out only where cloud-init makes the user, which comes after the server: elsewhere it stays refused.
QCoro::Task<bool> VMStudioGuests::answersWithin(QUuid id, std::chrono::seconds patience, std::stop_token stop) {
    const QDeadlineTimer deadline(patience);
    while (!deadline.hasExpired() && !stop.stop_requested() && facts(studio.status(id).state).isActive) {
        if (co_await sshEndpoint(id)) {
            const auto slowestLogin = std::chrono::milliseconds(deadline.remainingTime()) + std::chrono::minutes(1);
            const VMGuestExecResult tried =
                co_await runUnlogged(id, {.text = "exit 0", .interruption = stop}, slowestLogin);
            if (tried.wasStopped) break;
            if (tried.exitCode != VMGuestSSHExecEngine::noConnection) co_return true;
            const auto machine = studio.machine(id);
            const bool awaitsUser = machine && machine->cloudInitSeedISOPath;
            if (!awaitsUser && tried.standardError.contains(": Permission denied (")) co_return false;
        }
        co_await QCoro::sleepFor(std::chrono::seconds(2));
    }
    co_return false;
}

std::chrono::seconds VMStudioGuests::patienceFor(const QUuid& id) const {
    constexpr qint64 longestBoot = 180;
    const VMRuntimeStatus status = studio.status(id);
    if (status.state == VMRunState::starting) return std::chrono::seconds(longestBoot);
    const qint64 age = status.startedAt ? status.startedAt->secsTo(QDateTime::currentDateTimeUtc()) : longestBoot;
    return std::chrono::seconds(std::clamp(longestBoot - age, qint64(0), longestBoot));
}

QCoro::Task<VMGuestExecResult> VMStudioGuests::runInGuest(QUuid id, GuestCommand command) {
    constexpr qsizetype loggedResults = 30;
    VMGuestExecResult result;
    try {
        const auto count = [this, id](int change) { runningCommands.set(id, runningCommands.value(id) + change); };
        count(1);
        const auto ended = atExit([count] { count(-1); });
        // If it doesn't, the command's own result says why.
        co_await answersWithin(id, command.patience, command.interruption);
        result = co_await run(id, command);
    } catch (const VMGuestExecError& error) {
        throw Platform::Error(maskSecrets(error.text(), command.secretsToMask));
    }
    for (QString* text : {&result.command, &result.standardOutput, &result.standardError})
        *text = maskSecrets(*text, command.secretsToMask);
    guestExecLogs.set(id, (QList{result} + guestExecLogs.value(id)).mid(0, loggedResults));
    co_return result;
}

QCoro::Task<> VMStudioGuests::runToSuccess(QUuid id, GuestCommand command, QString meanwhile) {
    const auto progress = studio.work().showProgress(meanwhile, id);
    const VMGuestExecResult result = co_await runInGuest(id, command);
    if (result.succeeded()) co_return;
    throw Platform::Error(vexoText("The command in the guest failed with code {0}: ",
                                   "Misafirdeki komut {0} koduyla başarısız oldu: ", {result.exitCode}) +
                          reasonOf(result));
}

QString VMStudioGuests::reasonOf(const VMGuestExecResult& result) {
    const QString complaint = Platform::lastWords(result.standardError);
    return complaint.isEmpty() ? Platform::lastWords(result.standardOutput).section(u'\n', -1) : complaint;
}

// Its hardware clock went on, but a guest reads that only as it boots.
static QString clockCommand(VMGuestOS guestOS) {
    switch (guestOS) {
    case VMGuestOS::linux: return "sudo -n date -s \"@$(cat /sys/class/rtc/rtc0/since_epoch)\"";
    case VMGuestOS::bsd:
        return "sudo -n date -u " + QDateTime::currentDateTimeUtc().toString(QStringLiteral("yyyyMMddHHmm.ss"));
    case VMGuestOS::windows: // there the shell alone takes seconds to start
        return QStringLiteral(
                   "powershell -NoProfile -Command \"Set-Date ([DateTimeOffset]::FromUnixTimeMilliseconds(%1)"
                   ".Add((Get-Date) - [Diagnostics.Process]::GetCurrentProcess().StartTime).LocalDateTime)\"")
            .arg(QDateTime::currentMSecsSinceEpoch());
    default: return {};
    }
}

QCoro::Task<> VMStudioGuests::correctClock(QUuid id) {
    constexpr qint64 tolerated = 30; // what one-time codes allow
    const QDateTime since = m_stoodStillSince.take(id);
    const bool isLate = !since.isValid() || since.secsTo(QDateTime::currentDateTimeUtc()) > tolerated;
    const auto correct = [](VMStudioGuests& guests, QUuid id) -> QCoro::Task<bool> {
        if (clockCommand(guests.studio.requireMachine(id).guestOS).isEmpty()) co_return false;
        if (!co_await guests.answersWithin(id, std::chrono::seconds(30))) co_return false; // its network takes a moment
        co_return (co_await guests.runUnlogged(id, {clockCommand(guests.studio.requireMachine(id).guestOS)}))
            .succeeded();
    };
    bool isCorrect = false;
    co_await Platform::Failure::of(correct(*this, id), &isCorrect);
    const auto machine = studio.machine(id);
    if (isCorrect || !isLate || !machine || studio.status(id).state != VMRunState::running) co_return;
    studio.note(vexoText("The clock of '{0}' may be late by the time for which it stood still. VexoVM can't log in to "
                         "set it: do that in the guest.",
                         "'{0}' saati, durduğu süre kadar geri kalmış olabilir. VexoVM oturum açıp ayarlayamıyor: "
                         "saati misafirde ayarlayın.",
                         {machine->name}),
                id);
}

Operation VMStudioGuests::runGuestSSHCommand(QUuid id, QString command) {
    if (command.trimmed().isEmpty()) throw Declined();
    const std::stop_source stop;
    typedCommands.set(id, typedCommands.value(id) << stop);
    const auto ended = atExit([this, id, stop] {
        QList<std::stop_source> others = typedCommands.value(id);
        others.removeOne(stop);
        typedCommands.set(id, others);
    });
    co_await runInGuest(id, {.text = command, .patience = patienceFor(id), .interruption = stop.get_token()});
    studio.plugins().refreshPluginPortHealth();
    co_return {};
}

void VMStudioGuests::stopTypedCommands(const QUuid& id) {
    for (std::stop_source command : typedCommands.value(id)) command.request_stop();
}
