/*
 * Frames the exchange with the guest's kernel: answerTo takes the header off a request, hands the
 * rest to a performer as Arguments and puts a reply header before the result. Arguments moves
 * forward with each read, so records and names must be taken in the order the request holds them.
 * A Refusal thrown on the way becomes the error number of the reply.
 */
#include "Platform/Virtualization/SharedFolders/FileProtocol.h"
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

static constexpr uid_t firstPerson = 1000; // of nearly every Linux

// Steps past the null byte it stops at, so that a second call reads the next text; bytes without
// one are refused.
QByteArray FileProtocol::Arguments::text() {
    const qsizetype end = m_bytes.indexOf('\0');
    require(end >= 0, EINVAL);
    const QByteArray text = m_bytes.first(end).toByteArray();
    m_bytes = m_bytes.sliced(end + 1);
    return text;
}

QByteArray FileProtocol::Arguments::name() {
    const QByteArray name = text();
    require(isPlain(name), EINVAL);
    return name;
}

QByteArray FileProtocol::answerTo(QByteArrayView request, qsizetype room, const Performer& perform) {
    fuse_in_header header{};
    if (request.size() < qsizetype(sizeof header)) return {};
    memcpy(&header, request.data(), sizeof header);
    fuse_out_header reply{.len = 0, .error = 0, .unique = header.unique};
    QByteArray result;
    try {
        Arguments arguments(request.sliced(sizeof header));
        result = perform(header, arguments, room - qsizetype(sizeof reply));
        // Checked after the work: a result that is too long becomes EIO, but what perform changed
        // stays changed.
        require(result.size() <= room - qsizetype(sizeof reply), EIO);
    } catch (const Refusal& refusal) {
        reply.error = -refusal.number;
        result.clear();
    } catch (const std::bad_alloc&) {
        reply.error = -ENOMEM;
        result.clear();
    }
    // The protocol knows no reply to these, not even an error.
    const bool isSilent =
        header.opcode == FUSE_FORGET || header.opcode == FUSE_BATCH_FORGET || header.opcode == FUSE_INTERRUPT;
    if (isSilent || room < qsizetype(sizeof reply)) return {};
    reply.len = quint32(sizeof reply + size_t(result.size()));
    return bytes(reply) + result;
}

bool FileProtocol::isPlain(const QByteArray& name) {
    return !name.isEmpty() && name != "." && name != ".." && !name.contains('/') && name.size() <= NAME_MAX;
}

fuse_attr FileProtocol::attributesOf(const struct stat& status) {
    fuse_attr attributes{};
    attributes.ino = status.st_ino;
    attributes.size = quint64(status.st_size);
    attributes.blocks = quint64(status.st_blocks);
    attributes.atime = quint64(status.st_atim.tv_sec);
    attributes.mtime = quint64(status.st_mtim.tv_sec);
    attributes.ctime = quint64(status.st_ctim.tv_sec);
    attributes.atimensec = quint32(status.st_atim.tv_nsec);
    attributes.mtimensec = quint32(status.st_mtim.tv_nsec);
    attributes.ctimensec = quint32(status.st_ctim.tv_nsec);
    attributes.mode = status.st_mode;
    attributes.nlink = quint32(status.st_nlink);
    // Files of the user this process runs as show up as the guest's first person's; other owners
    // keep their numbers.
    attributes.uid = status.st_uid == ::geteuid() ? firstPerson : status.st_uid;
    attributes.gid = status.st_gid == ::getegid() ? firstPerson : status.st_gid;
    attributes.blksize = quint32(status.st_blksize);
    return attributes;
}

qsizetype FileProtocol::listedSize(QByteArrayView name, bool withAttributes) {
    // Entries fill multiples of eight bytes: a name of 5 takes 24 + 5 = 29, so 32, or 152 + 5 =
    // 157, so 160 with attributes.
    const size_t header = withAttributes ? FUSE_NAME_OFFSET_DIRENTPLUS : FUSE_NAME_OFFSET;
    return qsizetype(FUSE_DIRENT_ALIGN(header + size_t(name.size())));
}

void FileProtocol::addToList(QByteArray& listed, QByteArrayView name, fuse_dirent entry) {
    entry.namelen = quint32(name.size());
    listed.append(reinterpret_cast<const char*>(&entry), FUSE_NAME_OFFSET);
    listed += name;
    // Pads the whole list, which equals padding this entry as long as the list was aligned before.
    listed.resize(qsizetype(FUSE_DIRENT_ALIGN(size_t(listed.size()))), '\0');
}

} // namespace Platform
