#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/GuestOrigin.h"
#include "Tests/Platform/Network/Sockets.h"
#include "VexoVMCore/Gateway/LocalDomainGatewayEngine.h"
#include <gtest/gtest.h>

using namespace Platform;
using namespace Sockets;
using namespace Qt::StringLiterals;
using Engine = LocalDomainGatewayEngine;

namespace {

VMGatewayRoute routeTo(const QString& name, quint16 port = 80) {
    return {.name = name,
            .slug = name.toLower().replace(u' ', u'-'),
            .guestIP = u"192.168.64.20"_s,
            .defaultWebPort = port};
}

TEST(GatewayNames, PickAMachineAndAPort) {
    const Engine::Routes routes{{u"dev-box"_s, routeTo(u"Dev Box"_s, 8000)}, {u"çalışma"_s, routeTo(u"Çalışma"_s)}};
    const std::pair<const char*, int> cases[] = {
        {" Dev-Box.VexoVM.Localhost:8880 ", 8000},
        {"3000.dev-box.vexovm.localhost", 3000},
        {"+3000.dev-box.vexovm.localhost:1", 3000},
        {"çalışma.vexovm.localhost", 80},
        {"81.xn--alma-zoa06bmk.vexovm.localhost", 81},
        {"0.dev-box.vexovm.localhost", 0},
        {"70000.dev-box.vexovm.localhost", 0},
        {"www.dev-box.vexovm.localhost", 0},
        {"3000.vexovm.localhost", 0},
        {"other.vexovm.localhost", 0},
        {"dev-box.vexovm.localhost.example", 0},
        {"vexovm.localhost", 0},
        {"", 0},
    };
    for (const auto& [host, port] : cases) {
        const auto target = Engine::resolveTarget(QString::fromUtf8(host), routes);
        EXPECT_EQ(target ? target->port : 0, port) << host;
    }
    EXPECT_EQ(Engine::gatewayURL(u"dev-box"_s, 8880, 80), u"http://dev-box.vexovm.localhost:8880");
    EXPECT_EQ(Engine::gatewayURL(u"dev-box"_s, 8880, 3000), u"http://3000.dev-box.vexovm.localhost:8880");
}

// A guest's port is the port of the same number here; port 1 has no way to it.
QCoro::Task<GuestNetwork::Endpoint> reachHere(QUuid, QString, quint16 port) {
    if (port == 1) throw Error(u"The machine has ended."_s);
    co_return GuestNetwork::Endpoint{u"127.0.0.1"_s, port};
}

struct Gateway : testing::Test {
    const Listener guest;
    Engine engine{reachHere};

    Gateway() {
        engine.start(0);
        engine.updateRoutes({routeTo(u"Box"_s, guest.port)});
    }
    static QByteArray get(const QByteArray& prefix) {
        return "GET / HTTP/1.1\r\nHost: " + prefix + "box.vexovm.localhost\r\n\r\n";
    }
    // The pieces leave one by one, and the client shuts its side after the last.
    QByteArray ask(const QList<QByteArray>& pieces) {
        return result(inBackground([port = engine.activePort(), pieces] {
            const Descriptor socket = connectTo(port);
            for (const QByteArray& piece : pieces) {
                EXPECT_TRUE(sendAll(socket, piece));
                QThread::msleep(10);
            }
            ::shutdown(socket.get(), SHUT_WR);
            const Received reply = receiveAll(socket);
            EXPECT_EQ(reply.error, 0);
            return reply.bytes;
        }));
    }
};

TEST_F(Gateway, PassesEveryByteThoughHostComesLate) {
    const QList<QByteArray> request{"POST / HTTP/1.1\r\nCookie: " + QByteArray(9000, 'c') + "\r\nHo",
                                    "st: box.vexovm.localhost\r\n\r", "\n" + noise(300'000)};
    for (const char* way : {"asked for", "remembered"}) {
        const auto heard = inBackground([&] {
            const Descriptor socket = guest.accept();
            const QByteArray bytes = receiveAll(socket).bytes;
            sendAll(socket, "the reply");
            return bytes;
        });
        EXPECT_EQ(ask(request), "the reply") << way;
        EXPECT_TRUE(result(heard) == request.join()) << way;
    }
}

TEST_F(Gateway, SaysWhomItCouldNotReach) {
    const auto expected = [](quint16 port) {
        return "HTTP/1.1 502 Bad Gateway\r\nContent-Type: text/plain\r\nConnection: close\r\n\r\n"
               "VexoVM Gateway: Could not reach Box at 192.168.64.20:" +
               QByteArray::number(port) + '\n';
    };
    EXPECT_EQ(ask({get("1.")}), expected(1));
    EXPECT_EQ(ask({get("2."), noise(3'000'000)}), expected(2)) << "refused, while the client still sends";
    const auto silent = inBackground([&] { return receiveAll(guest.accept()).bytes; });
    EXPECT_EQ(ask({get("")}), expected(guest.port)) << "accepted, and ended without a byte";
    result(silent);
}

TEST_F(Gateway, ListsTheMachinesForAnyOtherNameOfThisComputer) {
    engine.updateRoutes({routeTo(u"beta"_s), routeTo(u"<i>'%2"_s), routeTo(u"Zeta"_s)});
    const QByteArray reply = ask({"GET / HTTP/1.1\r\nHost: localhost\r\n\r\nHost: beta.vexovm.localhost\r\n"});
    const QByteArray body = reply.mid(reply.indexOf("\r\n\r\n") + 4);
    EXPECT_TRUE(reply.contains("Content-Length: " + QByteArray::number(body.size()) + "\r\n"));
    EXPECT_TRUE(body.contains("<strong>&lt;i&gt;&#39;%2</strong>"));
    EXPECT_TRUE(body.contains("'http://3000.beta.vexovm.localhost:" + QByteArray::number(engine.activePort()) + "/'"));
    EXPECT_LT(body.indexOf("Zeta"), body.indexOf("beta"));

    EXPECT_EQ(ask({"GET / HTTP/1.1\nHost: beta.vexovm.localhost\n\n"}), reply);
    for (const QByteArray host : {"127.0.0.1:8880", "[::1]:8880", "vexovm.localhost"})
        EXPECT_EQ(ask({"GET / HTTP/1.1\r\nHost: " + host + "\r\n\r\n"}), reply) << host.data();
}

// A script that saves something there must learn that it is lost.
TEST_F(Gateway, AMachineThatIsOffOrUnknownIsNoSuccess) {
    VMGatewayRoute off = routeTo(u"Off"_s);
    off.guestIP.clear();
    engine.updateRoutes({off});
    for (const auto& [host, status] : {std::pair<QByteArray, QByteArray>{"off", "503 Service Unavailable"},
                                       {"3000.off", "503 Service Unavailable"},
                                       {"other", "404 Not Found"},
                                       {"0.off", "404 Not Found"}}) {
        const QByteArray reply = ask({"POST /save HTTP/1.1\r\nHost: " + host + ".vexovm.localhost\r\n\r\n"});
        EXPECT_TRUE(reply.startsWith("HTTP/1.1 " + status + "\r\n")) << host.data() << reply.left(40).data();
        EXPECT_TRUE(reply.contains("No running VMs")) << host.data();
    }
}

TEST_F(Gateway, AStrangersPageLearnsNoMachine) {
    const QByteArray start = "GET /", end = " HTTP/1.1\r\nHost: localhost", rest = ".stranger.example:8880\r\n\r\n";
    EXPECT_TRUE(ask({start + end + rest}).startsWith("HTTP/1.1 403 "));
    // The address is so long that only the name's start is read, or nothing of it.
    for (const qsizetype length : {Platform::TcpRelay::headLimit - start.size() - end.size(), qsizetype(100'000)})
        EXPECT_TRUE(ask({start + QByteArray(length, 'x') + end + rest}).startsWith("HTTP/1.1 400 ")) << length;
}

TEST_F(Gateway, GuestsGetNotEvenTheList) {
    for (const QByteArray& request : {get(""), QByteArray("GET / HTTP/1.1\r\nHost: localhost\r\n\r\n")}) {
        const Descriptor client = connectTo(engine.activePort(), GuestOrigin::network + 7);
        sendAll(client, request);
        EXPECT_EQ(receiveAll(client).bytes, "");
    }
}

TEST_F(Gateway, WhatIsOpenOutlivesAStop) {
    const quint16 port = engine.activePort();
    const Descriptor client = connectTo(port);
    sendAll(client, get(""));
    Descriptor served;
    result(inBackground([&] { return bool(served = guest.accept()); }));
    engine.stop();
    EXPECT_FALSE(connectTo(port));
    sendAll(served, "late");
    EXPECT_EQ(receive(client, 4), "late");
    sendAll(client, "more");
    EXPECT_EQ(receive(served, get("").size() + 4), get("") + "more");
}

TEST_F(Gateway, ListensOnlyOnAPortOfItsOwn) {
    EXPECT_THROW(engine.start(guest.port), Error);
    EXPECT_FALSE(engine.isListening());
}

} // namespace
