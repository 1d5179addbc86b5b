#include "VexoVMCore/Tor/TorExitCheck.h"
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include <QHostAddress>
#include <QJsonObject>

TorExitCheck TorExitCheck::fromAnswer(const QByteArray& json) {
    const QJsonObject answer = LenientJson::object(json);
    TorExitCheck check{.isTor = answer[u"IsTor"].toBool()};
    QHostAddress address(answer[u"IP"].toString()); // a guest may answer anything, at any length
    address.setScopeId({});
    if (!address.isNull()) check.ip = address.toString();
    return check;
}

TorExitCheck TorExitCheck::through(quint16 socksPort, std::stop_token cancellation) {
    // Neither the user's .curlrc nor a no_proxy of the desktop may lead the request past Tor.
    const QStringList arguments{
        "-q", "--noproxy", "", "-fsS", "--max-time", "15", "--socks5-hostname", QString("127.0.0.1:%1").arg(socksPort),
        url};
    try {
        const VexoProcessResult result =
            VexoProcessRunner::run("/usr/bin/curl", arguments, {.cancellation = cancellation});
        return result.exitCode == 0 ? fromAnswer(result.stdout) : TorExitCheck();
    } catch (const Platform::Error&) {
        return {}; // not asked is not confirmed
    }
}
