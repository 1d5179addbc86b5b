// What strangers may ask of the bridge, and how a paired device is told from them.
#include "VexoVMCore/Mobile/MobileWire.h"
#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"

using namespace Qt::StringLiterals;
using Platform::Http::Refusal;
using Platform::Http::Reply;

static Reply uncached(Reply reply) {
    reply.headers.append({{"Cache-Control", "no-store"}, {"X-Content-Type-Options", "nosniff"}});
    return reply;
}

static Reply errorReply(int status, const QString& message) {
    return uncached(jsonReply(status, MobileActionResponse{.message = message}));
}

Reply VMMobileBridgeServer::refuse(const Refusal& refusal) {
    switch (refusal.kind) {
    case Refusal::Kind::headCutOff: return errorReply(400, u"Malformed HTTP request."_s);
    case Refusal::Kind::badRequestLine: return errorReply(400, u"Invalid request line."_s);
    default: return errorReply(refusal.status(), refusal.text());
    }
}

QCoro::Task<Reply> VMMobileBridgeServer::answer(Request request) {
    const auto is = [&](const char* method, QStringView path) {
        return request.method == method && request.path == path;
    };
    try {
        if (request.method == "OPTIONS") co_return uncached({.status = 204, .contentType = "text/plain"});
        if (is("GET", u"/api/v1/health"))
            co_return uncached(jsonReply(200, MobileHealthResponse{.hostName = hostName, .appVersion = appVersion}));
        co_await followDeviceFile();
        if (is("POST", u"/api/v1/pair")) co_return uncached(co_await handlePairRequest(request));
        authenticateBearer(request);
        co_return uncached(co_await routeAuthenticatedRequest(request));
    } catch (const MobileRejection& rejection) {
        co_return errorReply(rejection.status, rejection.text());
    }
}

static MobileRejection rejectionOf(PairError error, int lockSeconds) {
    switch (error) {
    case PairError::locked: return {429, u"Too many invalid PIN attempts. Try again in %1 seconds."_s.arg(lockSeconds)};
    case PairError::expired: return {403, u"Pairing PIN expired. Generate a new PIN on your computer."_s};
    case PairError::invalidPin: return {403, u"Invalid 6-digit pairing PIN."_s};
    }
    Q_UNREACHABLE();
}

QCoro::Task<Reply> VMMobileBridgeServer::handlePairRequest(Request request) {
    constexpr qint64 heardOfStrangers = 16 << 10;
    const QByteArray body = co_await request.body(heardOfStrangers);
    const auto asked = decodedBody<MobilePairRequest>(body, u"Invalid JSON pairing payload."_s);
    co_await followDeviceFile(); // saving mustn't let those in again that were removed there meanwhile
    if (const auto error = m_pin.refusal(asked.pin)) throw rejectionOf(*error, m_pin.lockSeconds());

    const MobileDeviceList::Admission admitted = m_devices.add(asked.deviceName, asked.platform);
    replacePIN(); // before any wait: a PIN pairs one device
    const Platform::Failure unsaved = co_await Platform::Failure::of(m_devices.save());
    if (unsaved) m_lastError = u"The pairing could not be saved, and ends when VexoVM quits: "_s + unsaved.text();
    recordActivity(u"Paired '%1' (%2)"_s.arg(admitted.device.name, admitted.device.platform));
    co_return jsonReply(
        200, MobilePairResponse{.deviceID = admitted.device.id, .bearerToken = admitted.token, .hostName = hostName});
}

MobilePairedDevice VMMobileBridgeServer::authenticateBearer(const Request& request) {
    const QByteArray header = request.headers.value("authorization"), scheme = "bearer ";
    if (header.toLower().startsWith(scheme))
        if (const auto device = m_devices.authenticate(header.mid(scheme.size()).trimmed())) return *device;
    throw MobileRejection(401, u"Valid paired Bearer token required."_s);
}
