#pragma once
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/HttpServer.h"
#include <stop_token>

// Where the portal sends the browser back to: a port of this computer that is open for one sign-in.
class LoopbackRedirect : public Platform::TaskOwner {
public:
    using Redeem = std::function<QCoro::Task<QString>(QString code)>; // gives the token

    LoopbackRedirect(QString expectedState, Redeem redeem); // throws VexoCreditsError

    QString address() const;
    // A code that has come is redeemed to the end: neither the time nor the cancellation cuts in between.
    QCoro::Task<QString> token(std::chrono::milliseconds timeout, std::stop_token cancellation);

private:
    enum class Stage { waiting, redeeming, ended };

    QCoro::Task<Platform::Http::Reply> answer(Platform::Http::ServerRequest request);
    QCoro::Task<Platform::Http::Reply> redeem(QString code);
    void end(std::exception_ptr failure);

    const QString m_expectedState;
    const Redeem m_redeem;
    Stage m_stage = Stage::waiting;
    QString m_token;
    std::exception_ptr m_failure;
    Platform::Wakeup m_ended;
    std::optional<Platform::Http::Server> m_server;
};
