#pragma once
#include "Platform/Network/Http.h"
#include "VexoKit/AI/Chat/VexoAIClientError.h"
#include "VexoKit/AI/VexoAIConfig.h"
#include <QJsonArray>
#include <QJsonObject>

class VexoAIReplyStream;
class VexoCreditsAccountManager;

struct VexoAIBalance {
    std::optional<double> availableUSD, creditsAvailable;
    bool operator==(const VexoAIBalance&) const = default;
};

// Whom to ask, and for how long the answer is wanted.
struct VexoAICall {
    VexoAIConfig config;
    QString apiKey = {}; // without one the gateway is given the account's token
    std::stop_token cancellation = {};
};

// Asks a provider for one reply. It is a value: what it has begun goes on without it. Operations throw
// VexoAIClientError or Platform::Http::Error.
class VexoAIClient {
public:
    using BillingHandler = std::function<void(const VexoAIBalance&)>;

    // Without a handler, the balance that comes with the gateway's replies goes to the shared account store.
    explicit VexoAIClient(VexoCreditsAccountManager& accountManager, BillingHandler onBillingUpdate = {})
        : m_accountManager(&accountManager)
        , m_onBillingUpdate(std::move(onBillingUpdate)) {}

    QCoro::Task<QString> complete(QString systemPrompt, QString userPrompt, VexoAICall call) const;
    // The request leaves at once.
    std::unique_ptr<VexoAIReplyStream> completeStreaming(const QString& systemPrompt, const QString& userPrompt,
                                                         VexoAICall call) const;
    // For a conversation of one's own making; the model is added to `body`. Any status is an answer.
    QCoro::Task<Platform::Http::Response> post(QJsonObject body, VexoAICall call) const;

    static QJsonObject message(const QString& role, const QString& content);
    static QJsonObject replyObject(const Platform::Http::Response& response); // or throws what the answer says
    static VexoAIClientError parseHTTPError(int statusCode, const QByteArray& data);
    static VexoAIBalance extractBillingBalance(const Platform::Http::Headers& headers, const QJsonObject& jsonObject);

private:
    friend VexoAIReplyStream;
    QCoro::Task<Platform::Http::Request> buildRequest(QJsonObject body, VexoAICall call) const;
    // Taken before a request, so that the balance of an account that has signed out meanwhile is dropped.
    BillingHandler billingHandOver(VexoAIProvider provider) const;

    VexoCreditsAccountManager* m_accountManager;
    BillingHandler m_onBillingUpdate;
};
