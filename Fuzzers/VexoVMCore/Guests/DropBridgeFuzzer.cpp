/*
 * Sends each input to one bridge that lives for the whole run, after putting the real token and
 * item into it. Files that a request leaves behind are cleared and checked before the reply is
 * judged, so that one input does not disturb the next.
 */
#include "Fuzzers/Support/HttpPeer.h"
#include "Fuzzers/Support/Packed.h"
#include "Tests/Support/Await.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"

// "TOKEN" and "ITEM" stand for the machine's token and for a file that waits for it.
QList<QByteArray> Fuzzer::seeds() {
    const QByteArray token = "X-VexoVM-Token: TOKEN";
    // 130 times "ğ", at two bytes each, makes a name of 260 bytes, more than the 255 that Linux
    // file systems usually allow.
    return {request("GET /v1/web?token=TOKEN"),
            request("GET /v1/ping", "Authorization: Bearer TOKEN"),
            request("GET /v1/inbox", token),
            request("GET /v1/file/ITEM", token),
            request("POST /v1/ack/ITEM", token),
            request("GET /v1/clipboard?since=0#end", token),
            request("POST /v1/clipboard", token + "\r\nExpect: 100-continue", "çay"),
            request("POST /v1/upload?name=..%2F%C3%A7ay.txt", token, "text"),
            request("POST /v1/upload?name=" + QByteArray("ğ").repeated(130) + ".txt", token, "text"),
            request("POST /v1/upload?name=a.zip&extract=1", token, packed("zip", {{"a/b", "text"}}))};
}

void Fuzzer::feed(const QByteArray& input) {
    static const QUuid machine = QUuid::createUuid();
    static const QTemporaryDir staging, downloads;
    static auto& bridge = *new VMGuestDropBridgeServer(staging.path(), downloads.path());
    bridge.machineAt = [](const QHostAddress&) { return machine; };
    bridge.sharesClipboard = [](const QUuid&) { return true; };
    // An earlier input may have used up the waiting file. The lookup of the first item below needs
    // at least one.
    if (bridge.pendingItems(machine).isEmpty())
        await(bridge.enqueueFiles({written(staging, "waits", "text")}, machine, "web"));

    const QByteArray token = bridge.token(machine, "web").toUtf8(), item = bridge.pendingItems(machine)[0].id.toUtf8();
    const QByteArray reply =
        replyTo(QByteArray(input).replace("TOKEN", token).replace("ITEM", item), bridge.startIfNeeded(0));
    // With the folder for "web" gone, whatever is left in the downloads was written outside it.
    QDir(bridge.receivedFolder("web")).removeRecursively();
    demand(namesIn(downloads.path()).isEmpty(), "what a guest sends stays in its folder");
    requireSuccess(reply);
    // Looks at the input as it came, before the real token was put in.
    demand(input.contains("TOKEN"), "nobody is served without a token");
}
