#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoKit/Account/VexoCreditsAccountManager.h"

enum class VexoCreditsHealthStatus { disconnected, healthy, warning, critical };

// The credits account as views show it. No operation throws: a failure stands in `lastError`. An answer that was asked
// for before a sign-in or a sign-out is dropped.
class VexoCreditsAccountStore : public Platform::TaskOwner {
    template<class T> using Published = Platform::Published<T>;

public:
    explicit VexoCreditsAccountStore(VexoCreditsAccountManager& manager) : m_manager(manager) {}
    ~VexoCreditsAccountStore();
    static VexoCreditsAccountStore& shared();

    // Written by the store alone.
    Published<bool> isSignedIn;
    Published<std::optional<VexoCreditAccountProfile>> profile;
    Published<QList<VexoGatewayAIProvider>> activeAIProviders;
    Published<bool> isRefreshing, isSigningIn, isSavingBudget;
    Published<std::optional<QUrl>> pendingConnectURL;
    Published<std::optional<VexoDeviceSignInStart>> pendingDeviceSignIn;
    Published<std::optional<QDateTime>> lastSyncedAt;
    Published<std::optional<QString>> lastError;

    std::optional<VexoCreditAccountProfile> connectedProfile() const; // none while signed out
    QString currentAppName() const;
    std::optional<VexoAppBudgetStatus> currentAppBudget() const;
    QList<VexoBudgetWarning> budgetWarnings() const;
    VexoCreditsHealthStatus healthStatus() const;
    bool hasWarningOrAlert() const;

    QCoro::Task<> refresh(); // returns at once while another runs
    // Also when another application has signed in or out. For views, as they appear.
    QCoro::Task<> refreshIfStale(double maxAgeSeconds = 300);
    QCoro::Task<> tokenDidChange(); // drops what was asked with the old one, and refreshes

    // Stops at the next sign-in or sign-out. Take it before asking for an AI reply, and bring it with the balance.
    std::stop_token session() const { return m_session.get_token(); }
    void applyLiveBillingBalance(std::optional<double> availableUSD, std::optional<double> creditsAvailable,
                                 std::stop_token session = {});

    // True once the change is made and the account is read again. Without a name they concern this application.
    QCoro::Task<bool> saveAppBudget(VexoAppBudgetCaps caps, QString app = {});
    QCoro::Task<bool> deleteAppBudget(QString app = {});

    // One sign-in at a time: each ends the one before.
    void startOneClickSignIn(Platform::Desktop& desktop);
    void startDeviceSignIn(Platform::Desktop& desktop);
    QCoro::Task<bool> saveManualToken(QString token);
    void cancelPendingSignIn();
    QCoro::Task<> signOut();

    void openTopUpPage(Platform::Desktop& desktop, VexoLanguage language) const;
    void openBudgetsPage(Platform::Desktop& desktop, VexoLanguage language) const;

private:
    QString portalBase() const;
    void beginSession();
    void showSignedOut();
    void tell(const Platform::Failure& failure);
    QCoro::Task<> refreshAnew();
    QCoro::Task<> load(std::stop_token stop);
    QString appOrThis(const QString& app) const;
    QCoro::Task<bool> followBudgetChange(QCoro::Task<Platform::Failure> change);

    using SignInFlow = QCoro::Task<> (VexoCreditsAccountStore::*)(Platform::Desktop*, std::stop_token);
    QCoro::Task<> runSignIn(SignInFlow flow, Platform::Desktop* desktop);
    QCoro::Task<> signInByBrowser(Platform::Desktop* desktop, std::stop_token stop);
    QCoro::Task<> signInByDeviceCode(Platform::Desktop* desktop, std::stop_token stop);
    QCoro::Task<> awaitApproval(VexoDeviceSignInStart codes, std::stop_token stop);

    VexoCreditsAccountManager& m_manager;
    std::stop_source m_session, m_refresh, m_signIn;
};
