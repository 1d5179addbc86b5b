#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include <QElapsedTimer>
#include <QFile>
#include <QLocalSocket>
#include <QStandardPaths>
#include <fcntl.h>
#include <sys/file.h>

namespace Platform {

static constexpr int patience = 10'000; // milliseconds: the first may still be starting

bool SingleInstance::claim(const QStringList& arguments) {
    const QString runtime = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    const QString folder = (runtime.isEmpty() ? Files::caches() : runtime) + u'/' + m_name;
    Files::makePrivateFolder(folder);
    const QString socketPath = folder + QStringLiteral("/socket");

    // The lock ends with its process, however that ends.
    const QByteArray lockPath = QFile::encodeName(folder + QStringLiteral("/lock"));
    m_lock = Descriptor(::open(lockPath.constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (m_lock.get() < 0) throw Files::Error(folder, qt_error_string(errno));
    if (::flock(m_lock.get(), LOCK_EX | LOCK_NB) == 0) {
        listen(socketPath);
        return true;
    }

    const QByteArray message = Json::write(arguments, {.pretty = false}) + '\n';
    QElapsedTimer timer;
    for (timer.start(); timer.elapsed() < patience; QThread::msleep(50)) {
        QLocalSocket socket;
        socket.connectToServer(socketPath);
        if (!socket.waitForConnected(1000)) continue;
        socket.write(message);
        if (socket.waitForReadyRead(patience)) return false;
    }
    throw Error(QStringLiteral("%1 is running, but doesn't answer.").arg(m_name));
}

void SingleInstance::listen(const QString& path) {
    QLocalServer::removeServer(path);
    m_server.setSocketOptions(QLocalServer::UserAccessOption);
    if (!m_server.listen(path)) throw Files::Error(path, m_server.errorString());
    QObject::connect(&m_server, &QLocalServer::newConnection, &m_server, [this] {
        while (QLocalSocket* socket = m_server.nextPendingConnection()) {
            QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
            QObject::connect(socket, &QLocalSocket::readyRead, socket, [this, socket] {
                if (!socket->canReadLine()) return;
                QStringList arguments;
                try {
                    arguments = Json::read<QStringList>(socket->readLine());
                } catch (const Json::Error&) {
                    return socket->abort(); // not one of us
                }
                socket->write("1");
                socket->disconnectFromServer();
                if (onOtherStart) onOtherStart(arguments);
            });
        }
    });
}

} // namespace Platform
