/*
 * Sends each input as raw HTTP to one gateway that stays up for the whole run, and hands the reply
 * to requireSuccess. Behind the gateway stands a guest server that gives an empty reply to
 * whatever reaches it.
 */
#include "Fuzzers/Support/HttpPeer.h"
#include "Platform/Network/HttpServer.h"
#include "VexoVMCore/Gateway/LocalDomainGatewayEngine.h"

using namespace Platform;

QList<QByteArray> Fuzzer::seeds() {
    QList<QByteArray> requests;
    for (const QByteArray host : {"web.vexovm.localhost:8880", "3000.WEB.vexovm.localhost",
                                  "xn--ay-3ia.vexovm.localhost", "127.0.0.1:8880", "[::1]:8880"})
        requests << request("POST /", "Host: " + host, "text");
    return requests;
}

static quint16 gatewayPort() {
    // Neither object is ever deleted, so both serve until the process ends. The guest is static,
    // so the gateway's lambda needs no capture to read its port.
    static const Http::Server& guest =
        *new Http::Server([](Http::ServerRequest) -> QCoro::Task<Http::Reply> { co_return {}; }, {});
    auto& gateway =
        *new LocalDomainGatewayEngine([](QUuid, QString, quint16 port) -> QCoro::Task<GuestNetwork::Endpoint> {
            if (port != 80 && port != 3000) throw Error("refused");
            co_return {"127.0.0.1", guest.port()};
        });
    gateway.updateRoutes({{.name = "Web", .slug = "web", .guestIP = "192.168.64.2"},
                          {.name = "Çay", .slug = "çay", .guestIP = "192.168.64.3"}});
    // Port 0 leaves the choice to the system, so the real one is known only after the start.
    gateway.start(0);
    return gateway.activePort();
}

void Fuzzer::feed(const QByteArray& input) {
    static const quint16 port = gatewayPort();
    requireSuccess(replyTo(input, port));
}
