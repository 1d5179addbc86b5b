/*
 * Checks the value types behind accounts and sign-in without a network or fixture. Profiles are
 * read from JSON and updated from reply balances, web addresses are built per language, and
 * polling times are kept within bounds. Much of it concerns the edges: missing fields, sums beyond
 * 64 bits, numbers that aren't finite, and addresses that aren't web pages.
 */
#include "VexoKit/Account/Records/VexoCreditAccountProfile.h"
#include "VexoKit/Account/SignIn/DevicePollSchedule.h"
#include "VexoKit/Account/SignIn/VexoPKCECrypto.h"
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using Profile = VexoCreditAccountProfile;

static constexpr qint64 most = std::numeric_limits<qint64>::max();

TEST(CreditsProfile, FillsInWhatTheGatewayLeavesOut) {
    EXPECT_EQ(Json::read<Profile>("{}"), Profile());
    // A missing balance is available plus held, 7 + 5 = 12, while one that is sent stays as it is.
    // A sum too large for 64 bits stops at the maximum instead of wrapping round.
    EXPECT_EQ(Json::read<Profile>(R"({"held_micros":5,"available_micros":7})").balanceMicros, 12);
    EXPECT_EQ(Json::read<Profile>(R"({"held_micros":5,"available_micros":7,"balance_micros":3})").balanceMicros, 3);
    EXPECT_EQ(Json::read<Profile>(R"({"held_micros":5,"available_micros":9223372036854775807})").balanceMicros, most);
    // A unit below 1 is raised to 1; null counts as missing and gives the default of 1000.
    EXPECT_EQ(Json::read<Profile>(R"({"credit_unit_micros":-4})").creditUnitMicros, 1);
    EXPECT_EQ(Json::read<Profile>(R"({"credit_unit_micros":null})").creditUnitMicros, 1000);
    EXPECT_THROW(Json::read<Profile>(R"({"email":7})"), Json::Error);
    EXPECT_THROW(Json::read<Profile>(R"({"current_app_budget":{}})"), Json::Error);
}

TEST(CreditsProfile, TakesTheBalanceOfAReply) {
    struct Case {
        std::optional<double> dollars, credits;
        qint64 micros;
        bool low;
    };
    const Profile before{.heldMicros = 10, .availableMicros = 77, .creditUnitMicros = 2};
    // With a unit of 2 micros, 1.25 credits are 2.5 and round to 3, and 2000 credits are 4000.
    // Dollars win over credits when they are finite: 1.5 gives 1,500,000, -3 is raised to 0, and
    // 1e300 stops at the maximum. NaN hands over to the credits.
    for (const Case& each : {Case{{}, 1.25, 3, true}, Case{-3, 9, 0, true}, Case{qQNaN(), 2000, 4000, false},
                             Case{1.5, 1, 1'500'000, false}, Case{1e300, {}, most, false}}) {
        const Profile after = before.updatingBalance(each.dollars, each.credits);
        EXPECT_EQ(after.availableMicros, each.micros);
        // Limits the amount before adding the 10 held micros, so that the expected value itself
        // can't overflow.
        EXPECT_EQ(after.balanceMicros, std::min(each.micros, most - 10) + 10);
        EXPECT_EQ(after.lowBalance, each.low) << each.micros;
    }
    // With neither number usable, the profile stays untouched.
    EXPECT_EQ(before.updatingBalance(qInf(), {}), before);
    // Exactly at the threshold is not yet low.
    EXPECT_FALSE(Profile{.lowBalanceThresholdCredits = 5}.updatingBalance({}, 5).lowBalance);
}

TEST(PortalAddress, FollowsTheLanguageAndIsOnlyEverAWebPage) {
    using namespace GatewayAddress;
    // Slashes at the end of the base are dropped before the path is added. Turkish has its own
    // paths; German gets the English ones.
    EXPECT_EQ(topUpURL("https://p.example/", VexoLanguage::tr), QUrl("https://p.example/kredi"));
    EXPECT_EQ(topUpURL("https://p.example", VexoLanguage::de), QUrl("https://p.example/en/credits"));
    EXPECT_EQ(budgetsURL("http://p.example//", VexoLanguage::tr), QUrl("http://p.example/kullanim"));
    EXPECT_EQ(budgetsURL("http://p.example", VexoLanguage::en), QUrl("http://p.example/en/usage"));
    for (const char* base :
         {"", "/usr/bin", "file:///usr/bin", "smb://p.example", "javascript:alert(1)//", "https://a b"})
        EXPECT_FALSE(topUpURL(base, VexoLanguage::en)) << base;
    // The complete address is not a web page, so the plain one is used instead.
    const VexoDeviceSignInStart codes{.verificationURI = "https://p.example", .verificationURIComplete = "file:///x"};
    EXPECT_EQ(codes.verificationPage(), QUrl("https://p.example"));
}

TEST(ProofKey, MatchesTheExampleOfRFC7636) {
    // The 32 bytes of the hash become 43 characters because the padding is left off.
    EXPECT_EQ(VexoPKCECrypto::sha256Base64URL("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
              "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
}

TEST(DevicePolling, StaysWithinItsBounds) {
    // Counts this large would overflow when converted to finer time units, hence the limit of a
    // day checked below.
    const DevicePollSchedule hasty({.expiresIn = 30, .interval = 1}), endless({.expiresIn = most, .interval = most});
    EXPECT_EQ(hasty.lifetime, 60s);
    EXPECT_EQ(hasty.interval, 3s);
    EXPECT_LE(std::max(endless.lifetime, endless.interval), 24h);
    // Slowing down lengthens 3 seconds to 6 but stops at 20, which is also where a start of 25
    // ends up.
    for (const auto& [interval, slower] : {std::pair{3, 6s}, {18, 20s}, {25, 20s}}) {
        DevicePollSchedule schedule({.interval = interval});
        schedule.slowDown();
        EXPECT_EQ(schedule.interval, slower);
    }
}
