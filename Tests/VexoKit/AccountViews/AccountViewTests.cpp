/*
 * Operates the account widgets as a user would, by clicking, typing and reading the text on a
 * screen, with the real store and the scripted gateway behind them. An action on the screen runs
 * through the store to the gateway, and the tests check both what is shown afterwards and what the
 * gateway received. Since answers arrive asynchronously, results that depend on the gateway are
 * waited for. Routes are held where a test has to act while a save is still running.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoKit/Account/TestAccount.h"
#include "VexoKit/AccountViews/VexoCreditsAndBudgetCard.h"
#include "VexoKit/AccountViews/VexoCreditsHeaderPill.h"
#include "VexoKit/AccountViews/VexoCreditsWalletPopover.h"
#include "VexoKit/Look/VexoGlass.h"

namespace {

struct AccountViews : TestAccount {
    const VexoCreditsContext context{store, desktop, VexoGlassTokens::accentCyan};
    const QString otherOptions = "Other sign-in options (Device Code, Connection Code)";

    // The language is set for the whole program and one test switches it to Turkish, so each test
    // starts by putting it back to English.
    AccountViews() {
        installVexoLook(VexoProductPalette::deepCobalt);
        VexoLanguage::setCurrent(VexoLanguage::en);
    }
    // Waits for the text and, if it does not come, reports everything the screen shows instead.
    static testing::AssertionResult comesToShow(Screen& screen, const QString& text) {
        if (screen.waitFor([&] { return screen.shows(text); })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << screen.text().toStdString();
    }
};

} // namespace

TEST_F(AccountViews, ThePillShowsTheSavedAccountAndOpensItsWallet) {
    // Saved through the manager and not the store, so the pill has to find the account by itself,
    // as it would after a start of the program.
    await(manager.saveToken(gateway.issueToken()));
    // With 1,000,000 micros to a credit, 12,500,000 available reads as 12.5 and 2,000,000 held as
    // 2.
    gateway.profile = Json::read<QJsonObject>(R"({"available_micros":12500000,"credit_unit_micros":1000000,
        "held_micros":2000000,"budget_warnings":[{"kind":"k","severity":"info","message":"Running low"}]})");
    Screen screen(VexoCreditsHeaderPill(context));
    ASSERT_TRUE(comesToShow(screen, "12.5 cr"));
    EXPECT_EQ(screen.widget("12.5 cr")->toolTip(), "12.5 cr · ada@example.org — Running low");
    screen.click("12.5 cr");
    for (const char* text : {"≈ $12.50", "ada@example.org", "· Held: 2", "Running low"})
        EXPECT_TRUE(screen.shows(text)) << text;
    screen.click("Top Up ↗");

    // Switched while the wallet is open: the texts, the decimal sign and the portal page opened
    // next must all follow.
    VexoLanguage::setCurrent(VexoLanguage::tr);
    ASSERT_TRUE(comesToShow(screen, "12,5 kr"));
    screen.click("Portalda Yönet ↗");
    EXPECT_EQ(desktop.opened, (QList<QUrl>{gateway.url() + "/en/credits", gateway.url() + "/kullanim"}));
    screen.click("Çıkış");
    EXPECT_TRUE(screen.shows("Tarayıcı Üzerinden Giriş Yap ↗"));
    screen.key(Qt::Key_Escape);
    EXPECT_TRUE(screen.shows("Kredi"));
}

TEST_F(AccountViews, CapsAreTypedSavedAndCleared) {
    signIn();
    Screen screen(VexoCreditsWalletPopover(context), {352, 700});
    screen.click("Edit");
    EXPECT_FALSE(screen.shows("Clear"));
    // The decimal comma is accepted, but the negative monthly cap stops the whole form. The single
    // PUT counted further down shows that this first attempt sent nothing.
    screen.type("Daily Cap (cr)", "12,5");
    screen.type("Monthly Cap (cr)", "-1");
    screen.click("Save Caps");
    EXPECT_TRUE(screen.shows("Enter valid non-negative numbers (or leave blank for unlimited)."));

    screen.type("Monthly Cap (cr)", "");
    screen.click("Save Caps");
    ASSERT_TRUE(comesToShow(screen, "App limits updated."));
    ASSERT_EQ(gateway.requestsTo("PUT /v1/app-budgets").size(), 1);
    // A field left blank is sent as an explicit null, which means no limit, and not as 0.
    EXPECT_EQ(gateway.budgets[app],
              (QJsonObject{{"app", app}, {"daily_limit_credits", 12.5}, {"monthly_limit_credits", QJsonValue()}}));
    EXPECT_TRUE(screen.shows("0 / 12.5 cr (0%)"));

    // The failed removal must also take away the earlier message of success, or both would stand
    // side by side.
    gateway.answers["DELETE /v1/app-budgets/" + app] = {500, "text/plain", "no"};
    screen.click("Clear");
    ASSERT_TRUE(comesToShow(screen, "HTTP 500: no"));
    EXPECT_FALSE(screen.shows("App limits updated."));

    screen.click("Hide");
    screen.click("Edit");
    // Opening the editor again fills it from the saved cap, 12.5, written with two decimals.
    EXPECT_EQ(screen.widget<QLineEdit>("Daily Cap (cr)")->text(), "12.50");
    gateway.answers.clear();
    screen.click("Clear");
    ASSERT_TRUE(comesToShow(screen, "Caps removed."));
    EXPECT_EQ(screen.widget<QLineEdit>("Daily Cap (cr)")->text(), "");
    EXPECT_FALSE(screen.shows("Clear") || screen.shows("HTTP 500: no"));
}

TEST_F(AccountViews, OnlyWhatIsSavedIsCalledSo) {
    signIn();
    Screen screen(VexoCreditsWalletPopover(context), {352, 700});
    // Saves what the field holds, then types another cap while that request is held. With enters
    // set, Return is pressed as well before the request is released.
    const auto typeWhileSaving = [&](const QString& cap, bool enters) {
        gateway.held = {"PUT /v1/app-budgets"};
        screen.click("Save Caps");
        screen.type("Daily Cap (cr)", cap);
        if (enters) screen.key(Qt::Key_Return);
        gateway.held.clear();
        EXPECT_TRUE(screen.waitFor([&] { return !*store.isSavingBudget; }));
    };
    screen.click("Edit");
    screen.type("Daily Cap (cr)", "5");
    typeWhileSaving("50", false);
    // 5 was saved but the field now reads 50, so claiming success would seem to speak of the 50.
    EXPECT_FALSE(screen.shows("App limits updated."));
    EXPECT_EQ(gateway.budgets[app]["daily_limit_credits"], 5);

    // The click sends the 50 left in the field. Return asks for 70 during that save, and this
    // request must not be lost, so the gateway ends with 70.
    typeWhileSaving("70", true);
    ASSERT_TRUE(comesToShow(screen, "App limits updated."));
    EXPECT_EQ(gateway.budgets[app]["daily_limit_credits"], 70);
}

TEST_F(AccountViews, ASaveOutlivesItsEditor) {
    signIn();
    {
        // The screen is destroyed at the end of this block while its request is still held. The
        // save belongs to the store and finishes without the widget.
        Screen screen(VexoCreditsWalletPopover(context), {352, 700});
        gateway.held = {"PUT /v1/app-budgets"};
        screen.click("Edit");
        screen.type("Daily Cap (cr)", "5");
        screen.click("Save Caps");
    }
    gateway.held.clear();
    ASSERT_TRUE(eventually([&] { return !*store.isSavingBudget; }));
    EXPECT_EQ(store.currentAppBudget().value().dailyLimitCredits, 5);
}

TEST_F(AccountViews, SpendingIsMeasuredAgainstItsCap) {
    signIn();
    Screen screen(VexoCreditsAndBudgetCard(context));
    EXPECT_FALSE(screen.shows("Today"));
    // A cap of 0 reads as no cap even when a ratio is given. Without a ratio it is computed, 12.5
    // / 100 being rounded to 13%; a given ratio wins, so 9 of 10 shows 50%. Percentages stop at
    // 999 either way: 500 / 10 would be 5000%. Of the two flags, exceeded outranks near_limit.
    for (const auto& [fields, text] : {
             std::pair{R"("spent_today_credits":7.25,"daily_limit_credits":0,"daily_ratio":0.5)", "7.25 cr · No cap"},
             {R"("spent_month_credits":12.5,"monthly_limit_credits":100)", "12.5 / 100 cr (13%)"},
             {R"("spent_today_credits":9,"daily_limit_credits":10,"daily_ratio":0.5)", "9 / 10 cr (50%)"},
             {R"("spent_today_credits":500,"daily_limit_credits":10)", "500 / 10 cr (999%)"},
             {R"("daily_limit_credits":10,"daily_ratio":-1e300)", "0 / 10 cr (-999%)"},
             {R"("near_limit":true)", "Near Cap"},
             {R"("near_limit":true,"exceeded":true)", "Cap Reached"},
         }) {
        // The entry is stored under the running application's name but calls itself Studio, and
        // the heading uses that name.
        gateway.budgets[app] = Json::read<QJsonObject>(R"({"app":"Studio",)" + QByteArray(fields) + '}');
        await(store.refresh());
        screen.settle();
        EXPECT_TRUE(screen.shows(text) && screen.shows("Studio Spending")) << screen.text().toStdString();
    }
}

TEST_F(AccountViews, EachDeviceCodeIsCopiedAnew) {
    Screen screen(VexoCreditsAndBudgetCard(context));
    screen.click(otherOptions);
    // A cancelled code is not used again: the second round must show and copy the next one, not
    // the first left on the clipboard.
    for (const char* code : {"WDJB-1001", "WDJB-1002"}) {
        screen.click("Device Code");
        ASSERT_TRUE(comesToShow(screen, code));
        screen.click("Copy");
        EXPECT_EQ(desktop.clipboard, code);
        EXPECT_TRUE(screen.shows("Copied"));
        screen.click("Cancel");
        EXPECT_FALSE(screen.shows(code));
    }
}

TEST_F(AccountViews, AnotherAccountIsConnectedByItsCode) {
    signIn();
    Screen screen(VexoCreditsWalletPopover(context), {352, 700});
    const QString field = "Paste the connection code";
    for (const QString& step : {QString("Switch Account"), otherOptions, QString("Connection Code")})
        screen.click(step);
    screen.type(field, "mistyped");
    screen.click("Save");
    ASSERT_TRUE(comesToShow(screen, "This connection code is not valid. Please copy it again."));
    // A refused code stays in the field so that it can be corrected.
    EXPECT_EQ(screen.widget<QLineEdit>(field)->text(), "mistyped");

    screen.type(field, gateway.issueToken("bob@example.org"));
    screen.click("Save");
    ASSERT_TRUE(comesToShow(screen, "bob@example.org"));
    EXPECT_TRUE(screen.waitFor([&] { return !screen.shows(otherOptions); }));
}

TEST_F(AccountViews, AReopenedWalletShowsTheDeviceCodeThatIsWaiting) {
    signIn();
    store.startDeviceSignIn(desktop);
    ASSERT_TRUE(eventually([&] { return store.pendingDeviceSignIn->has_value(); }));
    Screen screen(VexoCreditsWalletPopover(context), {352, 700});
    // Checked without waiting, because the code was in the store before the wallet was built.
    EXPECT_TRUE(screen.shows("WDJB-1001"));
}
