/*
 * Runs the local server that receives the browser's redirect, and gives the resulting token to the
 * coroutine waiting in token(). The stage only moves forward, from waiting to ended, with
 * redeeming in between if a code with the right state came. Requests and the waiting coroutine
 * meet in the stage, the token and the failure, which end() completes before it wakes the waiter.
 */
#include "VexoKit/Account/SignIn/LoopbackRedirect.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include "VexoKit/Account/SignIn/SignInPage.h"
#include "VexoKit/Account/VexoCreditsError.h"
#include "VexoKit/Texts/VexoText.h"
#include <QTimer>

using namespace Platform::Http;
using namespace Qt::StringLiterals;

static std::optional<Reply> pageFor(const Refusal& refusal) {
    // Where not even a request line or a whole head arrived there is nothing to answer with a
    // page.
    const bool isNoRequest = refusal.kind == Refusal::Kind::headCutOff || refusal.kind == Refusal::Kind::badRequestLine;
    return isNoRequest ? std::nullopt : std::optional(SignInPage::invalidRequest());
}

LoopbackRedirect::LoopbackRedirect(QString expectedState, Redeem redeem)
    : m_expectedState(std::move(expectedState))
    , m_redeem(std::move(redeem)) {
    try {
        // Opened last, when the members its handler uses are in place. It is also declared last,
        // so it is destroyed before them.
        m_server.emplace([this](ServerRequest request) { return answer(std::move(request)); },
                         Server::Options{.refusal = pageFor});
    } catch (const Platform::Error&) {
        throw VexoCreditsError::signInFailed(
            vexoText("Could not bind loopback callback port.", "Yerel geri çağrı portu bağlanamadı."));
    }
}

QString LoopbackRedirect::address() const { return u"http://127.0.0.1:%1"_s.arg(m_server->port()); }

QCoro::Task<QString> LoopbackRedirect::token(std::chrono::milliseconds timeout, std::stop_token cancellation) {
    // A cancellation posted to the main thread may run after this object is gone; the copied
    // lifetime keeps it from touching the members then. The stage check leaves a redemption under
    // way, or a result already there, alone.
    const auto giveUp = [this, alive = lifetime()](const VexoCreditsError& why) {
        if (alive && m_stage == Stage::waiting) end(std::make_exception_ptr(why));
    };
    QTimer patience;
    patience.callOnTimeout([giveUp] { giveUp(VexoCreditsError::signInTimedOut()); });
    patience.start(timeout);
    // A stop callback runs on the thread that asks for the stop, or right here if that was asked
    // before, so the work is passed to the main thread, where the stage is used.
    const std::stop_callback onCancel(
        cancellation, [giveUp] { Platform::onMainThread([giveUp] { giveUp(VexoCreditsError::signInCancelled()); }); });

    while (m_stage != Stage::ended) co_await m_ended;
    if (m_failure) std::rethrow_exception(m_failure);
    co_return m_token;
}

QCoro::Task<Reply> LoopbackRedirect::answer(ServerRequest request) {
    // Browsers ask for these by themselves, so they must not count as the redirect.
    if (request.path == u"/favicon.ico" || request.path == u"/robots.txt") co_return Reply{.status = 204};
    // A reloaded tab ends here too, so a code is not redeemed twice.
    if (!request.path.startsWith(u'/') || m_stage != Stage::waiting) co_return SignInPage::invalidRequest();
    const auto value = [&](const QString& name) { return request.lastQueryValue(name).value_or(QString()); };

    if (const QString error = value(u"error"_s); !error.isEmpty()) {
        const QString reason = request.lastFormValue(u"error_description"_s).value_or(error);
        end(std::make_exception_ptr(VexoCreditsError::signInFailed(reason)));
        co_return SignInPage::declined(reason);
    }
    const QString code = value(u"code"_s).trimmed();
    // The stage stays at waiting, so a later redirect with a code can still succeed.
    if (code.isEmpty()) co_return SignInPage::missingCode();
    // The state ties the redirect to this very sign-in. With another one the code is not redeemed
    // and the waiting caller gets an error.
    if (!Platform::Security::constantTimeEqual(value(u"state"_s).trimmed().toUtf8(), m_expectedState.toUtf8())) {
        end(std::make_exception_ptr(VexoCreditsError::signInFailed(vexoText(
            "OAuth state mismatch during loopback sign-in.", "Geri çağrı güvenlik doğrulaması başarısız oldu."))));
        co_return SignInPage::stateMismatch();
    }
    co_return co_await redeem(code);
}

QCoro::Task<Reply> LoopbackRedirect::redeem(QString code) {
    // Set before the first suspension: requests and timeouts that come during the exchange must
    // find the stage changed.
    m_stage = Stage::redeeming;
    try {
        m_token = co_await m_redeem(code);
        end(nullptr);
        co_return SignInPage::connected();
    } catch (const Platform::Files::Error& error) {
        end(std::current_exception());
        co_return SignInPage::notSaved(error.text());
    } catch (const std::exception&) {
        end(std::current_exception());
        co_return SignInPage::codeRejected();
    }
}

// No failure means success, and m_token must be set by then. The stage changes before the wake,
// since the waiter looks at it again and would otherwise go back to sleep.
void LoopbackRedirect::end(std::exception_ptr failure) {
    m_stage = Stage::ended;
    m_failure = std::move(failure);
    m_ended.wake();
}
