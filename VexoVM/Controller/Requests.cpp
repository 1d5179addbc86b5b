// The edge: where a request enters, and where people learn what became of it.
#include "VexoVM/Controller/Studio.h"
#include <QCoroTimer>

// What was refused right away is read right away; what fails after a while may come while they look elsewhere.
static constexpr qint64 atOnce = 3000;

Operation VMStudioViewModel::Private::told(Operation operation, VMNews about) {
    QElapsedTimer sinceRequest;
    sinceRequest.start();
    try {
        const Outcome outcome = co_await operation;
        about.kind = outcome.goesOn ? VMNews::remark : VMNews::success;
        about.text = outcome.text;
        about.holds = outcome.holds;
        about.isAnswerAtOnce = false;
        if (!about.text.isEmpty()) studio.news.add(about);
        co_return outcome;
    } catch (const Declined& declined) {
        studio.note(declined.text(), about.machine);
        throw;
    } catch (const VMDiskWorkStopped&) {
        studio.note(vexoText("The operation was cancelled.", "İşlem iptal edildi."), about.machine);
        throw;
    } catch (const std::exception& error) {
        about.text = Platform::errorText(error);
        if (const auto* refused = dynamic_cast<const Refused*>(&error)) {
            about.machine = refused->about.machine;
            about.holds = refused->about.holds;
        }
        about.isAnswerAtOnce &= !sinceRequest.hasExpired(atOnce);
        if (const QString detail = Platform::errorDetail(error); !detail.isEmpty())
            studio.logger.warn(about.text + u' ' + detail, "studio");
        studio.warn(about);
        throw;
    }
}

void VMStudioViewModel::request(Operation operation) { Platform::spawn(requestAndWait(std::move(operation))); }

QCoro::Task<> VMStudioViewModel::requestAndWait(Operation operation) {
    co_await Platform::Failure::of(requested(std::move(operation)));
}

Operation VMStudioViewModel::requested(Operation operation) {
    news.closeIf(&VMNews::isAnswerAtOnce);
    return m->told(std::move(operation), {.isAnswerAtOnce = true});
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
    news.add(problem);
    logger.warn(problem.text, "studio");
    if (isStudioWindowInFront && !isStudioWindowInFront()) Platform::spawn(m->notifyIfUnseen(problem.text));
}

// Right after a question was answered, no window is in front for a moment.
QCoro::Task<> VMStudioViewModel::Private::notifyIfUnseen(QString problem) {
    if (!isQuitting()) co_await QCoro::sleepFor(std::chrono::milliseconds(500));
    if (!studio.isStudioWindowInFront()) studio.desktop.notify("VexoVM", problem);
}
