#include "VexoVMCore/Tor/TorControlPort.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Tor/VMTorGatewayError.h"
#include <QDeadlineTimer>
#include <QNetworkProxy>
#include <QTcpSocket>

QString askTorControlPort(quint16 port, const QString& cookieFile, const QByteArray& command) {
    constexpr int patienceMs = 4000;
    const auto failure = &VMTorGatewayError::controlAuthenticationFailed;
    const QByteArray cookie = OwnFiles::contents(cookieFile);
    if (cookie.isEmpty())
        throw failure(vexoText("control_auth_cookie not ready yet", "control_auth_cookie henüz hazır değil"));

    QTcpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    socket.connectToHost(QHostAddress::LocalHost, port);
    if (!socket.waitForConnected(patienceMs))
        throw failure(vexoText("ControlPort 127.0.0.1:{0} unreachable",
                               "ControlPort 127.0.0.1:{0} adresine ulaşılamıyor", {port}));
    socket.write("AUTHENTICATE " + cookie.toHex().toUpper() + "\r\n" + command + "\r\nQUIT\r\n");
    if (!socket.waitForBytesWritten(patienceMs)) throw failure(vexoText("no answer", "yanıt yok"));

    const auto acceptance = [&] {
        const QDeadlineTimer deadline(patienceMs);
        while (!socket.canReadLine())
            if (deadline.hasExpired() || !socket.waitForReadyRead(int(deadline.remainingTime())))
                throw failure(vexoText("no answer", "yanıt yok"));
        const QString line = QString::fromUtf8(socket.readLine()).trimmed();
        if (!line.startsWith(u"250")) throw failure(line);
        return line;
    };
    acceptance(); // of the login
    return acceptance();
}
