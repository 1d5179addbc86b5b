#include "VexoVMCore/Guests/FolderTar.h"
#include "Platform/Foundation/Files.h"
#include <archive.h>
#include <archive_entry.h>
#include <sys/socket.h>

namespace FolderTar {

using Archive = std::unique_ptr<archive, int (*)(archive*)>;

static la_ssize_t write(archive*, void* socket, const void* bytes, size_t size) {
    return ::send(*static_cast<int*>(socket), bytes, size, MSG_NOSIGNAL);
}

// One that is left half-way would be filled up, and arrive as if it were whole.
static int giveUp(archive* tar) {
    archive_write_fail(tar);
    return archive_write_free(tar);
}

static void read(const Archive& disk, int result) {
    if (result < ARCHIVE_WARN) throw Platform::Error(QString::fromUtf8(archive_error_string(disk.get())));
}
static void sent(la_ssize_t result) {
    if (result < ARCHIVE_WARN) throw ReceiverLeft();
}

static void sendContent(const Archive& disk, const Archive& tar, archive_entry* entry) {
    static thread_local std::vector<char> piece(256 << 10);
    for (qint64 left = archive_entry_size(entry); left > 0;) { // what is added meanwhile isn't part of it
        const la_ssize_t count = archive_read_data(disk.get(), piece.data(), size_t(qMin<qint64>(left, piece.size())));
        read(disk, int(qMin<la_ssize_t>(count, 0)));
        if (count == 0)
            throw Platform::Files::Error(QFile::decodeName(archive_entry_pathname(entry)),
                                         Platform::systemError(ESTALE));
        sent(archive_write_data(tar.get(), piece.data(), size_t(count)));
        left -= count;
    }
}

void send(const QString& folder, const QString& lastName, const QByteArray& lastContent, int socket) {
    const QByteArray root = QFile::encodeName(QFileInfo(folder).canonicalFilePath());
    const Archive disk(archive_read_disk_new(), archive_read_free), tar(archive_write_new(), giveUp);
    archive_read_disk_set_symlink_physical(disk.get());
    read(disk, archive_read_disk_open(disk.get(), root.constData()));
    archive_write_set_format_gnutar(tar.get()); // whose long names BusyBox knows too
    archive_write_set_bytes_in_last_block(tar.get(), 1);
    sent(archive_write_open2(tar.get(), &socket, nullptr, write, nullptr, nullptr));
    archive_entry* entry = nullptr;
    for (int result; (result = archive_read_next_header(disk.get(), &entry)) != ARCHIVE_EOF;) {
        read(disk, result);
        archive_read_disk_descend(disk.get());
        const QByteArray path = "items" + QByteArray(archive_entry_pathname(entry)).mid(root.size());
        archive_entry_copy_pathname(entry, path.constData());
        archive_entry_set_perm(entry, archive_entry_perm(entry) & 0777);
        archive_entry_set_uid(entry, 0);
        archive_entry_set_gid(entry, 0);
        archive_entry_set_uname(entry, nullptr);
        archive_entry_set_gname(entry, nullptr);
        sent(archive_write_header(tar.get(), entry));
        if (archive_entry_filetype(entry) == AE_IFREG) sendContent(disk, tar, entry);
    }
    const std::unique_ptr<archive_entry, void (*)(archive_entry*)> last(archive_entry_new(), archive_entry_free);
    archive_entry_copy_pathname(last.get(), QFile::encodeName(lastName).constData());
    archive_entry_set_mode(last.get(), AE_IFREG | 0600);
    archive_entry_set_size(last.get(), lastContent.size());
    sent(archive_write_header(tar.get(), last.get()));
    sent(archive_write_data(tar.get(), lastContent.constData(), size_t(lastContent.size())));
    sent(archive_write_close(tar.get()));
}

} // namespace FolderTar
