#pragma once
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Command.h"
#include <gtest/gtest.h>

// A private Tor network; Tor/network says what it is made of.
//
//   if (!TorNetwork::enter()) return;
namespace TorNetwork {

inline const QString exitAddress = QStringLiteral("127.0.0.99");

inline QString file(const QString& name) { return qEnvironmentVariable("VEXO_TOR_NETWORK") + u'/' + name; }

// Outside, it runs the current test once more as a process inside, takes over its result and returns false.
inline bool enter() {
    if (qEnvironmentVariableIsSet("VEXO_TOR_NETWORK")) return true;
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    const CommandResult result = runCommand(inCheckout("Tests/Support/Tor/network"),
                                            {QCoreApplication::applicationFilePath(),
                                             QString("--gtest_filter=%1.%2").arg(test.test_suite_name(), test.name())});
    EXPECT_TRUE(result.ok && result.output.contains("1 test from"))
        << qUtf8Printable(result.output + u'\n' + result.error);
    return false;
}

} // namespace TorNetwork
