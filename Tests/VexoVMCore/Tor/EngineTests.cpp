#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/TorNetwork.h"
#include "VexoVMCore/Tor/TorControlPort.h"
#include "VexoVMCore/Tor/VMTorGatewayEngine.h"
#include <QTcpServer>
#include <QUdpSocket>
#include <csignal>

namespace {

namespace Files = Platform::Files;
using testing::HasSubstr;

// Any guest can send these. A name is asked for after them, whose answer is the exits'.
bool outlivesStrangeDatagrams() {
    QUdpSocket guest;
    for (int length = 0; length < 40; ++length)
        for (const char byte : {'\0', '\n', '\xff'})
            guest.writeDatagram(QByteArray(length, byte), QHostAddress::LocalHost, 5354);
    const QByteArray question("\x12\x34\1\0\0\1\0\0\0\0\0\0\1a\4test\0\0\1\0\1", 24);
    guest.writeDatagram(question, QHostAddress::LocalHost, 5354);
    QByteArray answer;
    return eventually([&] {
        while (guest.hasPendingDatagrams()) {
            answer.resize(guest.pendingDatagramSize());
            guest.readDatagram(answer.data(), answer.size());
        }
        return answer.startsWith("\x12\x34") && answer.endsWith(QByteArray("\0\4\xc6\x33\x64\7", 6));
    });
}

// One network shows it all: it takes half a minute to agree on its relays.
TEST(VMTorGatewayEngine, WithARealTor) {
    if (!TorNetwork::enter()) return;
    const QTemporaryDir folder;
    const QString root = folder.filePath("Tor #1"), cookie = root + "/control_auth_cookie";
    VMTorGatewayEngine engine(root);
    const VMTorGatewayStatus& status = engine.status();
    QStringList ends;
    engine.onUnexpectedEnd = [&](const QString& why) { ends << why; };
    const auto reachesExit = [&] {
        return eventually([&] { return status.isBootstrapped && await(engine.probeExitIP()).confirmsTor(); }, 300) &&
               status.verifiedExitIP == TorNetwork::exitAddress;
    };
    const auto ask = [&](const QByteArray& command) { return askTorControlPort(9151, cookie, command); };

    EXPECT_EQ(failureOf(engine.requestNewIdentity()), "VexoVM Tor Gateway is not running.");
    { // as with Tor Browser open
        QUdpSocket names;
        QTcpServer browser, itsControl;
        ASSERT_TRUE(names.bind(QHostAddress::AnyIPv4, 5354, QUdpSocket::DontShareAddress));
        ASSERT_TRUE(browser.listen(QHostAddress::LocalHost, 9150) && itsControl.listen(QHostAddress::LocalHost, 9151));
        ASSERT_EQ(failureOf(engine.start({})), "");
        EXPECT_EQ(status.ports, (TorPorts{.socks = 9152, .httpTunnel = 8118, .dns = 5355, .control = 9153}));
    }

    qputenv("no_proxy", "*"); // the check goes through Tor all the same
    ASSERT_EQ(failureOf(engine.start({})), "");
    ASSERT_TRUE(reachesExit());
    EXPECT_TRUE(outlivesStrangeDatagrams());
    EXPECT_FALSE(QUdpSocket().bind(QHostAddress::LocalHost, status.ports.dns, QUdpSocket::ShareAddress))
        << "whoever has it too hears the names that guests ask for";
    EXPECT_THAT(failureOf(engine.start({.bridgeMode = VMTorBridgeMode::obfs4, .bridgeLines = "# none"})).toStdString(),
                HasSubstr("Paste"));
    EXPECT_TRUE(status.isBootstrapped);

    EXPECT_EQ(failureOf(engine.requestNewIdentity()), "");
    EXPECT_THROW(ask("SIGNAL NONSENSE"), Platform::Error); // after a login that was accepted
    Files::replace(cookie, QByteArray(32, 'x'));
    EXPECT_THAT(failureOf(engine.requestNewIdentity()).toStdString(), HasSubstr("Tor ControlPort command failed: 515"));

    // Restarts on each other's heels, with a check of the old run under way.
    auto stale = engine.probeExitIP();
    auto replaced = engine.start({.exitCountry = "nl"});
    ASSERT_EQ(failureOf(engine.start({.exitCountry = "DE"})), "");
    EXPECT_EQ(failureOf(std::move(replaced)), "");
    EXPECT_FALSE(await(std::move(stale)).confirmsTor());
    EXPECT_FALSE(status.verifiedExitIP);
    ASSERT_TRUE(reachesExit());
    EXPECT_EQ(ask("GETCONF ExitNodes"), "250 ExitNodes={de}");

    const QString line = QString::fromUtf8(Files::read(TorNetwork::file("bridge/pt_state/obfs4_bridgeline.txt")));
    const QString fingerprint =
        QString::fromUtf8(Files::read(TorNetwork::file("bridge/fingerprint")).trimmed().right(40));
    const QString bridge = "Bridge obfs4 127.0.0.1:5005 " + fingerprint + line.sliced(line.indexOf(" cert="));
    ASSERT_EQ(failureOf(engine.start({.bridgeMode = VMTorBridgeMode::obfs4, .bridgeLines = bridge})), "");
    ASSERT_TRUE(reachesExit());
    EXPECT_THAT(qPrintable(runCommand("ss", {"-Htnp", "dport = 5005"}).output), HasSubstr("obfs4proxy"));
    EXPECT_EQ(QFile::permissions(root + "/torrc") & (QFile::ReadGroup | QFile::ReadOther), 0);

    QFile::remove(TorNetwork::file("geoip"));
    ASSERT_EQ(failureOf(engine.start({.exitCountry = "de"})), "");
    EXPECT_TRUE(eventually([&] { return status.lastError.value_or("").contains("tor-geoipdb"); }));

    EXPECT_EQ(ends, QStringList());
    ::kill(ask("GETINFO process/pid").section(u'=', 1).toInt(), SIGKILL);
    ASSERT_TRUE(eventually([&] { return !status.isRunning; }));
    EXPECT_EQ(ends.size(), 1);
}

} // namespace
