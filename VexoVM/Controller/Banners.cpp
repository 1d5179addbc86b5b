// The edge: where a person's request enters, and where they learn what became of it.
#include "VexoVM/Controller/Studio.h"

static Operation withBanners(VMStudioViewModel& studio, Operation operation) {
    try {
        const Outcome outcome = co_await operation;
        studio.tell(outcome.text);
        co_return outcome;
    } catch (const Declined& declined) {
        studio.tell(declined.text());
        if (!declined.text().isEmpty()) studio.isStatusARefusal = true;
        throw;
    } catch (const std::exception& error) {
        studio.warn(Platform::errorText(error));
        throw;
    }
}

void VMStudioViewModel::request(Operation operation) {
    errorBanner = std::nullopt;
    Platform::spawn(announced(std::move(operation)));
}

Operation VMStudioViewModel::requested(Operation operation) {
    errorBanner = std::nullopt;
    return withBanners(*this, std::move(operation));
}

QCoro::Task<> VMStudioViewModel::announced(Operation operation) {
    co_await Platform::Failure::of(withBanners(*this, std::move(operation)));
}

void VMStudioViewModel::tell(const QString& news) {
    if (news.isEmpty()) return;
    isStatusARefusal = false;
    statusBanner = news;
}

void VMStudioViewModel::warn(const QString& problem) {
    if (*errorBanner == problem) return; // an engine reports what its operation then throws
    errorBanner = problem;
    if (isStudioWindowInFront && !isStudioWindowInFront()) desktop.notify("VexoVM", problem);
}
