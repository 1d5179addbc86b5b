#include "Platform/Network/ListeningProgram.h"
#include <QFile>
#include <QSet>
#include <filesystem>

namespace Platform {

// As the kernel's table has them: "0: 0100007F:04D2 00000000:0000 0A … UID … INODE …".
static QSet<QString> socketsListeningOn(quint16 port) {
    const QByteArray place = ':' + QByteArray::number(port, 16).rightJustified(4, '0').toUpper(), listening = "0A";
    QSet<QString> sockets;
    for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        QFile file(QString::fromLatin1(table));
        if (!file.open(QFile::ReadOnly)) continue;
        for (const QByteArray& line : file.readAll().split('\n')) {
            const QByteArrayList columns = line.simplified().split(' ');
            if (columns.size() > 9 && columns[1].endsWith(place) && columns[3] == listening)
                sockets.insert(QStringLiteral("socket:[%1]").arg(QString::fromLatin1(columns[9])));
        }
    }
    return sockets;
}

QString programListeningOn(quint16 port) {
    namespace fs = std::filesystem;
    const QSet<QString> sockets = socketsListeningOn(port);
    if (sockets.isEmpty()) return {};
    std::error_code unreadable; // processes end meanwhile, and others' are closed to us
    const auto target = [&](const fs::path& link) {
        return QFile::decodeName(fs::read_symlink(link, unreadable).c_str());
    };
    const fs::directory_iterator end;
    for (fs::directory_iterator process("/proc", unreadable); process != end; process.increment(unreadable)) {
        fs::directory_iterator descriptor(process->path() / "fd", unreadable);
        for (; descriptor != end; descriptor.increment(unreadable))
            if (sockets.contains(target(descriptor->path()))) return target(process->path() / "exe");
    }
    return {};
}

} // namespace Platform
