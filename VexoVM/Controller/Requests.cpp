// The edge: where a request enters, and where people learn what became of it.
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Studio.h"
#include <QCoroTimer>

// What was refused right away is read right away; what fails after a while may come while they look elsewhere.
static constexpr qint64 atOnce = 3000;

// Awaits the operation, turns its end into news and passes the outcome or exception on, so callers
// can still react. Declined and VMDiskWorkStopped are caught ahead of std::exception, which keeps
// a cancelled request from being told as a problem.
Operation VMStudioViewModel::Private::told(Operation operation, VMNews about) {
    QElapsedTimer sinceRequest;
    sinceRequest.start();
    const qint64 attended = work.attendedTime();
    const auto tell = [&](VMNews::Kind kind, const QString& text) {
        about.kind = kind;
        about.text = text;
        // The time that attendedTime() gained meanwhile is taken off: 10 s elapsed with 8 s
        // attended leaves 2000 ms, below atOnce. The &= can only clear the flag, so news that
        // didn't start as an answer at once never becomes one.
        about.isAnswerAtOnce &= sinceRequest.elapsed() - (work.attendedTime() - attended) < atOnce;
        if (text.isEmpty()) return;
        if (about.isAnswerAtOnce) studio.news.closeIf(&VMNews::isAnswerAtOnce); // "Locked", and then "Unlocked"
        if (kind == VMNews::problem) return studio.warn(about);
        studio.news.add(about);
        if (kind == VMNews::remark) studio.logger.info(text, "studio");
    };
    try {
        const Outcome outcome = co_await operation;
        about.holds = outcome.holds;
        tell(outcome.goesOn ? VMNews::remark : VMNews::success, outcome.text);
        co_return outcome;
    } catch (const Declined& declined) {
        tell(declined.isAdvice ? VMNews::notice : VMNews::remark, declined.text());
        throw;
    } catch (const VMDiskWorkStopped&) {
        tell(VMNews::remark, vexoText("The operation was cancelled.", "İşlem iptal edildi."));
        throw;
    } catch (const std::exception& error) {
        // A refusal knows best which machine it is about, so that replaces the caller's. Without a
        // condition of its own, the news lasts while the machine's state stands in the way.
        if (const auto* refused = dynamic_cast<const Refused*>(&error); refused && !refused->about.machine.isNull()) {
            about.machine = refused->about.machine;
            about.holds = refused->about.holds ? refused->about.holds : whileInTheWay(studio, about.machine);
        }
        const QString detail = Platform::errorDetail(error);
        // The detail goes to the log only; the news carries just the error's text.
        if (!detail.isEmpty()) studio.logger.warn(Platform::errorText(error) + u' ' + detail, "studio");
        tell(VMNews::problem, Platform::errorText(error));
        throw;
    }
}

void VMStudioViewModel::request(Operation operation) { Platform::spawn(requestAndWait(std::move(operation))); }

QCoro::Task<> VMStudioViewModel::requestAndWait(Operation operation) {
    // told() has already given the news of a failure, so what Failure::of yields is dropped.
    co_await Platform::Failure::of(requested(std::move(operation)));
}

Operation VMStudioViewModel::requested(Operation operation, QUuid machine) {
    // A new request makes the last immediate problem stale, so it goes before the operation
    // starts, whatever this one brings.
    news.closeIf([](const VMNews& news) { return news.isAnswerAtOnce && news.kind == VMNews::problem; });
    return m->told(std::move(operation), {.machine = machine, .isAnswerAtOnce = true});
}

Operation VMStudioViewModel::reported(Operation operation, QUuid machine) {
    return m->told(std::move(operation), {.machine = machine});
}

QCoro::Task<> VMStudioViewModel::announced(Operation operation, QUuid machine) {
    co_await Platform::Failure::of(reported(std::move(operation), machine));
}

void VMStudioViewModel::tell(const QString& success, const QUuid& machine) {
    if (!success.isEmpty()) news.add({.kind = VMNews::success, .text = success, .machine = machine});
}

void VMStudioViewModel::note(const QString& remark, const QUuid& machine) {
    if (remark.isEmpty()) return;
    news.add({.text = remark, .machine = machine});
    logger.info(remark, "studio");
}

void VMStudioViewModel::warn(const QString& problem, const QUuid& machine) {
    warn(VMNews{.text = problem, .machine = machine});
}

void VMStudioViewModel::warn(VMNews problem) {
    problem.kind = VMNews::problem;
    // Asked before add(), which stamps the line with the present time and would make every problem
    // look old. A repeat within a minute refreshes that stamp too, so one that comes every 30 s is
    // logged and notified only the first time.
    const bool isNew = news.isNew(problem);
    news.add(problem);
    if (!isNew) return;
    logger.warn(problem.text, "studio");
    // This tests whether the callback is set, since isInSight() calls it without asking.
    if (isStudioWindowInFront) Platform::spawn(m->notifyIfUnseen(problem));
}

// A console shows what goes wrong with its machine.
bool VMStudioViewModel::Private::isInSight(const VMNews& problem) const {
    return studio.isStudioWindowInFront() || (studio.isConsoleInFront && studio.isConsoleInFront(problem.machine));
}

// Right after a question was answered, no window is in front for a moment, and the console of a guest that has died
// still is.
QCoro::Task<> VMStudioViewModel::Private::notifyIfUnseen(VMNews problem) {
    if (!isQuitting()) co_await QCoro::sleepFor(std::chrono::milliseconds(500));
    // Looked up after the pause, so that a window which has come to the front by then spares the
    // notification.
    if (!isInSight(problem)) studio.desktop.notify("VexoVM", problem.text);
}
