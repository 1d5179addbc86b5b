// The edge: where a person's request enters, and where they learn what became of it.
#include "VexoVM/Controller/Studio.h"

static Operation withBanners(VMStudioViewModel& studio, Operation operation) {
    try {
        const Outcome outcome = co_await operation;
        studio.tell(outcome.text);
        co_return outcome;
    } catch (const Declined& declined) {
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
    errorBanner = std::nullopt;
    return announced(std::move(operation));
}

Operation VMStudioViewModel::requested(Operation operation) {
    errorBanner = std::nullopt;
    return withBanners(*this, std::move(operation));
}

QCoro::Task<> VMStudioViewModel::announced(Operation operation) {
    co_await Platform::Failure::of(withBanners(*this, std::move(operation)));
}

void VMStudioViewModel::tell(const QString& news) {
    note(news);
    if (news.isEmpty()) return;
    isStatusASuccess = !trailsOff(news);
    if (*isStatusASuccess) m->successFades.start(successStays);
}

void VMStudioViewModel::Private::successHasStayed() {
    if (!*studio.isStatusASuccess) return; // something else stands there by now
    if (studio.isStudioWindowInFront && studio.isStudioWindowInFront())
        studio.statusBanner = std::nullopt;
    else
        successFades.start(studio.successStays); // nobody has seen it
}

void VMStudioViewModel::note(const QString& news) {
    if (news.isEmpty()) return;
    isStatusASuccess = false;
    statusBanner = news;
}

void VMStudioViewModel::warn(const QString& problem) {
    // An engine reports what its operation then throws.
    if (*errorBanner && (*errorBanner)->endsWith(problem)) return;
    errorBanner = problem;
    logger.warn(problem, "studio");
    if (isStudioWindowInFront && !isStudioWindowInFront()) desktop.notify("VexoVM", problem);
}
