/*
 * Checks how the account store keeps its state in step with the gateway when answers fail, arrive
 * late or overlap. A test signs in, scripts or holds gateway routes, starts one or more store
 * tasks and then compares the store's properties with the saved token. Tasks kept in variables are
 * already running when the next line executes, which is how the tests make them overlap. Held
 * routes have to be released before those tasks are awaited.
 */
#include "Tests/VexoKit/Account/TestAccount.h"

using AccountStore = TestAccount;
using Health = VexoCreditsHealthStatus;

static const QString profileRoute = "GET /v1/me";

TEST_F(AccountStore, KeepsWhatItKnowsUntilTheGatewayRefusesTheToken) {
    // Without a token a refresh sends nothing, yet it still counts as a sync and leaves no error.
    await(store.refresh());
    EXPECT_TRUE(gateway.requests.isEmpty());
    EXPECT_TRUE(*store.lastSyncedAt);
    EXPECT_EQ(error(), "");

    const QString token = signIn();
    // A failing model list is not reported, and the provider already known stays.
    gateway.answers["GET /v1/ai/models"] = {.status = 500};
    await(store.refresh());
    EXPECT_EQ(store.activeAIProviders->size(), 1);
    EXPECT_EQ(error(), "");

    gateway.answers[profileRoute] = {503, "text/plain", "later"};
    await(store.refresh());
    EXPECT_EQ(error(), "HTTP 503: later");
    EXPECT_TRUE(store.connectedProfile());

    // The scripted 503 has to go first, or it would hide the refusal that the emptied token list
    // is meant to cause.
    gateway.answers.clear();
    gateway.tokens.clear();
    await(store.refresh());
    EXPECT_EQ(error(), VexoCreditsError::unauthorized().text());
    EXPECT_EQ(store.healthStatus(), Health::disconnected);
    EXPECT_FALSE(*store.isRefreshing);
    EXPECT_EQ(savedToken(), token);
}

TEST_F(AccountStore, AsksOnlyWhenStaleOrWhenAnotherApplicationSignedOut) {
    signIn();
    gateway.requests.clear();
    await(store.refreshIfStale());
    EXPECT_TRUE(gateway.requests.isEmpty());
    // A permitted age of zero makes the answer just fetched stale, so one profile request follows.
    await(store.refreshIfStale(0));
    EXPECT_EQ(gateway.requestsTo(profileRoute).size(), 1);

    // Built from the same options, this manager shares the account folder. Its sign-out is noticed
    // by the next refreshIfStale() although the data is still fresh.
    VexoCreditsAccountManager sibling(options);
    await(sibling.signOut());
    EXPECT_TRUE(gateway.tokens.isEmpty());
    await(store.refreshIfStale());
    EXPECT_FALSE(*store.isSignedIn);
    EXPECT_TRUE(store.activeAIProviders->isEmpty());
}

TEST_F(AccountStore, AnswersFromBeforeASignOutAreDropped) {
    signIn();
    gateway.requests.clear();
    gateway.held = {profileRoute, "PUT /v1/app-budgets"};
    auto refresh = store.refresh();
    auto saving = store.saveAppBudget({5});
    auto pasting = store.saveManualToken(gateway.issueToken());
    const auto chatBegun = store.session();
    // The refresh and the check of the pasted token make up the two profile requests. Waiting for
    // all three proves that they left before the sign-out.
    ASSERT_TRUE(gateway.receives(profileRoute, 2) && gateway.receives("PUT /v1/app-budgets"));
    gateway.held.clear();
    await(store.signOut());

    await(std::move(refresh));
    EXPECT_FALSE(await(std::move(saving)));
    EXPECT_FALSE(await(std::move(pasting)));
    // The session was taken before the sign-out, so the balance of a chat begun under the old
    // account is ignored.
    store.applyLiveBillingBalance(1.5, {}, chatBegun);
    EXPECT_FALSE(*store.isSignedIn || *store.profile || *store.isRefreshing || *store.isSavingBudget);
    EXPECT_FALSE(savedToken());
    EXPECT_EQ(error(), "");
}

TEST_F(AccountStore, ASlowSignOutLeavesTheNextSignInAlone) {
    signIn();
    gateway.held = {"POST /v1/logout"};
    auto leaving = store.signOut();
    // Bob signs in while the logout request is still held; the end of the older sign-out must not
    // remove his token.
    const QString token = signIn("bob@example.org");
    gateway.held.clear();
    await(std::move(leaving));
    EXPECT_EQ(savedToken(), token);
    EXPECT_TRUE(*store.isSignedIn);
}

TEST_F(AccountStore, AChangedCapIsReadAgainThoughARefreshIsRunning) {
    signIn();
    gateway.requests.clear();
    gateway.held = {profileRoute};
    auto older = store.refresh();
    ASSERT_TRUE(gateway.receives(profileRoute));
    auto saving = store.saveAppBudget({12.5}, " ");
    EXPECT_FALSE(await(store.deleteAppBudget())) << "one change at a time";
    // The older refresh asked before the cap changed, so its answer cannot be relied on for the
    // new cap. Saving therefore sends a second profile request instead of joining the one under
    // way.
    ASSERT_TRUE(gateway.receives(profileRoute, 2));
    gateway.held.clear();
    EXPECT_TRUE(await(std::move(saving)));
    await(std::move(older));
    EXPECT_EQ(store.currentAppBudget().value().dailyLimitCredits, 12.5);
    EXPECT_FALSE(*store.isRefreshing || *store.isSavingBudget);
}

TEST_F(AccountStore, ABalanceFromAReplyStandsInForAProfile) {
    // Values that are not finite are ignored entirely, so neither a sign-in nor a sync time
    // appears.
    store.applyLiveBillingBalance(qQNaN(), qInf());
    EXPECT_FALSE(*store.isSignedIn || *store.lastSyncedAt);
    store.applyLiveBillingBalance(1.5, {}, store.session());
    // 1.5 credits become 1.5 × 1,000,000 = 1,500,000 micros. With no separate available amount
    // given, the balance serves for both.
    EXPECT_EQ(store.connectedProfile(),
              (VexoCreditAccountProfile{.balanceMicros = 1'500'000, .availableMicros = 1'500'000, .lowBalance = true}));
}

TEST_F(AccountStore, HealthFollowsBalanceCapsAndWarnings) {
    signIn();
    // A spending ratio warns from 0.8 on: 79.9 of 100 is 0.799 and healthy, 8 of 10 is 0.8 and a
    // warning. A limit of 0 means no cap, so nothing is divided by it. In the app_budgets list
    // another application's entry is ignored, and names as well as severities match whatever their
    // case.
    const QList<std::pair<QString, Health>> cases{
        {R"({})", Health::healthy},
        {R"({"available_micros":0})", Health::critical},
        {R"({"low_balance":true})", Health::warning},
        {R"({"current_app_budget":{"app":"A","exceeded":true}})", Health::critical},
        {R"({"current_app_budget":{"app":"A","near_limit":true}})", Health::warning},
        {R"({"current_app_budget":{"app":"A","daily_ratio":0.8}})", Health::warning},
        {R"({"current_app_budget":{"app":"A","daily_limit_credits":100,"spent_today_credits":79.9}})", Health::healthy},
        {R"({"current_app_budget":{"app":"A","monthly_limit_credits":10,"spent_month_credits":8}})", Health::warning},
        {R"({"current_app_budget":{"app":"A","monthly_limit_credits":0,"spent_month_credits":8}})", Health::healthy},
        {R"({"app_budgets":[{"app":"Another","exceeded":true}]})", Health::healthy},
        {R"({"app_budgets":[{"app":")" + app.toUpper() + R"(","exceeded":true}]})", Health::critical},
        {R"({"budget_warnings":[{"kind":"k","severity":"info","message":"m"}]})", Health::warning},
        {R"({"budget_warnings":[{"kind":"k","severity":"CRITICAL","message":"m"}]})", Health::critical},
    };
    for (const auto& [profile, health] : cases) {
        gateway.profile = Json::read<QJsonObject>(profile.toUtf8());
        await(store.refresh());
        EXPECT_EQ(store.healthStatus(), health) << profile.toStdString();
    }
}

TEST_F(AccountStore, TheOldSessionsEndIsNoNewsWhileANewSignInWaits) {
    signIn();
    gateway.tokens.clear();
    store.startDeviceSignIn(desktop);
    ASSERT_TRUE(eventually([&] { return store.pendingDeviceSignIn->has_value(); }));
    // The old token is refused here, but the waiting device code must survive and no error may
    // cover it.
    await(store.refreshIfStale(0)); // as the wallet does when it opens again
    EXPECT_EQ(error(), "");
    EXPECT_TRUE(store.pendingDeviceSignIn->has_value());
}
