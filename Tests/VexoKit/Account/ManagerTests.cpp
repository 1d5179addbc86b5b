/*
 * Runs the account manager against the fixture's gateway and checks the requests it sends and the
 * words it gives for failures. Tests put an answer into gateway.answers or gateway.deviceAnswer,
 * call one manager method, and compare the result, the recorded request or the saved token. Most
 * calls need signIn first, since without a token the manager refuses before sending.
 */
#include "Tests/VexoKit/Account/TestAccount.h"

using AccountAPI = TestAccount;

TEST_F(AccountAPI, SaysWhatWentWrong) {
    EXPECT_EQ(failureOf(manager.fetchProfile()), VexoCreditsError::notSignedIn().text());
    EXPECT_TRUE(gateway.requests.isEmpty());

    const QString token = signIn();
    // An empty override counts as a token that was given, so the saved one does not step in for
    // it.
    EXPECT_EQ(failureOf(manager.fetchProfile({.tokenOverride = ""})), VexoCreditsError::unauthorized().text());
    EXPECT_EQ(failureOf(manager.deleteAppBudget("  ")), "HTTP 400: Missing app identifier.");
    // A %1 in the body must come through untouched. The message is preferred to the error, JSON
    // without either is shown whole, and an empty body leaves just the status. HTML, invalid UTF-8
    // and a field of the wrong type are called unreadable, with the status added only for
    // failures.
    for (const auto& [status, body, text] :
         {std::tuple{500, "%1 down", "HTTP 500: %1 down"},
          {400, R"({"error":"bad","message":"No such app"})", "HTTP 400: No such app"},
          {422, R"({"detail":"Daily cap must not exceed 500"})",
           R"(HTTP 422: {"detail":"Daily cap must not exceed 500"})"},
          {500, "", "HTTP 500"},
          {502, "<h1>Proxy</h1>", "The server's answer can't be read (HTTP 502)."},
          {402, "\xff\xfe", "The server's answer can't be read (HTTP 402)."},
          {200, "<h1>Log in</h1>", "The server's answer can't be read."},
          {200, R"({"available_micros":"many"})", "The server's answer can't be read."}}) {
        gateway.answers["GET /v1/me"] = {status, "text/html", body};
        const auto failure = await(Platform::Failure::of(manager.fetchProfile()));
        EXPECT_EQ(failure.text(), text);
        // The detail is filled exactly when the text does not quote the server, so the cause is
        // not lost.
        EXPECT_EQ(failure.detail().isEmpty(), failure.text().startsWith("HTTP")) << failure.detail().toStdString();
    }
    EXPECT_EQ(savedToken(), token);

    // This address has no host, so sign-in stops before a request can be made.
    VexoCreditsAccountManager lost({.accountDirectory = folder.path(), .gatewayURLOverride = "///"});
    EXPECT_EQ(failureOf(lost.startDeviceSignIn("A")), "Invalid PellandOn API gateway URL.");
}

TEST_F(AccountAPI, SendsCapsAsNumbersOrNull) {
    signIn();
    // Writes the recorded body again in compact form, where Qt sorts the keys, so it can be
    // compared as text. The app name must come back trimmed but otherwise unchanged.
    const auto sent = [&](const VexoAppBudgetCaps& caps) {
        EXPECT_EQ(await(manager.saveAppBudget(" A/b?c#d ", caps)).value().app, "A/b?c#d");
        return QJsonDocument(gateway.requests.last().body).toJson(QJsonDocument::Compact);
    };
    // A daily or monthly cap that is missing or negative is sent as null. The threshold is left
    // out when not given, while a given 0 is sent as null.
    EXPECT_EQ(sent({12.5}), R"({"app":"A/b?c#d","daily_limit_credits":12.5,"monthly_limit_credits":null})");
    EXPECT_EQ(sent({-1, 7, 0}), R"({"app":"A/b?c#d","daily_limit_credits":null,)"
                                R"("low_balance_threshold_credits":null,"monthly_limit_credits":7})");
    EXPECT_EQ(QString::fromUtf8(gateway.requests.last().headers["x-pelland-app"]), app + "/" VEXO_VERSION " macOS");

    const auto before = gateway.requests.size();
    // JSON has no infinity or NaN, so the call must throw before a request goes out.
    for (const double endless : {qInf(), qQNaN()})
        EXPECT_THROW(await(manager.saveAppBudget("A", {5, endless})), Json::Error);
    EXPECT_EQ(gateway.requests.size(), before);

    // The name contains a slash, a question mark and a hash, which would cut or split the address
    // if they were not escaped.
    await(manager.deleteAppBudget("A/b?c#d"));
    EXPECT_TRUE(gateway.budgets.isEmpty());
}

TEST_F(AccountAPI, FindsTheSavedBudgetWhereverItStands) {
    signIn();
    // The budget may be the answer itself or stand under app_budget. A budget key of the wrong
    // kind is not skipped in favour of app_budget, and an unreadable answer to a successful save
    // means no budget, not a failure.
    for (const auto& [body, found] : {std::pair{R"({"app":"A"})", true},
                                      {R"({"app_budget":{"app":"A"}})", true},
                                      {R"({"budget":7,"app_budget":{"app":"A"}})", false},
                                      {"saved", false}}) {
        gateway.answers["PUT /v1/app-budgets"] = {200, "application/json", body};
        EXPECT_EQ(await(manager.saveAppBudget("A", {})).has_value(), found) << body;
    }
}

TEST_F(AccountAPI, ReadsEveryAnswerToAPoll) {
    using Kind = VexoDevicePollResult::Kind;
    for (const auto& [error, kind] : {std::pair{"authorization_pending", Kind::pending},
                                      {"slow_down", Kind::slowDown},
                                      {"access_denied", Kind::denied},
                                      {"expired_token", Kind::expired},
                                      {"invalid_grant", Kind::expired}}) {
        gateway.deviceAnswer = error;
        EXPECT_EQ(await(manager.pollDeviceSignIn("device-1")).kind, kind) << error;
    }
    // A blank token is no token, a token in a failed answer is not accepted, and error codes are
    // matched with their case.
    for (const auto& [status, body, text] :
         {std::tuple{200, R"({"access_token":" "})", "The server's answer can't be read (HTTP 200)."},
          {400, R"({"access_token":"t0ken"})", "The server's answer can't be read (HTTP 400)."},
          {400, R"({"error":"SLOW_DOWN"})", "HTTP 400: SLOW_DOWN"}}) {
        gateway.answers["POST /v1/device/token"] = {status, "application/json", body};
        const auto failure = await(Platform::Failure::of(manager.pollDeviceSignIn("device-1")));
        EXPECT_EQ(failure.text(), text);
        // The unreadable body held a token, which must not show up in the detail.
        EXPECT_FALSE(failure.detail().contains("t0ken"));
    }
    EXPECT_FALSE(savedToken());
}

TEST_F(AccountAPI, SignsOutWithoutAGateway) {
    // Nothing is expected to listen on port 1, so signing out has to remove the local token even
    // when the gateway can't be told.
    VexoCreditsAccountManager offline({.accountDirectory = folder.path(), .gatewayURLOverride = "http://127.0.0.1:1"});
    await(offline.saveToken("token"));
    await(offline.signOut());
    EXPECT_FALSE(await(offline.savedToken()));
}
