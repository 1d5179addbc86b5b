/*
 * Gives account tests a real manager and store that talk to a scripted gateway and keep their
 * files in a temporary folder.
 */
#pragma once
#include "Tests/Support/Await.h"
#include "Tests/Support/CreditsGateway.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include <QTemporaryDir>
#include <gtest/gtest.h>

// A store with a gateway, an account folder and a desktop of its own.
struct TestAccount : testing::Test {
    // The order of these members matters: the options read the folder and gateway, the manager
    // takes the options, and the store takes the manager. Destruction runs the other way round.
    CreditsGateway gateway;
    QTemporaryDir folder;
    ScriptedDesktop desktop;
    const VexoCreditsAccountOptions options{.accountDirectory = folder.path(), .gatewayURLOverride = gateway.url()};
    VexoCreditsAccountManager manager{options};
    VexoCreditsAccountStore store{manager};
    const QString app = QCoreApplication::applicationName();

    QString signIn(const QString& email = "ada@example.org") {
        const QString token = gateway.issueToken(email);
        // EXPECT is used because ASSERT cannot return from a function that has a result.
        EXPECT_TRUE(await(store.saveManualToken(token))) << error().toStdString();
        return token;
    }
    std::optional<QString> savedToken() { return await(manager.savedToken()); }
    QString error() const { return store.lastError->value_or(QString()); }
    bool signInEnds() {
        return eventually([&] { return !*store.isSigningIn; });
    }
};
