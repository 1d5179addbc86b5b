/*
 * Takes secrets through saving, reading and removal against a real keyring service that the test
 * starts and stops itself. The steps build on each other: what is saved at first is read back by
 * another program, outlives restarts of the service, and at last sits in a locked keyring.
 */
#include "Tests/Support/Keyring.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include <gtest/gtest.h>

namespace {

TEST(KeychainStore, KeepsSecretsInTheDesktopsKeyring) {
    using namespace VexoKeychainStore;
    const QString service = QStringLiteral("vexo test"), account = QStringLiteral("ai.ü"), other = QStringLiteral("b");
    Keyring keyring;
    // With no service running only save throws; exists and remove answer false.
    EXPECT_THROW(save(QStringLiteral("lost"), service, account), VexoKeychainError);
    EXPECT_FALSE(exists(service, account));
    EXPECT_FALSE(remove(service, account));
    keyring.start();
    EXPECT_FALSE(exists(service, account));
    EXPECT_FALSE(load(service, account));
    // Once the service runs, removing what is not there counts as done.
    EXPECT_TRUE(remove(service, account));

    save(QStringLiteral("first"), service, account);
    save(QStringLiteral("geheim-ß"), service, account);
    save({}, service, other);
    EXPECT_EQ(load(service, account), QStringLiteral("geheim-ß"));
    // An empty secret is a stored value: an empty optional would not equal QString().
    EXPECT_EQ(load(service, other), QString());
    EXPECT_TRUE(exists(service, other));

    // Another program finds it, once.
    const auto tool = [&](const QString& verb) {
        const auto result =
            VexoProcessRunner::run(QStringLiteral("/usr/bin/secret-tool"),
                                   {verb, QStringLiteral("service"), service, QStringLiteral("account"), account},
                                   {.environment = {{QStringLiteral("LC_ALL"), QStringLiteral("C.UTF-8")}}});
        return result.stdoutString();
    };
    EXPECT_EQ(tool(QStringLiteral("lookup")), QStringLiteral("geheim-ß"));
    EXPECT_EQ(tool(QStringLiteral("search")).count(QStringLiteral("secret = ")), 1);

    // The service may start anew at any time, and forgets who has asked it.
    const auto restart = [&] {
        // Each restart below is followed by a different call, so that each kind of call is once
        // the first to reach a new service.
        keyring.stop();
        keyring.start();
    };
    restart();
    EXPECT_EQ(read(service, account), QStringLiteral("geheim-ß"));
    restart();
    EXPECT_NO_THROW(save(QStringLiteral("second"), service, account));
    restart();
    EXPECT_TRUE(exists(service, account));
    restart();
    EXPECT_TRUE(remove(service, account));
    EXPECT_FALSE(exists(service, account));
    // For read, an empty optional means that there is no such secret; one that cannot be had
    // because the keyring is locked throws instead, as seen below. load gives an empty optional in
    // both cases.
    EXPECT_EQ(read(service, account), std::nullopt);
    EXPECT_TRUE(exists(service, other));

    // Locked, and with nobody to ask for the password: it still tells what it holds, and only that.
    VexoProcessRunner::run(QStringLiteral("/usr/bin/secret-tool"), {QStringLiteral("lock")});
    EXPECT_TRUE(exists(service, other));
    EXPECT_FALSE(exists(service, account));
    EXPECT_FALSE(load(service, other));
    EXPECT_THROW(read(service, other), VexoKeychainError);
    EXPECT_THROW(save(QStringLiteral("new"), service, other), VexoKeychainError);
    EXPECT_FALSE(remove(service, other));
    EXPECT_TRUE(exists(service, other));
}

} // namespace
