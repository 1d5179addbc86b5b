#include "Tests/Support/Eventually.h"
#include "VexoVMCore/Forwarding/PortForwardProxyEngine.h"
#include <QTcpServer>
#include <QTcpSocket>
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;
using Platform::GuestNetwork::Endpoint;

namespace {

constexpr auto unlimited = VMNetworkConditionProfile::unlimited;

struct PortForward : testing::Test {
    // A guest that greets whoever comes, reached as the machine layer does it: by an address that is not its own.
    QTcpServer guest;
    QStringList asked;
    const QUuid vm = QUuid::createUuid();
    PortForwardProxyEngine engine{[this](QUuid machine, QString address, quint16 port) {
        EXPECT_EQ(machine, vm);
        asked.append(u"%1:%2"_s.arg(address).arg(port));
        return answer(guest.serverPort());
    }};

    void SetUp() override {
        ASSERT_TRUE(guest.listen(QHostAddress::LocalHost));
        QObject::connect(&guest, &QTcpServer::newConnection, [this] { guest.nextPendingConnection()->write("hello"); });
    }
    static QCoro::Task<Endpoint> answer(quint16 port) { co_return Endpoint{u"127.0.0.1"_s, port}; }

    static VMPortForwardRule rule() {
        QTcpServer free;
        free.listen(QHostAddress::LocalHost);
        return {.id = QUuid::createUuid(), .label = u"Web"_s, .hostPort = free.serverPort(), .guestPort = 80};
    }
    static bool greets(QTcpSocket& client, quint16 port) {
        client.connectToHost(QHostAddress::LocalHost, port);
        eventually(
            [&] { return client.bytesAvailable() == 5 || client.error() != QAbstractSocket::UnknownSocketError; });
        return client.readAll() == "hello";
    }
    PortForwardLiveMetric metric(const VMPortForwardRule& rule) { return engine.liveMetrics(vm).value(rule.id); }
};

TEST_F(PortForward, FollowsTheRules) {
    auto web = rule();
    engine.syncRules(vm, u"192.168.64.7"_s, {web}, unlimited);
    QTcpSocket first;
    ASSERT_TRUE(greets(first, web.hostPort));
    EXPECT_EQ(asked, QStringList(u"192.168.64.7:80"_s));
    EXPECT_EQ(metric(web), (PortForwardLiveMetric{web.id, true, 1, 5, metric(web).bytesPerSecond, {}}));

    // Another name or link keeps what is open.
    web.label = u"Renamed"_s;
    engine.syncRules(vm, u"192.168.64.7"_s, {web}, VMNetworkConditionProfile::wifiFast);
    EXPECT_EQ(metric(web).activeConnections, 1);
    EXPECT_EQ(engine.totalActiveForwardCount(), 1);

    // Another address doesn't.
    engine.syncRules(vm, u"192.168.64.8"_s, {web}, unlimited);
    EXPECT_TRUE(eventually([&] { return first.state() == QAbstractSocket::UnconnectedState; }));
    EXPECT_EQ(metric(web).totalBytesTransferred, 0);

    web.enabled = false;
    engine.syncRules(vm, u"192.168.64.8"_s, {web}, unlimited);
    QTcpSocket late;
    EXPECT_FALSE(greets(late, web.hostPort));
    EXPECT_TRUE(engine.liveMetrics(vm).isEmpty());
    EXPECT_EQ(engine.totalActiveForwardCount(), 0);
}

// A web server has no other way to the database of its stack.
TEST_F(PortForward, AdmitsOtherGuestsWhereItIsOpenToTheNetwork) {
    for (const bool isOpen : {false, true}) {
        auto database = rule();
        database.bindAllInterfaces = isOpen;
        engine.syncRules(vm, u"192.168.64.7"_s, {database}, unlimited);
        QTcpSocket otherGuest;
        ASSERT_TRUE(otherGuest.bind(QHostAddress(u"127.64.0.9"_s)));
        EXPECT_EQ(greets(otherGuest, database.hostPort), isOpen);
    }
}

TEST_F(PortForward, APortThatCantBeHadIsReported) {
    auto web = rule();
    for (const quint16 port : {quint16(0), guest.serverPort()}) {
        web.hostPort = port;
        engine.syncRules(vm, u"192.168.64.7"_s, {web}, unlimited);
        EXPECT_FALSE(metric(web).isListening);
        EXPECT_TRUE(metric(web).lastError);
    }
    EXPECT_EQ(engine.totalActiveForwardCount(), 1);

    web.hostPort = rule().hostPort;
    engine.syncRules(vm, u"192.168.64.7"_s, {web}, unlimited);
    EXPECT_TRUE(metric(web).isListening);
    engine.stopAllVMs();
    EXPECT_EQ(engine.totalActiveForwardCount(), 0);
}

TEST_F(PortForward, ARuleGetsThePortThatAnotherGivesUp) {
    const auto first = rule(), other = rule();
    auto twin = first;
    twin.id = QUuid::createUuid();
    engine.syncRules(vm, u"192.168.64.7"_s, {first, twin, other}, unlimited);
    EXPECT_FALSE(metric(twin).isListening);
    QTcpSocket client;
    ASSERT_TRUE(greets(client, other.hostPort));

    engine.syncRules(vm, u"192.168.64.7"_s, {twin, other}, unlimited);
    EXPECT_TRUE(metric(twin).isListening);
    EXPECT_EQ(metric(other).activeConnections, 1);
}

} // namespace
