/*
 * Times a full directory listing by handing FUSE requests straight to SharedFileSystem, with no
 * guest or kernel between. The folder is looked up once; each iteration then opens it, reads page
 * after page from the last offset seen, and releases it.
 */
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include <QFile>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

using namespace Platform;

// Puts the raw bytes of the parts behind a header, as FUSE lays out a request. The reply's header
// is cut off, so one with nothing after it comes back empty.
template<class... T>
static QByteArray ask(SharedFileSystem& files, quint32 operation, quint64 node, const T&... parts) {
    fuse_in_header header{};
    header.opcode = operation;
    header.nodeid = node;
    QByteArray request(reinterpret_cast<const char*>(&header), sizeof header);
    (request.append(reinterpret_cast<const char*>(&parts), sizeof parts), ...);
    return files.answer(request, 1 << 17).mid(sizeof(fuse_out_header));
}

// Copies instead of casting, as the bytes may not be aligned; a short reply leaves the rest zero.
template<class T> static T as(const QByteArray& reply) {
    T record{};
    memcpy(&record, reply.constData(), std::min(sizeof record, size_t(reply.size())));
    return record;
}

// "ls" in a guest, page by page, in a folder of 100,000 files; with 1 the guest wants to know more of each.
static void listing(benchmark::State& state) {
    const QTemporaryDir host;
    for (int i = 0; i < 100'000; ++i)
        if (!QFile(host.filePath(QStringLiteral("photo-%1.jpeg").arg(i))).open(QFile::WriteOnly)) qFatal("no file");
    SharedFileSystem files;
    files.setFolders({{QStringLiteral("s"), host.path(), false}});
    // On a little-endian machine the 16 bits of 's' are the letter and a zero byte, which is the
    // terminated name that a lookup needs.
    const auto folder = as<fuse_entry_out>(ask(files, FUSE_LOOKUP, FUSE_ROOT_ID, quint16('s'))).nodeid;
    const bool withAttributes = state.range(0) == 1;
    for (auto _ : state) {
        fuse_read_in wanted{.fh = as<fuse_open_out>(ask(files, FUSE_OPENDIR, folder, fuse_open_in{})).fh, .size = 4096};
        for (int count = 0;;) {
            const QByteArray reply = ask(files, withAttributes ? FUSE_READDIRPLUS : FUSE_READDIR, folder, wanted);
            // An empty page ends the listing, and by then exactly the files made above must have
            // been counted.
            if (reply.isEmpty() && count != 100'000) qFatal("%d names", count);
            if (reply.isEmpty()) break;
            for (qsizetype at = 0; at < reply.size(); ++count) {
                if (withAttributes) at += sizeof(fuse_entry_out);
                const auto entry = as<fuse_dirent>(reply.mid(at, FUSE_NAME_OFFSET));
                wanted.offset = entry.off;
                // Entries are padded to 8 bytes: "photo-0.jpeg" takes 24 + 12 = 36, so the next
                // one begins 40 further on.
                at += qsizetype(FUSE_DIRENT_ALIGN(FUSE_NAME_OFFSET + entry.namelen));
            }
        }
        ask(files, FUSE_RELEASEDIR, folder, fuse_release_in{.fh = wanted.fh});
    }
}
BENCHMARK(listing)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
