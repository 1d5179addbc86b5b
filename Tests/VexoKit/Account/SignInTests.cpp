/*
 * Plays the browser's part in sign-in: the store opens an address on the scripted desktop, and the
 * tests read the redirect address and state from it and send HTTP requests to the loopback port
 * waiting there. A sign-in has to be started before the fixture's helpers are used, since they
 * work from the address opened last. Results are checked on both sides, as the page or status the
 * browser gets and as the store's error, flags and saved token. Where the order of events matters,
 * the gateway holds back a route until the test has put the other steps in place.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Network/Http.h"
#include "Tests/Support/Chromium.h"
#include "Tests/VexoKit/Account/TestAccount.h"
#include <gmock/gmock.h>

using testing::HasSubstr;
namespace Http = Platform::Http;

namespace {

struct SignIn : TestAccount {
    QString parameter(const QString& name) const {
        // Full decoding is needed because redirect_uri is used as an address again. Nothing may
        // call this before an address was opened, as last() needs a non-empty list.
        return QUrlQuery(desktop.opened.last()).queryItemValue(name, QUrl::FullyDecoded);
    }
    QCoro::Task<Http::Response> callback(const QString& target) {
        // The target is appended as it stands, so it has to bring its own leading slash.
        return Http::send({.url = parameter("redirect_uri") + target});
    }
    std::string pageAt(const QString& target) { return await(callback(target)).body.toStdString(); }
    // The query with which the portal sends back a browser whose user approved.
    QString approval() {
        const auto page = await(Http::send({.url = gateway.portalPage(desktop.opened.last())}));
        // Takes the link from "?code=" up to the next single quote. The loopback port hears
        // nothing yet, so a test can alter the query before passing it to callback().
        return "/" + QRegularExpression("\\?code=[^']*").match(QString::fromUtf8(page.body)).captured();
    }
    bool portCloses() {
        // Asks for the icon because that request is answered without ending a sign-in, so polling
        // does not disturb what it watches.
        return eventually([&] { return !failureOf(callback("/favicon.ico")).isEmpty(); });
    }
};

} // namespace

TEST_F(SignIn, ThroughThePortalInARealBrowser) {
    Chromium browser;
    const auto answer = [&](const QString& link) {
        browser.open(gateway.portalPage(desktop.opened.last()));
        browser.evaluate("document.getElementById('" + link + "').click()");
    };
    store.startOneClickSignIn(desktop);
    EXPECT_EQ(desktop.opened.last().host(), GatewayAddress::portalHost());
    EXPECT_EQ(*store.pendingConnectURL, desktop.opened.last());
    // Kept to show that the second attempt gets a new state and challenge instead of those of the
    // declined one.
    const QString firstState = parameter("state"), firstChallenge = parameter("code_challenge");
    answer("decline");
    EXPECT_TRUE(browser.shows("Connection declined"));
    ASSERT_TRUE(signInEnds());
    EXPECT_EQ(error(), "access_denied");

    store.startOneClickSignIn(desktop);
    EXPECT_NE(parameter("state"), firstState);
    EXPECT_NE(parameter("code_challenge"), firstChallenge);
    answer("approve");
    EXPECT_TRUE(browser.shows("✓ PellandOn Account Connected"));
    ASSERT_TRUE(signInEnds());
    EXPECT_EQ(error(), "");
    EXPECT_EQ(store.connectedProfile().value().email, "ada@example.org");
    EXPECT_FALSE(*store.pendingConnectURL);
    EXPECT_TRUE(portCloses());
}

TEST_F(SignIn, StrayAndSilentConnectionsDoNotHoldUpTheRealOne) {
    store.startOneClickSignIn(desktop);
    QTcpSocket silent, broken;
    // One socket connects and sends nothing; the other sends a request line without a path. The
    // first must not block the listener, and the second is dropped without a reply.
    for (auto* socket : {&silent, &broken}) socket->connectToHost("127.0.0.1", QUrl(parameter("redirect_uri")).port());
    broken.write("GET\r\n\r\n");
    EXPECT_TRUE(eventually([&] { return broken.state() == QAbstractSocket::UnconnectedState; }));
    EXPECT_EQ(broken.readAll(), "");
    EXPECT_EQ(await(callback("/favicon.ico")).status, 204);
    // %20 decodes to a blank, which counts as no code. The browser is told so, and the sign-in
    // goes on waiting for a proper callback.
    EXPECT_THAT(pageAt("/?code=%20"), HasSubstr("Missing authorization code"));

    // The query becomes "?code=first&code=%20" followed by the real code. Sign-in succeeds, so the
    // last of the repeated values counts and the blank before it is trimmed.
    EXPECT_EQ(await(callback(approval().replace("?code=", "?code=first&code=%20"))).status, 200);
    ASSERT_TRUE(signInEnds());
    EXPECT_TRUE(*store.isSignedIn);
}

TEST_F(SignIn, ABadCallbackEndsItAndKeepsTheAccount) {
    const QString token = signIn();
    struct Case {
        const char *pattern, *replacement, *page, *error;
    };
    const char* mismatch = "OAuth state mismatch during loopback sign-in.";
    for (const Case& each : {
             // The first two cases drop or alter the state, and the third spoils the code so that
             // the gateway refuses it. The last replaces everything from "code=" on:
             // %3Cb%3E+%26%2B%22 decodes to <b> &+" for the store's error, while the page shows
             // the same text escaped for HTML. The state is gone there too, yet the reported error
             // takes precedence over a mismatch.
             Case{"&state=.*", "", "Security state mismatch", mismatch},
             Case{"&state=", "&state=x", "Security state mismatch", mismatch},
             Case{"code=", "code=x", "expired or invalid", "HTTP 400: invalid_grant"},
             Case{"code=.*", "error=e&error_description=%3Cb%3E+%26%2B%22", "&lt;b&gt; &amp;+&quot;</p>", "<b> &+\""},
         }) {
        store.startOneClickSignIn(desktop);
        EXPECT_THAT(pageAt(approval().replace(QRegularExpression(each.pattern), each.replacement)),
                    HasSubstr(each.page));
        ASSERT_TRUE(signInEnds());
        EXPECT_EQ(error(), each.error);
        EXPECT_EQ(savedToken(), token);
        EXPECT_TRUE(*store.isSignedIn);
    }
}

TEST_F(SignIn, ATokenThatCannotBeSavedIsNoSuccess) {
    // A folder in the place of the account file makes writing the token fail after the gateway has
    // granted it.
    Platform::Files::makeFolder(folder.filePath("account.json"));
    store.startOneClickSignIn(desktop);
    EXPECT_THAT(pageAt(approval()), HasSubstr("could not be saved"));
    ASSERT_TRUE(signInEnds());
    EXPECT_THAT(error().toStdString(), HasSubstr("account.json"));
    EXPECT_FALSE(*store.isSignedIn);
}

TEST_F(SignIn, WithoutABrowserItsAddressCanBeCopied) {
    desktop.unhandledSchemes = {"https"};
    desktop.buttons = {"Copy Address"};
    store.startOneClickSignIn(desktop);
    EXPECT_TRUE(eventually([&] { return !desktop.clipboard.isEmpty(); }));
    EXPECT_EQ(QUrl(desktop.clipboard), *store.pendingConnectURL);
}

TEST_F(SignIn, EndsWhenNobodyComes) {
    // The value-initialised timeout is zero, so the wait ends at once. The manager is called
    // directly to get the failure of the task itself.
    EXPECT_EQ(failureOf(manager.startOneClickSignIn({.timeout = {}, .browser = &desktop})),
              "Browser sign-in timed out. Please try connecting again.");
    EXPECT_TRUE(portCloses());
}

TEST_F(SignIn, ALateReplySavesNoToken) {
    gateway.held = {"POST /v1/connect/token"};
    store.startOneClickSignIn(desktop);
    auto page = callback(approval());
    ASSERT_TRUE(gateway.receives("POST /v1/connect/token"));
    // Cancelling has to come while the token request is still held; once the route is released,
    // the token could be saved first.
    store.cancelPendingSignIn();
    gateway.held.clear();
    EXPECT_EQ(await(std::move(page)).status, 400);
    EXPECT_FALSE(savedToken());
    EXPECT_EQ(error(), "");
}

TEST_F(SignIn, ByDeviceCodeAfterAnAbandonedBrowser) {
    store.startOneClickSignIn(desktop);
    // Started while the browser sign-in still waits, so the newer one has to close the older one's
    // port without losing its own state.
    store.startDeviceSignIn(desktop);
    EXPECT_TRUE(portCloses());
    ASSERT_TRUE(gateway.receives("POST /v1/device/token"));
    ASSERT_TRUE(*store.isSigningIn) << "the older sign-in's end must leave this one alone";
    EXPECT_EQ(store.pendingDeviceSignIn->value().userCode, "WDJB-1001");
    EXPECT_EQ(desktop.opened.last(), QUrl(gateway.url() + "/device?code=WDJB-1001"));
    EXPECT_EQ(gateway.requestsTo("POST /v1/device/code").first().body["client"].toString(), app + " macOS");

    // Up to here the polls brought no token; with the answer cleared, the next one is approved.
    gateway.deviceAnswer.clear();
    ASSERT_TRUE(signInEnds());
    EXPECT_TRUE(*store.isSignedIn);
    EXPECT_FALSE(*store.pendingDeviceSignIn);
}

TEST_F(SignIn, ADeviceCodeIsDeniedOrExpiresAndACancelledOneAsksNoMore) {
    store.startDeviceSignIn(desktop);
    ASSERT_TRUE(eventually([&] { return store.pendingDeviceSignIn->has_value(); }));
    for (const auto& [answer, text] : {std::pair{"access_denied", "Device connection was denied."},
                                       {"expired_token", "Device approval code expired."}}) {
        gateway.deviceAnswer = answer;
        store.startDeviceSignIn(desktop);
        ASSERT_TRUE(signInEnds());
        EXPECT_EQ(error(), text);
        EXPECT_FALSE(*store.pendingDeviceSignIn);
    }
    // Three device sign-ins were started, but just two asked for a token, one for each refusal.
    // The first was replaced after it had its code and before it polled.
    EXPECT_EQ(gateway.requestsTo("POST /v1/device/token").size(), 2);
}

TEST_F(SignIn, APastedCodeCountsOnceTheGatewayTookIt) {
    const QString token = signIn();
    store.startOneClickSignIn(desktop);
    // Blank input is refused without touching the browser sign-in that is waiting, whereas a code
    // the gateway rejects ends that sign-in. Neither harms the saved account.
    EXPECT_FALSE(await(store.saveManualToken(" \n")));
    EXPECT_EQ(error(), "Please paste a valid PellandOn token.");
    EXPECT_TRUE(*store.isSigningIn);

    EXPECT_FALSE(await(store.saveManualToken("mistyped")));
    EXPECT_EQ(error(), "This connection code is not valid. Please copy it again.");
    EXPECT_FALSE(*store.isSigningIn);
    EXPECT_EQ(savedToken(), token);
    EXPECT_TRUE(*store.isSignedIn);

    EXPECT_TRUE(await(store.saveManualToken(" " + gateway.issueToken("bob@example.org") + "\n")));
    EXPECT_EQ(store.profile->value().email, "bob@example.org");
}
