#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/HttpServer.h"
#include "Tests/Platform/Network/Sockets.h"
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <thread>

using namespace Platform;
using namespace Sockets;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using Http::Reply;

namespace {

struct HttpServer : testing::Test {
    QTemporaryDir folder;
    const QString file = folder.filePath(u"file"_s);
    Wakeup decision;
    bool isDeciding = false;
    std::unique_ptr<Http::Server> server;

    HttpServer() { start({}); }
    void start(Http::Server::Options options) {
        server =
            std::make_unique<Http::Server>([this](Http::ServerRequest request) { return answer(request); }, options);
    }

    QCoro::Task<Reply> answer(Http::ServerRequest request) {
        if (request.path == u"/echo") co_return Reply{.contentType = "a/b", .body = co_await request.body(1 << 20)};
        if (request.path == u"/file") co_return Reply{.contentType = "a/b", .file = file};
        if (request.path == u"/stranger") co_return Reply::text(401, u"Who?"_s);
        if (request.path == u"/fails") throw Error(u"No luck"_s);
        if (request.path == u"/gone") co_return Reply{.status = 404};
        if (request.path == u"/empty") co_return Reply{.status = 204, .headers = {{"X", "a\r\nY: b"}}};
        if (request.path == u"/upload") co_await request.saveBody(file, 32 << 20);
        if (request.path == u"/later") {
            isDeciding = true;
            co_await decision;
        }
        co_return Reply::text(200, QStringList{QString::fromUtf8(request.method), request.path,
                                               request.firstQueryValue(u"q"_s).value_or(u"-"_s),
                                               request.lastQueryValue(u"q"_s).value_or(u"-"_s),
                                               QString::fromUtf8(request.headers.value("x", "-"))}
                                       .join(u'|'));
    }

    // Like a simple client, it reads only when it has sent all.
    QFuture<QByteArray> startAsking(const QByteArray& request) {
        return inBackground([port = server->port(), request] {
            const Descriptor socket = connectTo(port);
            EXPECT_TRUE(sendAll(socket, request));
            ::shutdown(socket.get(), SHUT_WR);
            const Received reply = receiveAll(socket);
            EXPECT_EQ(reply.error, 0);
            return reply.bytes;
        });
    }
    QByteArray ask(const QByteArray& request) { return result(startAsking(request)); }
};

QByteArray post(const QByteArray& path, const QByteArray& body, qint64 length = -1) {
    return "POST " + path + " HTTP/1.1\r\nContent-Length: " + QByteArray::number(length < 0 ? body.size() : length) +
           "\r\n\r\n" + body;
}
int statusOf(const QByteArray& reply) { return reply.mid(9, 3).toInt(); }
QByteArray bodyOf(const QByteArray& reply) { return reply.mid(reply.indexOf("\r\n\r\n") + 4); }

TEST_F(HttpServer, TakesLenientRequests) {
    const std::pair<const char*, const char*> cases[] = {
        {"get   /a%20b?q=1+%C3%BC&q&q=2#z\r\nno colon\r\nx: 1\r\n X :\t2 \r\n\r\n", "GET|/a b|1+ü|2|2"},
        {"GET /?q= HTTP/1.0\n\n", "GET|/|||-"},
        {"OPTIONS *?q=1 HTTP/1.1\r\n\r\n", "OPTIONS|*?q=1|-|-|-"},
        {"POST /echo\r\nContent-Length: 2\r\n\r\nab and more", "ab"},
        {"POST /echo\r\nContent-Length: -2\r\n\r\nab", ""},
        {"POST /echo\r\nContent-Length: two\r\n\r\nab", ""},
    };
    for (const auto& [request, body] : cases) EXPECT_EQ(bodyOf(ask(request)).toStdString(), body) << request;
}

TEST_F(HttpServer, GivesExactReplies) {
    EXPECT_EQ(ask(post("/echo", "ü")),
              "HTTP/1.1 200 OK\r\nContent-Type: a/b\r\nContent-Length: 2\r\nConnection: close\r\n\r\nü");
    EXPECT_EQ(ask("GET /empty\r\n\r\n"), "HTTP/1.1 204 No Content\r\nX: a  Y: b\r\nConnection: close\r\n\r\n");
    EXPECT_EQ(ask("GET /gone\r\n\r\n"), "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
    EXPECT_EQ(bodyOf(ask("GET /fails\r\n\r\n")), "No luck");
    EXPECT_EQ(ask(""), "");
}

TEST_F(HttpServer, RefusalsArriveWholeAndLeaveNoFile) {
    const QByteArray large(33 << 20, 'x');
    const std::pair<QByteArray, int> cases[] = {
        {"GET / HTTP/1.1\r\nHost", 400},  {"GET\r\n\r\n", 400},
        {post("/echo", "abc", 4), 400},   {post("/upload", noise(700'000), 700'001), 400},
        {post("/stranger", large), 401},  {"GET /file\r\n\r\n", 404},
        {"POST /upload\r\n\r\nabc", 411}, {"POST /echo\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n", 411},
        {post("/upload", large), 413},    {"GET / HTTP/1.1\r\nX: " + large, 431},
        {"GET /fails\r\n\r\n", 500},
    };
    for (const auto& [request, status] : cases) {
        EXPECT_EQ(statusOf(ask(request)), status) << request.left(40).toStdString();
        EXPECT_FALSE(QFile::exists(file));
    }
    // The main thread reads these, for anybody.
    EXPECT_EQ(statusOf(ask("GET / HTTP/1.1" + QByteArray("\na:").repeated(8000) + "\r\n\r\n")), 431);
    EXPECT_EQ(statusOf(ask("GET /?" + QByteArray("a=&").repeated(8000) + "\r\n\r\n")), 431);
}

TEST_F(HttpServer, AFileGoesUpAndComesDown) {
    const QByteArray bytes = noise(20'000'001);
    EXPECT_EQ(statusOf(ask(post("/upload", bytes))), 200);
    EXPECT_EQ(QFile::permissions(file) & (QFile::ReadGroup | QFile::ReadOther), QFile::Permissions());
    EXPECT_EQ(statusOf(ask(post("/upload", "another"))), 500) << "a file that stands there is kept";
    const QByteArray reply = ask("GET /file\r\n\r\n");
    EXPECT_TRUE(reply.contains("Content-Length: 20000001\r\n"));
    EXPECT_TRUE(bodyOf(reply) == bytes);
}

TEST_F(HttpServer, InvitesABodyThatComesInPieces) {
    const QByteArray reply = result(inBackground([port = server->port()] {
        const Descriptor socket = connectTo(port);
        for (const char byte : "POST /echo\r\nExpect: 100-Continue\r\nContent-Length: 4\r\n\r\n"_ba) {
            sendAll(socket, QByteArray(1, byte));
            QThread::msleep(1);
        }
        EXPECT_EQ(receive(socket, 25), "HTTP/1.1 100 Continue\r\n\r\n");
        sendAll(socket, "ab");
        QThread::msleep(20);
        sendAll(socket, "cd");
        return receiveAll(socket).bytes;
    }));
    EXPECT_EQ(bodyOf(reply), "abcd");
}

TEST_F(HttpServer, ALateAnswerHoldsUpNobodyAndOutlivesTheServer) {
    const Descriptor silent = connectTo(server->port());
    const auto later = startAsking("GET /later\r\n\r\n");
    ASSERT_TRUE(eventually([&] { return isDeciding; }));
    EXPECT_EQ(statusOf(ask("GET /\r\n\r\n")), 200);
    server.reset();
    sendAll(silent, "GET /\r\n\r\n");
    EXPECT_EQ(result(inBackground([&] { return receiveAll(silent).bytes; })), "");
    decision.wake();
    EXPECT_EQ(statusOf(result(later)), 200);
}

TEST_F(HttpServer, LosesPatience) {
    start({.patience = 500ms});
    const auto stall = [port = server->port()](const QByteArray& bytes) {
        const Descriptor socket = connectTo(port);
        sendAll(socket, bytes);
        return receiveAll(socket).bytes;
    };
    EXPECT_EQ(result(inBackground(stall, "GET /"_ba)), "");
    EXPECT_NE(statusOf(result(inBackground(stall, post("/upload", "ab", 3)))), 200);
    EXPECT_FALSE(QFile::exists(file));
    EXPECT_TRUE(result(inBackground([port = server->port()] {
        const Descriptor socket = connectTo(port);
        for (int i = 0; i < 2000; ++i, QThread::msleep(20))
            if (!sendAll(socket, "x")) return true;
        return false;
    }))) << "a head that trickles is dropped too";
}

TEST_F(HttpServer, NobodyTakesAllConnections) {
    start({.patience = 10min, .connections = {.inAll = 3, .ofOneAddress = 2}});
    const auto connectFrom = [port = server->port()](quint32 neighbour) {
        Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in from = local(0), to = local(port);
        from.sin_addr.s_addr = htonl(INADDR_LOOPBACK + neighbour);
        EXPECT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&from), sizeof from), 0);
        EXPECT_EQ(::connect(socket.get(), reinterpret_cast<sockaddr*>(&to), sizeof to), 0);
        return socket;
    };
    const auto isServed = [](const Descriptor& socket) {
        sendAll(socket, "GET /\r\n\r\n");
        return statusOf(result(inBackground([&] { return receiveAll(socket).bytes; }))) == 200;
    };
    Descriptor first = connectFrom(1), second = connectFrom(1);
    EXPECT_FALSE(isServed(connectFrom(1)));
    const Descriptor third = connectFrom(2);
    EXPECT_FALSE(isServed(connectFrom(3)));
    EXPECT_TRUE(isServed(third));
    first.close();
    second.close();
    EXPECT_TRUE(eventually([&] { return isServed(connectFrom(1)); }));
}

QCoro::Task<Reply> store(Http::ServerRequest request, QString path) {
    co_await request.saveBody(path, 1 << 20);
    co_return Reply();
}

TEST_F(HttpServer, UploadsThatDribbleHoldNoThreadThatOthersNeed) {
    QTemporaryDir uploads;
    int begun = 0;
    server = std::make_unique<Http::Server>(
        [&](Http::ServerRequest request) { return store(request, uploads.filePath(QString::number(++begun))); },
        Http::Server::Options());
    std::vector<Descriptor> clients(150);
    for (Descriptor& client : clients) {
        client = connectTo(server->port());
        sendAll(client, post("/", {}, 1 << 20));
    }
    ASSERT_TRUE(eventually([&] { return begun == 150; }));
    const std::jthread dribble([&](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms))
            for (const Descriptor& client : clients) sendAll(client, "x");
    });
    eventually([] { return false; }, 1);
    QElapsedTimer timer;
    timer.start();
    for (int i = 0; i < 20; ++i) result(inBackground([] { return true; }));
    EXPECT_LT(timer.elapsed(), 20'000); // in vain for half a minute where each holds one
}

TEST_F(HttpServer, TheOwnerWordsRefusals) {
    start({.refusal = [](const Http::Refusal& refusal) -> std::optional<Reply> {
        if (refusal.kind == Http::Refusal::Kind::badRequestLine) return {};
        return Reply::text(refusal.status(), u"Ours"_s);
    }});
    EXPECT_EQ(ask("GET\r\n\r\n"), "");
    EXPECT_EQ(bodyOf(ask(post("/echo", "", 2 << 20))), "Ours");
}

} // namespace
