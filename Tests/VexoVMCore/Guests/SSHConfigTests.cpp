#include "Platform/Foundation/Files.h"
#include "Tests/Support/FailingLook.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Guests/VMSSHConfigSyncEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <gtest/gtest.h>

namespace {

using namespace VMSSHConfigSyncEngine;
namespace Files = Platform::Files;

class SSHConfig : public testing::Test {
protected:
    QUuid add(const QString& name, const QString& user, std::optional<Platform::GuestNetwork::Endpoint> endpoint) {
        VMMachineSpec machine;
        machine.id = QUuid::createUuid();
        machine.name = name;
        machine.sshUsername = user;
        machines << machine;
        if (endpoint) endpoints.insert(machine.id, *endpoint);
        return machine.id;
    }
    SyncSummary sync() { return syncToDisk(machines, endpoints, path); }
    // What the real client makes of the file.
    QString resolved(const QString& alias) {
        const auto result = VexoProcessRunner::run("/usr/bin/ssh", {"-F", path, "-G", alias});
        EXPECT_EQ(result.exitCode, 0) << result.stderr.toStdString();
        const QRegularExpression wanted("^(user|hostname|port|proxycommand) ");
        return result.stdoutString().split('\n').filter(wanted).join(", ");
    }

    QTemporaryDir home;
    const QString path = home.filePath(".ssh/config");
    QList<VMMachineSpec> machines;
    Endpoints endpoints;
};

TEST_F(SSHConfig, EveryMachineHasAnAliasOfItsOwnWhoeverRuns) {
    const QUuid stopped = add("Dev Box", "me", {});
    const QUuid twin = add("dev-box", " ", {{"127.0.0.1", 2222}});
    add("Çalışma", "şule", {{"10.1.2.3", 22}});
    const QString second = "dev-box-" + twin.toString(QUuid::Id128).left(4) + ".vexovm";
    EXPECT_EQ(sshAlias(stopped, machines), "dev-box.vexovm");
    EXPECT_EQ(sshAlias(twin, machines), second);

    EXPECT_EQ(sync().hostAliases, (QStringList{second, "çalışma.vexovm"}));
    EXPECT_EQ(resolved(second), "user ubuntu, hostname 127.0.0.1, port 2222");
    EXPECT_EQ(resolved("çalışma.vexovm"), "user şule, hostname 10.1.2.3, port 22");
    EXPECT_FALSE(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther));
}

TEST_F(SSHConfig, ANewMachineOfTheSameNameLeavesTheOlderItsAlias) {
    add("Debian", "me", {});
    const QUuid older = add("Debian", "me", {});
    machines[0].createdAt = QDateTime::fromSecsSinceEpoch(2);
    machines[1].createdAt = QDateTime::fromSecsSinceEpoch(1);
    EXPECT_EQ(sshAlias(older, machines), "debian.vexovm");
}

TEST_F(SSHConfig, AStrangersUserNameAddsNoLineAndBreaksNoHost) {
    for (const char* user : {"me\n    ProxyCommand touch /tmp/x", "two words", "\"open", "o'neil", "#", "-oX"})
        add(user, user, {{"10.0.0.1", 22}});
    add("Good", "me", {{"10.0.0.2", 22}});
    const SyncSummary summary = sync();
    EXPECT_EQ(summary.hostAliases, QStringList{"good.vexovm"});
    EXPECT_EQ(summary.refusedMachines.size(), 6);
    EXPECT_EQ(resolved("good.vexovm"), "user me, hostname 10.0.0.2, port 22");
}

TEST_F(SSHConfig, TheUsersLinesSurviveEverySync) {
    add("Web", "me", {{"10.0.0.2", 22}});
    const QByteArray block = renderManagedConfig({}, machines, endpoints).content, begin = beginMarker;
    for (const auto& [before, kept] :
         QList<std::pair<QByteArray, QByteArray>>{{"Host a\n\n" + block + "\nHost b\n", "Host a\n\nHost b"},
                                                  {"# caf\xe9\nHost a", "# caf\xe9\nHost a"}, // no UTF-8
                                                  {begin + "\nHost mine\n", begin + "\nHost mine"}}) {
        const QByteArray once = renderManagedConfig(before, machines, endpoints).content;
        EXPECT_EQ(once, kept + "\n\n" + block);
        EXPECT_EQ(renderManagedConfig(once, machines, endpoints).content, once);
        EXPECT_EQ(renderManagedConfig(once, machines, {}).content, kept + '\n');
    }
}

TEST_F(SSHConfig, ALinkedFileStaysLinkedWithItsModeAndAnUnreadableOneStays) {
    add("Web", "me", {{"10.0.0.2", 22}});
    const QString real = home.filePath("dotfiles-config");
    Files::replace(real, "Host a\n", Files::sharedFile);
    Files::makeFolder(home.filePath(".ssh"));
    ASSERT_TRUE(QFile::link(real, path));
    sync();
    EXPECT_TRUE(QFileInfo(path).isSymLink());
    EXPECT_TRUE(Files::read(real).startsWith("Host a\n\n" + QByteArray(beginMarker)));
    EXPECT_TRUE(QFile::permissions(real) & QFile::ReadOther);

    QFile::remove(real);
    Files::makeFolder(real); // which not even root can read
    EXPECT_THROW(sync(), Files::Error);
}

TEST_F(SSHConfig, KeepsTheOwnHostsWhereTheDriveCantTellOfThem) {
    add("Web", "me", {{"10.0.0.2", 22}});
    Files::makeFolder(home.filePath(".ssh"));
    Files::replace(path, "Host a\n");
    const FailingLook look(path);
    EXPECT_THROW(sync(), Files::Error);
    EXPECT_EQ(Files::read(path), "Host a\n");
}

} // namespace
