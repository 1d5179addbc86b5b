#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Account/AccountFiles.h"
#include "VexoKit/Account/Records/VexoCreditAccountProfile.h"
#include "VexoKit/Account/Records/VexoDeviceSignInStart.h"
#include "VexoKit/Account/Records/VexoGatewayAIModelsResponse.h"
#include "VexoKit/Account/VexoCreditsError.h"
#include <stop_token>

namespace Platform {
class Desktop;
namespace Http {
struct Request;
struct Response;
} // namespace Http
} // namespace Platform

struct VexoCreditsAccountOptions {
    std::optional<QString> accountDirectory, legacyAccountDirectory; // see AccountFiles
    std::optional<QString> gatewayURLOverride;
};

struct VexoCreditsCall {
    std::optional<QString> tokenOverride; // in place of the saved one
    std::stop_token cancellation;
};

struct VexoOneClickSignIn {
    QString portalBase = GatewayAddress::defaultPortalURL();
    std::chrono::milliseconds timeout = std::chrono::seconds(180);
    Platform::Desktop* browser = nullptr; // opens the portal's page
    bool syncSharedStore = false;
    std::function<void(const QUrl&)> onConnectURLReady;
    std::stop_token cancellation;
};

// The credits account at the gateway. The token is read from its file for every call, so that what another application
// of the suite did counts at once. Operations throw VexoCreditsError, or what the network, the disk or the JSON threw.
class VexoCreditsAccountManager : public Platform::TaskOwner {
public:
    explicit VexoCreditsAccountManager(const VexoCreditsAccountOptions& options = {}); // touches no file
    static VexoCreditsAccountManager& shared();

    // Carried out in the order in which they are called.
    QCoro::Task<std::optional<QString>> savedToken();
    QCoro::Task<> saveToken(QString token);
    QCoro::Task<> clearLocalToken();

    // Those that obtain a token have saved it when they return; none saves one after its cancellation.
    QCoro::Task<QString> startOneClickSignIn(VexoOneClickSignIn options);
    QCoro::Task<QString> redeemConnectCode(QString code, QString codeVerifier, std::stop_token cancellation = {});
    QCoro::Task<VexoDeviceSignInStart> startDeviceSignIn(QString clientName, std::stop_token cancellation = {});
    QCoro::Task<VexoDevicePollResult> pollDeviceSignIn(QString deviceCode, std::stop_token cancellation = {});
    QCoro::Task<> redeemPastedToken(QString token, std::stop_token cancellation = {}); // once the gateway takes it

    QCoro::Task<VexoCreditAccountProfile> fetchProfile(VexoCreditsCall call = {});
    QCoro::Task<VexoGatewayAIModelsResponse> fetchAvailableAIProviders(VexoCreditsCall call = {});
    // Gives the stored record, where the answer holds one.
    QCoro::Task<std::optional<VexoAppBudgetStatus>> saveAppBudget(QString app, VexoAppBudgetCaps caps,
                                                                  VexoCreditsCall call = {});
    QCoro::Task<> deleteAppBudget(QString app, VexoCreditsCall call = {});
    QCoro::Task<> signOut(); // needs no gateway; throws only when the token stays in its file

private:
    QString gateway() const { return GatewayAddress::resolvedGatewayURL(m_gatewayURLOverride); }
    Platform::Http::Request requestTo(const QByteArray& method, const QString& path, std::chrono::seconds timeout,
                                      const std::optional<QJsonObject>& body = {}) const;
    QCoro::Task<QString> tokenFor(VexoCreditsCall call);
    QCoro::Task<Platform::Http::Response> postForSignIn(QString path, QJsonObject body, std::stop_token cancellation);
    QCoro::Task<> keepToken(QString token, std::stop_token cancellation);

    const AccountFiles m_files;
    const std::optional<QString> m_gatewayURLOverride;
    Platform::SerialQueue m_fileQueue{QStringLiteral("account file")};
};
