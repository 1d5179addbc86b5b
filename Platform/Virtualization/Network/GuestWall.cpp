#include "Platform/Virtualization/Network/GuestWall.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Error.h"
#include <QFile>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

extern "C" const char guestWallBegin[], guestWallEnd[];

namespace Platform::GuestWall {

static constexpr char fileName[] = "vexovm-guest-wall", originVariable[] = "VEXOVM_GUEST_ORIGIN";

// In memory, since no place for files is sure to let programs load from it.
static Descriptor makeLibrary() {
    Descriptor file(::memfd_create(fileName, MFD_CLOEXEC | MFD_ALLOW_SEALING));
    const ssize_t size = guestWallEnd - guestWallBegin;
    const bool isWritten = file && ::write(file.get(), guestWallBegin, size_t(size)) == size;
    // One QEMU mustn't change what the others load.
    const int seals = F_SEAL_WRITE | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
    if (!isWritten || ::fcntl(file.get(), F_ADD_SEALS, seals) != 0) throw Error(systemError(errno));
    return file;
}

int library() {
    static const Descriptor file = makeLibrary();
    return file.get();
}

QMap<QString, QString> environment(int inherited, const QString& origin) {
    QString preload = QStringLiteral("/proc/self/fd/%1").arg(inherited);
    if (const QString others = qEnvironmentVariable("LD_PRELOAD"); !others.isEmpty()) preload += u':' + others;
    return {{QStringLiteral("LD_PRELOAD"), preload}, {QString::fromLatin1(originVariable), origin}};
}

bool standsIn(qint64 pid) {
    QFile maps(QStringLiteral("/proc/%1/maps").arg(pid));
    return maps.open(QFile::ReadOnly) && maps.readAll().contains(fileName);
}

QHostAddress originOf(qint64 pid) {
    const QByteArray start = QByteArray(originVariable) + '=';
    QFile environment(QStringLiteral("/proc/%1/environ").arg(pid));
    if (environment.open(QFile::ReadOnly))
        for (const QByteArray& variable : environment.readAll().split('\0'))
            if (variable.startsWith(start)) return QHostAddress(QString::fromLatin1(variable.mid(start.size())));
    return {};
}

} // namespace Platform::GuestWall
