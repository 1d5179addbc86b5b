/*
 * Keeps the published state of the credits account in step with the gateway and derives from it
 * what views show, such as health, warnings and the current cap. Readings go through refreshAnew,
 * which wraps load, replaces a running reading and puts failures in lastError. Two stop sources
 * guard against late answers: m_refresh for a single reading, m_session for everything asked
 * between one sign-in or sign-out and the next. Code that resumes after a wait checks its stop
 * token before it writes, as the state may by then belong to another account.
 */
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Log/VexoAppLogger.h"

using Platform::Failure;

VexoCreditsAccountStore::~VexoCreditsAccountStore() { m_signIn.request_stop(); }

VexoCreditsAccountStore& VexoCreditsAccountStore::shared() {
    static auto* store = new VexoCreditsAccountStore(VexoCreditsAccountManager::shared());
    return *store;
}

// ------------------------------------------------------------------------------------------------ what follows
std::optional<VexoCreditAccountProfile> VexoCreditsAccountStore::connectedProfile() const {
    return *isSignedIn ? *profile : std::nullopt;
}

// The name in the profile's current budget comes first; without a budget or with an empty name
// there, the application's own name is used.
QString VexoCreditsAccountStore::currentAppName() const {
    const auto budget = *profile ? profile->value().currentAppBudget : std::nullopt;
    return budget && !budget->app.isEmpty() ? budget->app : GatewayAddress::appName();
}

// Prefers the budget the gateway marks as current, then looks in the list for this application's
// name, ignoring case, so "MyApp" finds "myapp".
std::optional<VexoAppBudgetStatus> VexoCreditsAccountStore::currentAppBudget() const {
    const auto& account = *profile;
    if (!account) return {};
    if (account->currentAppBudget) return account->currentAppBudget;
    for (const auto& budget : account->appBudgets.value_or(QList<VexoAppBudgetStatus>()))
        if (budget.app.compare(GatewayAddress::appName(), Qt::CaseInsensitive) == 0) return budget;
    return {};
}

QList<VexoBudgetWarning> VexoCreditsAccountStore::budgetWarnings() const {
    const auto& account = *profile;
    return account && account->budgetWarnings ? *account->budgetWarnings : QList<VexoBudgetWarning>();
}

// The gravest state is tested first. With a warningRatio of 0.8, a daily ratio of 0.85 gives
// warning, but once availableMicros is 0 the same account is critical.
VexoCreditsHealthStatus VexoCreditsAccountStore::healthStatus() const {
    const auto account = connectedProfile();
    if (!account) return VexoCreditsHealthStatus::disconnected;
    const auto budget = currentAppBudget().value_or(VexoAppBudgetStatus());
    const auto warnings = budgetWarnings();
    if (account->availableMicros <= 0 || budget.exceeded ||
        std::any_of(warnings.begin(), warnings.end(), std::mem_fn(&VexoBudgetWarning::isCritical)))
        return VexoCreditsHealthStatus::critical;
    const bool isNearCap = budget.nearLimit || budget.effectiveDailyRatio() >= budget.warningRatio ||
                           budget.effectiveMonthlyRatio() >= budget.warningRatio;
    return account->lowBalance || isNearCap || !warnings.isEmpty() ? VexoCreditsHealthStatus::warning
                                                                   : VexoCreditsHealthStatus::healthy;
}

// Relies on the order of the enumerators: disconnected and healthy stand before warning. A new one
// has to be placed with this comparison in mind.
bool VexoCreditsAccountStore::hasWarningOrAlert() const { return healthStatus() >= VexoCreditsHealthStatus::warning; }

// ------------------------------------------------------------------------------------------------ reading the account
void VexoCreditsAccountStore::tell(const Failure& failure) {
    lastError = failure.text();
    if (!failure.detail().isEmpty())
        VexoAppLogger::shared(GatewayAddress::appName()).warn(failure.text() + u' ' + failure.detail(), "account");
}

QCoro::Task<> VexoCreditsAccountStore::refresh() {
    if (*isRefreshing) co_return;
    const bool isSignInWaiting = *isSigningIn;
    // Copied before the wait, because load clears lastError on success and a failure overwrites
    // it. The copy is put back only if a sign-in was pending both before and after.
    const auto shown = *lastError;
    co_await refreshAnew();
    // Beside the code of a new sign-in, that the old session has ended is no news.
    if (isSignInWaiting && *isSigningIn) lastError = shown;
}

QCoro::Task<> VexoCreditsAccountStore::refreshIfStale(double maxAgeSeconds) {
    if (*isRefreshing) co_return;
    const auto synced = *lastSyncedAt;
    // The age is -1 when nothing was read yet, and negative too when the clock was set back; both
    // lead to a refresh.
    const double age = synced ? double(synced->msecsTo(QDateTime::currentDateTimeUtc())) / 1000 : -1;
    if (age >= 0 && age < maxAgeSeconds) {
        // A recent reading is trusted only while the file agrees with it. At 120 of 300 seconds, a
        // token cleared by another application makes hasToken false against isSignedIn true, and
        // the account is read again.
        const bool hasToken = (co_await m_manager.savedToken()).has_value();
        if (hasToken == *isSignedIn) co_return;
    }
    co_await refresh();
}

// Takes the place of a running refresh, whose answer is older than what has just changed.
QCoro::Task<> VexoCreditsAccountStore::refreshAnew() {
    std::exchange(m_refresh, {}).request_stop();
    const std::stop_token stop = m_refresh.get_token();
    isRefreshing = true;
    const Failure failure = co_await Failure::of(load(stop));
    // A stopped refresh leaves isRefreshing alone: either a newer one has set it for itself or
    // beginSession has cleared it.
    if (stop.stop_requested()) co_return;
    if (failure) tell(failure);
    isRefreshing = false;
}

QCoro::Task<> VexoCreditsAccountStore::load(std::stop_token stop) {
    try {
        const auto fetched = co_await m_manager.fetchProfile({.cancellation = stop});
        if (stop.stop_requested()) co_return;
        profile = fetched;
    } catch (const VexoCreditsError& error) {
        if (stop.stop_requested()) co_return;
        // Having no token is an ordinary state, so it is shown without an error.
        if (error.kind == VexoCreditsError::Kind::notSignedIn) co_return showSignedOut();
        if (error.kind == VexoCreditsError::Kind::unauthorized) {
            // The profile goes, but the error is thrown on, so that refreshAnew puts its text in
            // lastError. Other errors leave the last profile on show.
            isSignedIn = false;
            profile = std::nullopt;
        }
        throw;
    }
    // Published before the models are asked for, so the account appears without waiting for the
    // second request, whose failure does not undo this.
    isSignedIn = true;
    lastSyncedAt = QDateTime::currentDateTimeUtc();
    lastError = std::nullopt;

    try {
        const auto models = co_await m_manager.fetchAvailableAIProviders({.cancellation = stop});
        if (!stop.stop_requested()) activeAIProviders = models.providers;
    } catch (const Platform::Error&) {
        // The account is usable without: the last list stays.
    }
}

// Takes over a balance that came with another answer, without a request. A default session token
// has no source and never reports a stop, so such a call is always considered. One usable figure
// is enough, and without a profile an empty one is the base.
void VexoCreditsAccountStore::applyLiveBillingBalance(std::optional<double> availableUSD,
                                                      std::optional<double> creditsAvailable, std::stop_token session) {
    if (session.stop_requested()) return;
    if (!VexoCreditAccountProfile::isFigure(availableUSD) && !VexoCreditAccountProfile::isFigure(creditsAvailable))
        return;
    profile = profile->value_or(VexoCreditAccountProfile()).updatingBalance(availableUSD, creditsAvailable);
    isSignedIn = true;
    lastSyncedAt = QDateTime::currentDateTimeUtc();
}

// ------------------------------------------------------------------------------------------------ in and out
void VexoCreditsAccountStore::beginSession() {
    std::exchange(m_session, {}).request_stop();
    // Only stopped, not replaced: refreshAnew puts a new source in place before it takes a token.
    m_refresh.request_stop();
    // The stopped refresh won't clear the flag itself, and while it is set refresh() returns at
    // once.
    isRefreshing = false;
}

QCoro::Task<> VexoCreditsAccountStore::tokenDidChange() {
    beginSession();
    co_await refreshAnew();
}

void VexoCreditsAccountStore::showSignedOut() {
    isSignedIn = false;
    profile = std::nullopt;
    activeAIProviders = QList<VexoGatewayAIProvider>();
    lastSyncedAt = QDateTime::currentDateTimeUtc();
    lastError = std::nullopt;
}

QCoro::Task<> VexoCreditsAccountStore::signOut() {
    // Pending work is stopped before the state is cleared, so that neither a sign-in nor a refresh
    // still under way can fill it again.
    cancelPendingSignIn();
    beginSession();
    showSignedOut(); // at once: the gateway may take its time, and has no say
    // Taken after beginSession, which would have stopped an earlier one. A newer sign-in stops it,
    // and this sign-out's failure then stays silent.
    const std::stop_token stop = session();
    const Failure failure = co_await Failure::of(m_manager.signOut());
    if (failure && !stop.stop_requested()) tell(failure);
}

// ------------------------------------------------------------------------------------------------ caps
QCoro::Task<bool> VexoCreditsAccountStore::saveAppBudget(VexoAppBudgetCaps caps, QString app) {
    if (*isSavingBudget) co_return false;
    co_return co_await followBudgetChange(
        Failure::of(m_manager.saveAppBudget(appOrThis(app), caps, {.cancellation = session()})));
}

QCoro::Task<bool> VexoCreditsAccountStore::deleteAppBudget(QString app) {
    if (*isSavingBudget) co_return false;
    co_return co_await followBudgetChange(
        Failure::of(m_manager.deleteAppBudget(appOrThis(app), {.cancellation = session()})));
}

QString VexoCreditsAccountStore::appOrThis(const QString& app) const {
    return app.trimmed().isEmpty() ? currentAppName() : app;
}

QCoro::Task<bool> VexoCreditsAccountStore::followBudgetChange(QCoro::Task<Failure> change) {
    isSavingBudget = true;
    // Clears the flag on every way out, including the early returns; left set, it would make each
    // later save or delete return false.
    const auto done = atExit([this] { isSavingBudget = false; });
    const std::stop_token stop = session();
    const Failure failure = co_await change;
    // The account has changed meanwhile, so the outcome is neither shown nor followed by a
    // refresh.
    if (stop.stop_requested()) co_return false;
    if (failure) {
        tell(failure);
        co_return false;
    }
    lastError = std::nullopt;
    co_await refreshAnew();
    // True speaks of the change alone: if the refresh after it fails, the result is still true and
    // lastError holds the reason.
    co_return true;
}

// ------------------------------------------------------------------------------------------------ the portal
QString VexoCreditsAccountStore::portalBase() const {
    // signInByBrowser uses this too, so connecting again while a profile is held goes to that
    // account's portal.
    return *profile ? profile->value().portalUrl : GatewayAddress::defaultPortalURL();
}

void VexoCreditsAccountStore::openTopUpPage(Platform::Desktop& desktop, VexoLanguage language) const {
    if (const auto page = GatewayAddress::topUpURL(portalBase(), language)) openInBrowser(desktop, *page);
}

void VexoCreditsAccountStore::openBudgetsPage(Platform::Desktop& desktop, VexoLanguage language) const {
    if (const auto page = GatewayAddress::budgetsURL(portalBase(), language)) openInBrowser(desktop, *page);
}
