#include "VexoVMCore/Guests/Bridge/FolderZip.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoVMCore/Disks/Utf8Names.h"
#include "VexoVMCore/Guests/FileTree.h"
#include <QDir>
#include <archive.h>
#include <archive_entry.h>

namespace FolderZip {

namespace Files = Platform::Files;

namespace {

using Archive = std::unique_ptr<archive, int (*)(archive*)>;

void check(const Archive& archive, la_int64_t result) {
    if (result < ARCHIVE_WARN) throw Platform::Error(QString::fromUtf8(archive_error_string(archive.get())));
}

// Null after the last one.
archive_entry* nextEntry(const Archive& archive) {
    archive_entry* entry = nullptr;
    const int result = archive_read_next_header(archive.get(), &entry);
    check(archive, result);
    return result == ARCHIVE_EOF ? nullptr : entry;
}

void passData(const Archive& from, const std::function<void(const char*, qint64)>& write) {
    static thread_local std::vector<char> piece(256 << 10);
    while (const la_ssize_t count = archive_read_data(from.get(), piece.data(), piece.size())) {
        check(from, count < 0 ? ARCHIVE_FATAL : ARCHIVE_OK); // a wrong checksum is only a warning to the library
        write(piece.data(), count);
    }
}

// These take as much memory as the archive says, up to 4 GB. No agent makes them.
void requireLittleMemory(const Archive& zip) {
    const QByteArray format = archive_format_name(zip.get()); // with the entry's method: "ZIP 6.3 (lzma)"
    if (format.endsWith("(lzma)") || format.endsWith("(xz)")) throw Refused();
}

// Archives made on Windows may part folders with backslashes.
QString safePath(archive_entry* entry) {
    const QString path = QString::fromUtf8(archive_entry_pathname(entry)).replace(u'\\', u'/');
    const auto type = archive_entry_filetype(entry);
    if (path.isEmpty() || path.startsWith(u'/') || path.split(u'/').contains(u"..") ||
        path.count(u'/') >= FileTree::deepest || (type != AE_IFREG && type != AE_IFDIR))
        throw Refused();
    return path;
}

Archive openZip(int file) {
    Archive zip(archive_read_new(), archive_read_free);
    archive_read_support_format_zip_seekable(zip.get()); // only the directory at its end tells links from files
    if (archive_read_open_fd(zip.get(), file, 256 << 10) != ARCHIVE_OK) throw Refused();
    return zip;
}

constexpr qint64 blockSize = 4096; // what even an empty entry takes

// The library first reads its whole directory into memory, where a record of 46 bytes takes 160, and however many name
// the same entry.
void requireFewRecords(const QString& archive, qint64 most) {
    const QByteArray sign = "PK\1\2";
    OwnFiles::File file(archive);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) throw Files::Error(file);
    QByteArray end; // of the piece before, which may have begun a sign
    for (QByteArray piece; !(piece = file.read(1 << 20)).isEmpty(); end = piece.right(sign.size() - 1))
        if ((most -= (end + piece).count(sign)) < 0) throw TooLarge();
}

// What its directory says that it holds.
qint64 announcedSize(const QString& archive, qint64 limit) {
    requireFewRecords(archive, limit / blockSize);
    const Platform::Descriptor file = OwnFiles::open(archive, O_RDONLY);
    const Archive zip = openZip(file.get());
    qint64 size = 0;
    while (archive_entry* entry = nextEntry(zip)) {
        const qint64 announced = archive_entry_size(entry);
        if (announced < 0 || announced > limit - size) throw TooLarge();
        size += announced + blockSize;
    }
    return size;
}

void finish(QFile& file) {
    file.close(); // some drives say only now that they had no room
    if (file.error() != QFile::NoError) throw Files::Error(file);
}

void take(qint64 size, qint64& limit) {
    if (size > limit) throw TooLarge();
    limit -= size;
}

void unpackFile(const Archive& zip, archive_entry* entry, const QString& path, qint64& limit,
                Platform::PromisedRoom& room) {
    Files::makeFolder(QFileInfo(path).path());
    OwnFiles::File file(path);
    if (!file.open(QIODevice::NewOnly | QIODevice::Unbuffered)) throw Files::Error(file);
    qint64 announced = archive_entry_size(entry); // for which there is room
    passData(zip, [&](const char* bytes, qint64 size) {
        take(size, announced);
        take(size, limit);
        if (file.write(bytes, size) != size) throw Files::Error(file);
        room.wrote(size);
    });
    if (archive_entry_perm(entry) & 0100) file.setPermissions(file.permissions() | QFile::ExeOwner);
    file.setFileTime(QDateTime::fromSecsSinceEpoch(archive_entry_mtime(entry)), QFile::FileModificationTime);
    finish(file);
}

// That of an empty folder is only the record that ends every archive, which the library takes for none.
bool hasNoEntries(const QString& archive) {
    const QByteArray endRecord = QByteArray("PK\5\6").append(18, '\0');
    return QFileInfo(archive).size() == endRecord.size() && OwnFiles::read(archive) == endRecord;
}

} // namespace

void pack(const QString& folder, const QString& name, const QString& archive) {
    const Utf8Names names;
    const QByteArray root = QFile::encodeName(QFileInfo(folder).canonicalFilePath());
    const Archive disk(archive_read_disk_new(), archive_read_free), zip(archive_write_new(), archive_write_free);
    archive_read_disk_set_symlink_physical(disk.get());
    check(disk, archive_read_disk_open(disk.get(), root.constData()));
    archive_write_set_format_zip(zip.get());
    archive_write_set_options(zip.get(), "hdrcharset=UTF-8,compression-level=1"); // it travels no further than memory
    OwnFiles::File file(archive);
    if (!file.open(QIODevice::NewOnly | QIODevice::Unbuffered)) throw Files::Error(file);
    check(zip, archive_write_open_fd(zip.get(), file.handle()));
    Platform::PromisedRoom room;
    while (archive_entry* entry = nextEntry(disk)) {
        archive_read_disk_descend(disk.get());
        const QByteArray path = name.toUtf8() + QByteArray(archive_entry_pathname(entry)).mid(root.size());
        archive_entry_copy_pathname(entry, path.constData());
        check(zip, archive_write_header(zip.get(), entry));
        if (archive_entry_filetype(entry) != AE_IFREG) continue;
        passData(disk, [&](const char* bytes, qint64 size) {
            room.extend(file.handle(), size); // nobody knows how small they get
            check(zip, archive_write_data(zip.get(), bytes, size_t(size)));
            room.wrote(size);
        });
    }
    check(zip, archive_write_close(zip.get()));
    finish(file);
}

void unpack(const QString& archive, const QString& folder, qint64 limit, qint64 reserve) {
    if (hasNoEntries(archive)) return Files::makeFolder(folder);
    const Utf8Names names;
    const qint64 size = announcedSize(archive, limit);
    Files::makeFolder(folder);
    Platform::PromisedRoom room(folder, size, reserve);
    const Platform::Descriptor file = OwnFiles::open(archive, O_RDONLY);
    const Archive zip = openZip(file.get());
    for (int count = 0; archive_entry* entry = nextEntry(zip); ++count) {
        if (count % 100 == 0) {
            Platform::PromisedRoom::leavesFiles(folder);
            Platform::PromisedRoom(folder, 0, reserve); // folders that only a path names take room that nobody promised
        }
        requireLittleMemory(zip);
        const QString path = QDir::cleanPath(folder + u'/' + safePath(entry));
        for (QString made = path; !OwnFiles::exists(made); made = QFileInfo(made).path()) take(blockSize, limit);
        if (archive_entry_filetype(entry) == AE_IFDIR)
            Files::makeFolder(path);
        else
            unpackFile(zip, entry, path, limit, room);
        room.wrote(blockSize);
    }
}

} // namespace FolderZip
