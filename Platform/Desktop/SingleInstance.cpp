#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include <QElapsedTimer>
#include <QFile>
#include <QLocalSocket>
#include <QPointer>
#include <QSysInfo>
#include <QUuid>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>

namespace Platform {

using namespace std::chrono_literals;

// The socket has no file: folders for those vanish under a program that outlives its user's login, and some homes can't
// hold one. So anybody can connect to it.
static bool isOurs(const QLocalSocket& socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(int(socket.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
           peer.uid == ::getuid();
}

static bool reach(QLocalSocket& socket, const QString& name) {
    socket.setSocketOptions(QLocalSocket::AbstractNamespaceOption);
    socket.connectToServer(name);
    const bool isReached = !name.isEmpty() && socket.waitForConnected(1000) && isOurs(socket);
    if (!isReached) socket.abort();
    return isReached;
}

// A backup may be restored beside the first: then the lock's file is another one, or says who had it elsewhere.
QString SingleInstance::usualSocket() const {
    const QFileInfo folder(m_folder);
    struct stat place {};
    ::stat(QFile::encodeName(folder.path()).constData(), &place);
    return QStringLiteral("single-instance-%1-%2-%3").arg(place.st_dev).arg(place.st_ino).arg(folder.fileName());
}

SingleInstance::OutOfReach::OutOfReach(const Holder& holder)
    : Error(
          translated("Process %1 on %2 has this folder, and doesn't answer.").arg(holder.process).arg(holder.computer))
    , holder(holder) {}

bool SingleInstance::lock() {
    if (!m_lock) {
        Files::makePrivateFolder(m_folder);
        const QByteArray path = QFile::encodeName(m_folder + QStringLiteral("/lock"));
        m_lock = Descriptor(::open(path.constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        // On a drive that has turned read-only, people still want to save their machines.
        if (!m_lock && errno == EROFS) m_lock = Descriptor(::open(path.constData(), O_RDONLY | O_CLOEXEC));
        if (!m_lock) throw Files::Error(QFile::decodeName(path), systemError());
    }
    if (::flock(m_lock.get(), LOCK_EX | LOCK_NB) == 0) return true; // it ends with its process, however that ends
    if (errno != EWOULDBLOCK && errno != EINTR) throw Files::Error(m_folder, systemError());
    return false;
}

// A program that was replaced by an update goes on as it was, and can still be read.
static bool isThisProgram(qint64 process) {
    QFile ours(QStringLiteral("/proc/self/exe")), theirs(QStringLiteral("/proc/%1/exe").arg(process));
    if (!ours.open(QFile::ReadOnly) || !theirs.open(QFile::ReadOnly)) return true; // for all we know
    const qint64 size = ours.size();
    if (theirs.size() != size) return false;
    const uchar *one = ours.map(0, size), *other = theirs.map(0, size);
    return !one || !other || std::memcmp(one, other, size_t(size)) == 0;
}

SingleInstance::Holder SingleInstance::holder() const {
    QByteArray text(4096, Qt::Uninitialized);
    text.truncate(qMax<ssize_t>(::pread(m_lock.get(), text.data(), size_t(text.size()), 0), 0));
    try {
        return Json::read<Holder>(text);
    } catch (const Json::Error&) { // it is just being written
        return {};
    }
}

void SingleInstance::sign(const QString& socket) {
    const QByteArray text =
        Json::write(Holder{QSysInfo::machineHostName(), QCoreApplication::applicationPid(), socket}, {.pretty = false});
    // In this order a full disk has room for it, where the file has been before.
    if (::pwrite(m_lock.get(), text.constData(), size_t(text.size()), 0) < 0 ||
        ::ftruncate(m_lock.get(), text.size()) != 0)
        qWarning("Other starts won't find this one: %s", qUtf8Printable(qt_error_string()));
}

std::optional<SingleInstance::Answer> SingleInstance::claim(const QStringList& message) {
    QElapsedTimer waiting;
    for (waiting.start();; QThread::msleep(50)) {
        const bool isLocked = lock();
        const Holder first = holder();
        QLocalSocket socket;
        const bool isReached = reach(socket, usualSocket()) || (!isLocked && reach(socket, first.socket));
        if (isLocked && !isReached) {
            listen();
            return {};
        }
        m_lock = {};
        if (isReached) {
            const bool isSigned = socket.serverName() == first.socket,
                       isOtherBuild = isSigned && !isThisProgram(first.process); // it may end by what it is asked
            const QStringList remark(isOtherBuild, otherBuild + QCoreApplication::applicationFilePath());
            socket.write(Json::write(message + remark, {.pretty = false}) + '\n');
            if (socket.waitForReadyRead(30'000)) { // it has the message, and takes the time that this needs
                while (!socket.canReadLine() && socket.waitForReadyRead(-1)) {
                }
                Answer answer{{}, true};
                if (socket.canReadLine()) answer = Json::read<Answer>(socket.readLine().trimmed());
                answer.isFromOtherBuild = isOtherBuild;
                return answer;
            }
            if (socket.state() == QLocalSocket::ConnectedState) throw OutOfReach(first);
        }
        // It may be starting, or ending: machines take their time. From elsewhere only the lock is seen.
        const bool isEnding =
            first.process != 0 && first.socket.isEmpty() && first.computer == QSysInfo::machineHostName();
        if (waiting.hasExpired(isEnding ? 120'000 : 10'000)) throw OutOfReach(first);
    }
}

void SingleInstance::listen() {
    m_server.setSocketOptions(QLocalServer::AbstractNamespaceOption);
    if (!m_server.listen(usualSocket()) && // another user may have taken that
        !m_server.listen(QStringLiteral("single-instance-") + QUuid::createUuid().toString(QUuid::Id128)))
        throw Error(m_server.errorString());
    sign(m_server.serverName());
    const auto answer = [](QPointer<QLocalSocket> socket, QCoro::Task<QString> task) -> QCoro::Task<> {
        Answer answer;
        try {
            answer.text = co_await task;
        } catch (const std::exception& error) {
            answer = {errorText(error), true};
        }
        if (!socket) co_return;
        socket->write(Json::write(answer, {.pretty = false}) + '\n');
        socket->disconnectFromServer();
    };
    QObject::connect(&m_server, &QLocalServer::newConnection, &m_server, [this, answer] {
        while (QLocalSocket* socket = m_server.nextPendingConnection()) {
            std::stop_source left;
            QObject::connect(socket, &QLocalSocket::disconnected, socket, [socket, left]() mutable {
                left.request_stop();
                socket->deleteLater();
            });
            if (!isOurs(*socket)) {
                socket->abort();
                continue;
            }
            QObject::connect(socket, &QLocalSocket::readyRead, socket, [this, socket, answer, left] {
                if (!socket->canReadLine()) return;
                try {
                    const auto message = Json::read<QStringList>(socket->readLine());
                    socket->write(" "); // taken
                    socket->flush();
                    spawn(answer(socket, onOtherStart(message, left.get_token())));
                } catch (const Json::Error&) {
                    socket->abort(); // not one of us
                }
            });
        }
    });
}

void SingleInstance::refuseOthers() {
    Descriptor former = std::exchange(m_lock, {});
    try {
        if (!lock()) m_lock = std::move(former); // nobody has replaced the file
    } catch (const Error&) {
        m_lock = std::move(former);
    }
    sign({});
    m_server.close();
}

} // namespace Platform
