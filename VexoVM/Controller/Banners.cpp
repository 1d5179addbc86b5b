// The edge: where a person's request enters, and where they learn what became of it.
#include "VexoVM/Controller/Studio.h"
#include <QCoroTimer>

// Waits for the operation and turns its end into a banner. Each failure is thrown on after it was
// told, so a caller that waits still learns of it.
static Operation withBanners(VMStudioViewModel& studio, Operation operation) {
    try {
        const Outcome outcome = co_await operation;
        studio.tell(outcome.text);
        co_return outcome;
    } catch (const Declined& declined) {
        // A refusal and a cancelled disk operation are no errors: they get a plain note, which is
        // why they have handlers of their own ahead of the general one.
        studio.note(declined.text());
        throw;
    } catch (const VMDiskWorkStopped&) {
        studio.note(vexoText("The operation was cancelled.", "İşlem iptal edildi."));
        throw;
    } catch (const std::exception& error) {
        const QString text = Platform::errorText(error), detail = Platform::errorDetail(error);
        if (!detail.isEmpty()) studio.logger.warn(text + u' ' + detail, "studio");
        studio.warn(text);
        throw;
    }
}

void VMStudioViewModel::request(Operation operation) { Platform::spawn(requestAndWait(std::move(operation))); }

QCoro::Task<> VMStudioViewModel::requestAndWait(Operation operation) {
    // This is no coroutine, so the old error goes at the moment of the call, not when the
    // operation ends.
    errorBanner = std::nullopt;
    return announced(std::move(operation));
}

// Unlike requestAndWait, this hands the outcome or the exception to the caller, besides showing
// it.
Operation VMStudioViewModel::requested(Operation operation) {
    errorBanner = std::nullopt;
    return withBanners(*this, std::move(operation));
}

QCoro::Task<> VMStudioViewModel::announced(Operation operation) {
    // The banner has told the failure by now, so what Failure::of returns is dropped.
    co_await Platform::Failure::of(withBanners(*this, std::move(operation)));
}

void VMStudioViewModel::tell(const QString& news) {
    note(news);
    // Must follow note(), which resets the flag. News that trails off speaks of work still going
    // on and is no success yet.
    if (!news.isEmpty()) isStatusASuccess = !trailsOff(news);
}

void VMStudioViewModel::Private::newsHasStayed() {
    // Without the callback the window counts as not in front, so the banner stays and the wait
    // starts anew.
    if (studio.isStudioWindowInFront && studio.isStudioWindowInFront())
        studio.statusBanner = std::nullopt;
    else
        newsFades.start(studio.successStays); // nobody has seen it
}

void VMStudioViewModel::note(const QString& news) {
    if (news.isEmpty()) return;
    isStatusASuccess = false;
    statusBanner = news;
    const auto tells = [&](const QString& work) { return news.startsWith(work); };
    if (trailsOff(news) || std::ranges::any_of(m->work.inProgress(), tells))
        m->newsFades.stop(); // it goes when the work is done
    else
        m->newsFades.start(successStays);
}

// With "Start failed: disk is full" already shown, a later "disk is full" adds nothing and is
// skipped.
void VMStudioViewModel::warn(const QString& problem) {
    // An engine reports what its operation then throws.
    if (*errorBanner && (*errorBanner)->endsWith(problem)) return;
    errorBanner = problem;
    logger.warn(problem, "studio");
    // notifyIfUnseen calls the callback without testing it, so it may only be started where one is
    // set.
    if (isStudioWindowInFront && !isStudioWindowInFront()) Platform::spawn(m->notifyIfUnseen(problem));
}

// Right after a question was answered, no window is in front for a moment.
QCoro::Task<> VMStudioViewModel::Private::notifyIfUnseen(QString problem) {
    // The window is looked at again after half a second, and the notification is dropped if it
    // came back in front. While quitting there is no such wait.
    if (!isQuitting()) co_await QCoro::sleepFor(std::chrono::milliseconds(500));
    if (!studio.isStudioWindowInFront()) studio.desktop.notify("VexoVM", problem);
}
