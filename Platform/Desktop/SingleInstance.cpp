#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include <QDeadlineTimer>
#include <QFile>
#include <QLocalSocket>
#include <QStandardPaths>
#include <fcntl.h>
#include <sys/file.h>

namespace Platform {

using namespace std::chrono_literals;

bool SingleInstance::claim(const QStringList& message) {
    const QString runtime = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    const QString folder = (runtime.isEmpty() ? Files::caches() : runtime) + u'/' + m_name;
    Files::makePrivateFolder(folder);
    const QString socketPath = folder + QStringLiteral("/socket");
    const QByteArray lockPath = QFile::encodeName(folder + QStringLiteral("/lock"));
    m_lock = Descriptor(::open(lockPath.constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (m_lock.get() < 0) throw Files::Error(folder, qt_error_string(errno));

    const QByteArray line = Json::write(message, {.pretty = false}) + '\n';
    // The first may still be starting, or ending: machines take their time.
    for (QDeadlineTimer patience(120s); !patience.hasExpired(); QThread::msleep(50)) {
        if (::flock(m_lock.get(), LOCK_EX | LOCK_NB) == 0) { // it ends with its process, however that ends
            listen(socketPath);
            return true;
        }
        QLocalSocket socket;
        socket.connectToServer(socketPath);
        if (!socket.waitForConnected(1000)) continue;
        socket.write(line);
        if (socket.waitForReadyRead(10'000)) return false;
        if (socket.state() == QLocalSocket::ConnectedState) break;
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
                QStringList message;
                try {
                    message = Json::read<QStringList>(socket->readLine());
                } catch (const Json::Error&) {
                    return socket->abort(); // not one of us
                }
                socket->write("1");
                socket->disconnectFromServer();
                if (onOtherStart) onOtherStart(message);
            });
        }
    });
}

} // namespace Platform
