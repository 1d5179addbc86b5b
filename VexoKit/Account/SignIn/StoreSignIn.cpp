/*
 * Runs the store's sign-ins: through the browser, by device code and with a pasted token.
 * runSignIn frames the first two: it ends the pending sign-in, marks a new one, awaits the flow
 * and puts a failure in lastError. All three take their stop token from m_signIn, so starting one
 * stops another, and end in tokenDidChange, which reads the account anew with the token just
 * saved.
 */
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Account/SignIn/DevicePollSchedule.h"
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Texts/VexoText.h"
#include <QCoroTimer>
#include <QDeadlineTimer>

using Platform::Desktop;
using Platform::Failure;

void VexoCreditsAccountStore::startOneClickSignIn(Desktop& desktop) {
    Platform::spawn(runSignIn(&VexoCreditsAccountStore::signInByBrowser, &desktop));
}

void VexoCreditsAccountStore::startDeviceSignIn(Desktop& desktop) {
    Platform::spawn(runSignIn(&VexoCreditsAccountStore::signInByDeviceCode, &desktop));
}

void VexoCreditsAccountStore::cancelPendingSignIn() {
    // The fresh source is in place before the old one is stopped, so a token taken after this call
    // belongs to the next sign-in and is not stopped along with the last.
    std::exchange(m_signIn, {}).request_stop();
    isSigningIn = false;
    pendingConnectURL = std::nullopt;
    pendingDeviceSignIn = std::nullopt;
}

QCoro::Task<> VexoCreditsAccountStore::runSignIn(SignInFlow flow, Desktop* desktop) {
    // Comes before the flag is set and the token is taken: it clears isSigningIn and replaces
    // m_signIn, so a token taken earlier would already be stopped.
    cancelPendingSignIn();
    isSigningIn = true;
    lastError = std::nullopt;
    const std::stop_token stop = m_signIn.get_token();
    const Failure failure = co_await Failure::of((this->*flow)(desktop, stop));
    if (stop.stop_requested()) co_return; // what is pending now is a newer sign-in's
    if (failure) tell(failure);
    cancelPendingSignIn();
}

QCoro::Task<> VexoCreditsAccountStore::signInByBrowser(Desktop* desktop, std::stop_token stop) {
    co_await m_manager.startOneClickSignIn({.portalBase = portalBase(),
                                            .browser = desktop,
                                            .onConnectURLReady = [this](const QUrl& url) { pendingConnectURL = url; },
                                            .cancellation = stop});
    co_await tokenDidChange();
}

QCoro::Task<> VexoCreditsAccountStore::signInByDeviceCode(Desktop* desktop, std::stop_token stop) {
    const auto codes = co_await m_manager.startDeviceSignIn(GatewayAddress::appName(), stop);
    if (stop.stop_requested()) co_return;
    pendingDeviceSignIn = codes;
    if (const auto page = codes.verificationPage()) openInBrowser(*desktop, *page);
    co_await awaitApproval(codes, stop);
    // After a stop, the code on show may be a newer sign-in's and is left alone.
    if (!stop.stop_requested()) pendingDeviceSignIn = std::nullopt;
    co_await tokenDidChange();
}

// Returns once a token is saved.
QCoro::Task<> VexoCreditsAccountStore::awaitApproval(VexoDeviceSignInStart codes, std::stop_token stop) {
    using Kind = VexoDevicePollResult::Kind;
    DevicePollSchedule schedule(codes);
    for (const QDeadlineTimer deadline(schedule.lifetime); !deadline.hasExpired();) {
        // Even the first poll waits one interval. The deadline is looked at only between rounds,
        // so an approval that arrives in the last round still counts.
        co_await QCoro::sleepFor(schedule.interval);
        if (stop.stop_requested()) throw VexoCreditsError::signInCancelled();
        const Kind answer = (co_await m_manager.pollDeviceSignIn(codes.deviceCode, stop)).kind;
        if (answer == Kind::approved) co_return;
        if (answer == Kind::expired) break;
        if (answer == Kind::denied)
            throw VexoCreditsError::signInFailed(
                vexoText("Device connection was denied.", "Cihaz bağlantısı reddedildi."));
        if (answer == Kind::slowDown) schedule.slowDown();
    }
    throw VexoCreditsError::signInFailed(vexoText("Device approval code expired.", "Onay kodunun süresi doldu."));
}

QCoro::Task<bool> VexoCreditsAccountStore::saveManualToken(QString token) {
    token = token.trimmed();
    // A blank paste returns before cancelPendingSignIn, so a sign-in that is under way goes on.
    if (token.isEmpty()) {
        lastError =
            vexoText("Please paste a valid PellandOn token.", "Lütfen geçerli bir PellandOn jetonu yapıştırın.");
        co_return false;
    }
    cancelPendingSignIn();
    const std::stop_token stop = m_signIn.get_token();
    if (const Failure failure = co_await Failure::of(m_manager.redeemPastedToken(token, stop))) {
        // Once a newer sign-in or a sign-out has stopped this one, its failure is no longer shown,
        // but the result is still false.
        if (!stop.stop_requested()) tell(failure);
        co_return false;
    }
    co_await tokenDidChange();
    co_return *isSignedIn;
}
