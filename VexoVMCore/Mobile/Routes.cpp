// What a paired device may ask of the bridge: each route reads its input and calls one handler.
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Mobile/MobileNames.h"
#include "VexoVMCore/Mobile/MobileWire.h"
#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"

using namespace Qt::StringLiterals;
using Platform::Http::Refusal;
using Platform::Http::Reply;

static Reply byOk(const MobileActionResponse& response, int refusedStatus = 400) {
    return jsonReply(response.ok ? 200 : refusedStatus, response);
}

static MobileRejection unknownEndpoint() { return {404, u"Unknown endpoint."_s}; }

static QUuid machineID(const QString& text) {
    try {
        return Json::decode<QUuid>(text);
    } catch (const Json::Error&) {
        throw MobileRejection(400, u"Invalid VM UUID."_s);
    }
}

template<class T> QCoro::Task<T> VMMobileBridgeServer::readCommand(Request request, QString whenInvalid) {
    const QByteArray body = co_await request.body(1 << 20);
    co_await followDeviceFile();
    authenticateBearer(request); // it may have been revoked while its body came
    co_return decodedBody<T>(body, whenInvalid);
}

void VMMobileBridgeServer::recordActivity(const Request& request, const QString& what) {
    recordActivity(authenticateBearer(request).name + u": "_s + what);
}

QCoro::Task<Reply> VMMobileBridgeServer::routeAuthenticatedRequest(Request request) {
    if (!handlers) throw MobileRejection(503, u"VexoVM host runtime is initializing."_s);
    if (request.method == "GET") {
        if (request.path == u"/api/v1/host") co_return jsonReply(200, handlers->hostSnapshot());
        if (request.path == u"/api/v1/vms") co_return jsonReply(200, handlers->listVMs());
        if (request.path == u"/api/v1/plugins") co_return jsonReply(200, handlers->listPlugins());
    }
    const QStringList pieces = request.path.split(u'/', Qt::SkipEmptyParts);
    if (pieces.size() != 5 || pieces[0] != u"api" || pieces[1] != u"v1") throw unknownEndpoint();
    const QByteArray route = request.method + ' ' + pieces[4].toUtf8();
    if (pieces[2] == u"vms") co_return co_await routeToMachine(request, machineID(pieces[3]), route);
    if (pieces[2] != u"plugins" || route != "POST action") throw unknownEndpoint();

    const auto asked = co_await readCommand<MobilePluginActionRequest>(request, u"Invalid plugin action JSON."_s);
    recordActivity(request, u"plugin %1 %2"_s.arg(pieces[3], asked.action));
    co_return byOk(co_await handlers->performPluginAction(pieces[3], asked));
}

QCoro::Task<Reply> VMMobileBridgeServer::routeToMachine(Request request, QUuid id, QByteArray route) {
    if (route == "POST action") {
        const auto asked = co_await readCommand<MobileVMActionRequest>(request, u"Invalid VM action JSON."_s);
        recordActivity(request, Platform::rawValue(asked.action));
        co_return byOk(co_await handlers->performVMAction(id, asked));
    }
    if (route == "GET console") {
        const auto console = handlers->consoleSnapshot(id);
        if (!console) throw MobileRejection(404, u"VM not found."_s);
        co_return jsonReply(200, *console);
    }
    if (route == "POST serial") {
        const auto asked = co_await readCommand<MobileSerialRequest>(request, u"Invalid serial JSON."_s);
        co_return byOk(handlers->sendSerial(id, asked));
    }
    if (route == "POST exec") {
        const auto asked = co_await readCommand<MobileExecRequest>(request, u"Invalid exec JSON."_s);
        recordActivity(request, u"SSH exec"_s);
        co_return byOk(co_await handlers->runExec(id, asked.command));
    }
    if (route == "POST input") {
        const auto asked = co_await readCommand<MobileDisplayInputRequest>(request, u"Invalid display input JSON."_s);
        co_return byOk(co_await handlers->sendDisplayInput(id, asked), 409);
    }
    if (route == "GET screen") co_return co_await sendScreen(request, id);
    if (route == "POST drop") co_return co_await receiveDrop(request, id);
    throw unknownEndpoint();
}

QCoro::Task<Reply> VMMobileBridgeServer::sendScreen(Request request, QUuid id) {
    const auto number = [&](const QString& name, int usual, qint64 least, qint64 most) {
        bool isNumber = false;
        const qint64 value = request.lastQueryValue(name).value_or(QString()).toLongLong(&isNumber);
        return isNumber ? int(std::clamp(value, least, most)) : usual;
    };
    const auto frame =
        co_await handlers->captureScreen(id, number(u"maxw"_s, 1280, 320, 1920), number(u"q"_s, 65, 25, 90) / 100.0);
    if (!frame)
        throw MobileRejection(
            409,
            u"Display window is not open on the host. Boot the VM with display (not Headless) to stream live graphics."_s);
    co_return Reply{.contentType = "image/jpeg",
                    .body = frame->jpegData,
                    .headers = {{"X-VexoVM-Width", QByteArray::number(frame->width)},
                                {"X-VexoVM-Height", QByteArray::number(frame->height)}}};
}

QCoro::Task<Reply> VMMobileBridgeServer::receiveDrop(Request request, QUuid id) {
    if (request.headers.value("content-length").toLongLong() <= 0 && !request.headers.contains("transfer-encoding"))
        throw MobileRejection(400, u"Empty file upload."_s);
    co_await Platform::BackgroundWork<void>(*m_stagingSwept);
    const QString folder = m_dropStagingDirectory + u'/' + Json::encode(QUuid::createUuid()).toString();

    const QString name = sanitizeUploadedFilename(request.lastQueryValue(u"name"_s).value_or(QString()));
    const auto upload = std::make_shared<const MobileUpload>(Platform::Files::child(folder, name));
    co_await stage(request, upload->file);
    authenticateBearer(request); // it may have been revoked while the file came
    recordActivity(request, u"VexoDrop "_s + name);
    co_return byOk(co_await handlers->dropFile(id, upload));
}

QCoro::Task<> VMMobileBridgeServer::stage(Request request, QString file) {
    const QString failed = u"Failed to stage dropped file: "_s;
    try {
        co_await Platform::inBackground(Platform::Files::makePrivateFolder, QFileInfo(file).path());
        co_await request.saveBody(file, maxDropUploadBytes + (64 << 10));
    } catch (const Refusal& refusal) {
        if (refusal.kind == Refusal::Kind::bodyTooLarge) throw MobileRejection(413, u"Upload exceeds 100 MB limit."_s);
        if (refusal.kind == Refusal::Kind::failed) throw MobileRejection(500, failed + refusal.text());
        throw;
    } catch (const Platform::Error& error) {
        throw MobileRejection(500, failed + error.text());
    }
}
