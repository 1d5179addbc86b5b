/*
 * Passes short messages between the user's processes through datagram sockets in one private
 * folder. The first subscribe() creates this process's Listener, whose socket file has a random
 * name and whose thread posts what arrives to received(). post() queues a message, and send()
 * writes it to each socket in the folder, this process's own included. A message is the name, a
 * zero byte and the object.
 */
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/RuntimeFolder.h"
#include <QDir>
#include <QUuid>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

namespace Platform::DistributedNotifications {
namespace {

// Also the size of the receiving buffer; recv would cut off the rest of a longer datagram.
constexpr qsizetype maximumSize = 64 * 1024;

QString folder() {
    const QString path = runtimeFolder() + QStringLiteral("/vexo-notifications");
    // The result isn't looked at, since the folder mostly exists already; the checks below decide.
    // A mode of 0700 passes, 0750 doesn't, and lstat has a symbolic link refused too.
    const QByteArray name = QFile::encodeName(path);
    ::mkdir(name.constData(), 0700);
    struct stat info;
    if (::lstat(name.constData(), &info) != 0) throw Files::Error(path, systemError());
    if (!S_ISDIR(info.st_mode) || info.st_uid != ::getuid() || (info.st_mode & 077))
        throw Files::Error(path, translated("This folder isn't private to the user."));
    return path;
}

// Socket paths are short by law, folders are not: the folder is named by its descriptor.
struct Address {
    // With descriptor 12 and a name of 32 digits the path has 49 bytes, however long the folder's
    // own is. The folder must stay open until bind or sendto has used the address.
    Address(const Descriptor& folder, const QString& name) {
        const QByteArray path = "/proc/self/fd/" + QByteArray::number(folder.get()) + '/' + name.toLatin1();
        path.left(sizeof(address.sun_path) - 1).toStdString().copy(address.sun_path, sizeof(address.sun_path) - 1);
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
};

Descriptor openFolder(const QString& path) {
    return Descriptor(::open(QFile::encodeName(path).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

Notification<QString, QString>& received() {
    static auto* notification = new Notification<QString, QString>; // the listening thread never ends
    return *notification;
}

// This process's socket, and its file for as long as the process lives.
class Listener {
public:
    Listener() {
        const QString path = folder();
        const Descriptor directory = openFolder(path);
        const QString name = QUuid::createUuid().toString(QUuid::Id128);
        m_path = path + u'/' + name;
        Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        if (::bind(socket.get(), Address(directory, name).get(), sizeof(sockaddr_un)) != 0)
            throw Error(m_path + QStringLiteral(": ") + systemError(errno));
        // The thread owns the socket from here on; the Listener's destructor removes only the
        // file.
        inThreadOfItsOwn([socket = std::move(socket)] {
            QByteArray message(maximumSize, Qt::Uninitialized);
            for (;;) {
                const auto size = ::recv(socket.get(), message.data(), size_t(message.size()), 0);
                if (size < 0 && errno != EINTR) return;
                // For "a", zero, "b" the size is 3 and end is 1, so the object starts at 2 and has
                // 1 byte. A message without a zero byte is dropped.
                const auto end = size > 0 ? message.left(size).indexOf('\0') : -1;
                if (end >= 0)
                    received().post(QString::fromUtf8(message.constData(), end),
                                    QString::fromUtf8(message.constData() + end + 1, size - end - 1));
            }
        });
    }
    ~Listener() { QFile::remove(m_path); }

private:
    QString m_path;
};

void send(const QByteArray& message) {
    const QString path = folder();
    const Descriptor directory = openFolder(path);
    const Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const timeval patience{.tv_sec = 1, .tv_usec = 0}; // for a process that is stopped, say in a debugger
    ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    // Sockets are listed only with QDir::System.
    for (const QString& name : QDir(path).entryList(QDir::System | QDir::Files)) {
        const Address to(directory, name);
        // Only a refused connection removes the file; after a timeout it stays, as its process may
        // go on.
        if (::sendto(socket.get(), message.constData(), size_t(message.size()), 0, to.get(), sizeof(sockaddr_un)) < 0 &&
            errno == ECONNREFUSED)
            QFile::remove(path + u'/' + name); // its process was killed
    }
}

} // namespace

// The caller doesn't wait for the sockets: sending, with up to a second for a full one, happens on
// the queue.
void post(const QString& name, const QString& object) {
    static auto* queue = new SerialQueue(QStringLiteral("distributed notifications"));
    static const auto atEnd = qScopeGuard([] { queue->sync([] {}); }); // what was posted last is sent too
    const QByteArray message = name.toUtf8() + '\0' + object.toUtf8();
    Q_ASSERT(message.size() <= maximumSize);
    queue->async([message] {
        try {
            send(message);
        } catch (const std::exception& error) {
            static bool isTold = false; // it would be said every few seconds
            if (!std::exchange(isTold, true)) qWarning("Other programs aren't notified: %s", error.what());
        }
    });
}

Subscription subscribe(const QString& name, std::function<void(const QString& object)> handler) {
    // A studio that starts with the computer may have no such folder yet. It does without the others' messages.
    static std::optional<Listener> listener;
    // After a failure the listener stays empty, so the next subscribe() tries again. The
    // subscription below is made in either case and receives messages once a listener exists.
    try {
        if (!listener) listener.emplace();
    } catch (const Error& error) {
        qWarning("Messages of other programs don't arrive: %s", error.what());
    }
    // All names share one notification, so each subscriber picks out its own.
    return received().subscribeOnMainThread(
        [name, handler = std::move(handler)](const QString& posted, const QString& object) {
            if (posted == name) handler(object);
        });
}

} // namespace Platform::DistributedNotifications
