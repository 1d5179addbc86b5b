#pragma once
#include "VexoKit/AI/Chat/VexoAIClient.h"

// A reply that is still being written. It is read as fast as it is taken; letting go of it ends the exchange.
//
//   const auto reply = client.completeStreaming(system, question, {config, key});
//   while (const auto fragment = co_await reply->next()) show(*fragment);
class VexoAIReplyStream : public Platform::TaskOwner {
public:
    VexoAIReplyStream(const VexoAIClient& client, const QJsonObject& body, VexoAICall call);
    ~VexoAIReplyStream();

    // Never an empty text. Nothing at the end, which a cancellation is too; a failure is thrown once. One at a time.
    QCoro::Task<std::optional<QString>> next();

private:
    QCoro::Task<> open(VexoAIClient client, QJsonObject body, VexoAICall call);
    QString readEvent(const QByteArray& line);
    QString readOllamaLine(const QByteArray& line);
    QJsonObject decode(const QByteArray& payload) const;
    void finish();

    const VexoAIProvider m_provider;
    const VexoAIClient::BillingHandler m_handOver;
    VexoAIBalance m_balance;
    std::stop_source m_stop;
    std::stop_callback<std::function<void()>> m_callerStops;
    std::shared_ptr<Platform::Http::Stream> m_body; // none once the reply has ended
    std::optional<QCoro::Task<>> m_opening;
};
