/*
 * Pins down what the suite's programs share: the order and names of applications and commands, and
 * the JSON form of a command. Counts and positions are written out as numbers, so an insertion or
 * removal fails here first. Commands are encoded, altered member by member and decoded again to
 * separate tolerated differences from errors. The last test puts programs into the user's own
 * folder to see whether a sibling is found, started and recognised as running.
 */
#include "Tests/Support/Eventually.h"
#include "VexoKit/Identity/VexoAppIdentity.h"
#include "VexoKit/Suite/VexoSuiteCommandEnvelope.h"
#include <gtest/gtest.h>

namespace {

using App = VexoSuiteApp;
using Kind = VexoSuiteCommandKind;
using Style = VexoSuiteCommandExecutionStyle;

// Peers and files rely on names and order.
TEST(VexoSuiteApp, TheRegistryKeepsItsOrder) {
    // An application added before VexoVM would move it from position 41, even if the total were
    // adjusted.
    ASSERT_EQ(App::allCases().size(), 50);
    EXPECT_EQ(App::vexoVM, 41);
    const App vm = App::vexoVM;
    EXPECT_EQ(vm.rawValue(), "VexoVM");
    EXPECT_EQ(vm.symbolName(), "desktopcomputer.and.macbook");
    EXPECT_EQ(vm.bundleIdentifier(), "example.pellandon.vexovm");
    for (App app : App::allCases()) {
        EXPECT_EQ(App::fromRawValue(app.rawValue()), app);
        // A slug has to name a known identity as well, so a new application needs an entry there
        // too.
        EXPECT_TRUE(VexoAppIdentity::fromRawValue(app.slug())) << app.rawValue().toStdString();
        EXPECT_FALSE(app.symbolName().isEmpty());
    }
    // Names are matched with their case. Neither the slug nor capitals will do for VexoVM.
    EXPECT_FALSE(App::fromRawValue(u"vexovm"));
    EXPECT_FALSE(App::fromRawValue(u"VEXOVM"));
}

TEST(VexoSuiteCommandKind, TheCommandsKeepTheirOrderAndStyles) {
    const auto& kinds = Platform::allCases<Kind>();
    ASSERT_EQ(kinds.size(), 139);
    EXPECT_EQ(int(Kind::vmRefresh), 86);
    EXPECT_EQ(int(Kind::vmLaunchBurner), 90);
    EXPECT_EQ(Platform::rawValue(Kind::vmStartMachine), "vmStartMachine");
    QMap<Style, int> styles;
    for (Kind kind : kinds) ++styles[executionStyle(kind)];
    // The three styles add up to all the commands: 75 + 14 + 50 = 139. A new command changes one
    // of these counts as well as the total.
    EXPECT_EQ(styles,
              (QMap<Style, int>{{Style::headlessFeature, 75}, {Style::overlayOrMiniUI, 14}, {Style::openUI, 50}}));
    EXPECT_TRUE(isHeadlessFeature(Kind::vmCreateSnapshot));
    EXPECT_EQ(executionStyle(Kind::vmLaunchBurner), Style::openUI);
}

TEST(VexoSuiteCommandEnvelope, ItsFormIsShared) {
    const VexoSuiteCommandEnvelope envelope{.id = QUuid::createUuid(),
                                            .timestamp = QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC),
                                            .sourceApp = App::vexoTerminal,
                                            .kind = Kind::vmStartMachine};
    const auto json = Json::encode(envelope).toObject();
    // Optional members without a value are left out of the JSON. The target wasn't given above but
    // is written all the same.
    EXPECT_EQ(json.keys(), QStringList({"id", "kind", "sourceApp", "targetApp", "timestamp"}));
    EXPECT_EQ(json["sourceApp"], "VexoTerminal");
    EXPECT_EQ(Json::decode<VexoSuiteCommandEnvelope>(json), envelope);

    // Null counts as absent, and an unknown member is ignored. A number given as text, a name in
    // the wrong case or an unknown command is an error, not a default.
    const struct {
        const char* key;
        QJsonValue value;
        bool readable;
    } cases[] = {{"targetPID", QJsonValue::Null, true}, {"targetPID", "7", false},
                 {"kind", "vmrefresh", false},          {"kind", "vmNewer", false},
                 {"targetApp", "vexovm", false},        {"other", 1, true}};
    for (const auto& [key, value, readable] : cases) {
        auto changed = json;
        changed[QLatin1StringView(key)] = value;
        if (readable)
            EXPECT_EQ(Json::decode<VexoSuiteCommandEnvelope>(changed), envelope);
        else
            EXPECT_THROW(Json::decode<VexoSuiteCommandEnvelope>(changed), Json::Error) << key;
    }
}

// A copy of a small program stands in for a sibling.
TEST(VexoSuiteApp, SiblingsAreFoundAndStarted) {
    const App app = App::vexoTerminal;
    EXPECT_FALSE(app.isInstalled());
    EXPECT_FALSE(app.launch());

    const QString bin = QDir::homePath() + "/.local/bin";
    ASSERT_TRUE(QDir().mkpath(bin));
    const QString marker = bin + "/started";
    QFile script(bin + "/VexoTerminal");
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    // The marker file proves that the script really ran, which the result of launch() alone would
    // not.
    script.write(("#!/bin/sh\ntouch '" + marker + "'\n").toUtf8());
    script.close();
    script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    EXPECT_EQ(app.installedPath(), script.fileName());
    EXPECT_TRUE(app.launch());
    EXPECT_TRUE(eventually([&] { return QFile::exists(marker); }));

    EXPECT_FALSE(app.isRunning());
    // A script runs as /bin/sh, so a real binary is needed for a process whose program is the
    // sibling's file. QFile::copy doesn't overwrite, hence the removal first.
    ASSERT_TRUE(script.remove() && QFile::copy("/bin/sleep", script.fileName()));
    QProcess sleep;
    sleep.start(script.fileName(), {"30"});
    ASSERT_TRUE(sleep.waitForStarted());
    EXPECT_TRUE(app.isRunning());
    sleep.kill();
    // Waiting also collects the ended process. Until then it would remain in the process table as
    // a zombie.
    sleep.waitForFinished();
    EXPECT_FALSE(app.isRunning());
    // Later tests in the same program would otherwise find the sibling installed.
    script.remove();
}

} // namespace
