/*
 * Sends each input to a mobile bridge of its own, with a phone already on record and a fresh PIN
 * put in. The handlers behind the bridge do no work: they agree to everything or return default
 * values, and only the one for dropped files checks what it is given.
 */
#include "Fuzzers/Support/HttpPeer.h"
#include "Platform/Security/Hash.h"
#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"

// "TOKEN" stands for that of a paired phone, and "PIN" for the one that is shown.
QList<QByteArray> Fuzzer::seeds() {
    // The path starts with a space because it is joined straight to the method. In the drop at the
    // end, "%252F" becomes "%2F" when decoded once and a slash only when decoded twice.
    const QByteArray token = "Authorization: Bearer TOKEN", vm = " /api/v1/vms/6F1B0C52-3A47-4E0B-9C55-0D1E2F3A4B5C/";
    return {request("OPTIONS *"),
            request("GET /api/v1/health"),
            request("POST /api/v1/pair", {}, R"({"pin":"PIN","deviceName":"Ayşe\u0027nin 📱","platform":"iOS"})"),
            request("GET /api/v1/host", token),
            request("GET /api/v1/vms", token),
            request("GET /api/v1/plugins", token),
            request("POST /api/v1/plugins/redis/action", token, R"({"action":"start","targetVMID":"x"})"),
            request("POST" + vm + "action", token, R"({"action":"snapshot","snapshotName":"a"})"),
            request("GET" + vm + "console", token),
            request("POST" + vm + "serial", token, R"({"line":"ls","sendCtrlC":false})"),
            request("POST" + vm + "exec", token, R"({"command":"ls"})"),
            request("POST" + vm + "input", token, R"({"kind":"tap","x":0.5,"y":1e-1,"text":"a","shortcut":"esc"})"),
            request("GET" + vm + "screen?maxw=640&q=50", token),
            request("POST" + vm + "drop?name=..%252F%C3%A7ay.txt", token + "\r\nExpect: 100-continue", "text")};
}

static VMMobileBridgeHandlers::Answer done() { co_return MobileActionResponse{.ok = true}; }

static VMMobileBridgeHandlers handlers(const QString& staging) {
    // Takes any arguments, so that it fits handlers with different parameters.
    const auto agree = [](auto...) { return done(); };
    const auto dropFile = [staging](QUuid, std::shared_ptr<const MobileUpload> upload) {
        // Leaves out the last two parts of the path: "/s/MobileDropStaging/x/a.txt" becomes
        // "/s/MobileDropStaging". So the file must lie exactly one folder below the staging
        // folder, with links resolved. A file that does not exist has an empty canonical path and
        // fails as well.
        Fuzzer::demand(QFileInfo(upload->file).canonicalFilePath().section(u'/', 0, -3) == staging,
                       "a drop stays in its folder");
        return done();
    };
    // The lists hold one default entry each, so that there is an element to write into the answer.
    return {.hostSnapshot = [] { return MobileHostSnapshot(); },
            .listVMs = [] { return QList<MobileVMSummary>(1); },
            .performVMAction = agree,
            .consoleSnapshot = [](QUuid) { return MobileConsoleSnapshot(); },
            .sendSerial = [](auto...) { return MobileActionResponse{.ok = true}; },
            .runExec = agree,
            .dropFile = dropFile,
            .captureScreen = [](QUuid, int, double) -> QCoro::Task<std::optional<MobileScreenFrame>> {
                co_return MobileScreenFrame();
            },
            .sendDisplayInput = agree,
            .listPlugins = [] { return QList<MobilePluginSummary>(1); },
            .performPluginAction = agree};
}

// A bridge for each input: wrong PINs lock it.
void Fuzzer::feed(const QByteArray& input) {
    const QByteArray token(64, 'a');
    const QTemporaryDir storage;
    // The record holds only the hash of the token, while the requests carry the token itself.
    const MobilePairedDevice phone{.id = QUuid::createUuid(), .tokenHashHex = Platform::Security::Sha256::hex(token)};
    written(storage, "mobile-paired-devices.json", Json::write(QList{phone}));
    VMMobileBridgeServer bridge("host", "1", storage.path());
    // Only the storage folder is made canonical, because Qt returns an empty canonical path for a
    // folder that does not exist yet. Without this step a link in the temporary path would make
    // the comparison in dropFile fail.
    bridge.handlers = handlers(QDir(storage.path()).canonicalPath() + "/MobileDropStaging");
    const quint16 port = bridge.start(0, false);
    const QByteArray pin = bridge.rotatePairingPIN().toUtf8();
    // The token consists of the letter "a" alone, so putting it in first cannot create another
    // "PIN" to replace.
    requireSuccess(replyTo(QByteArray(input).replace("TOKEN", token).replace("PIN", pin), port));
}
