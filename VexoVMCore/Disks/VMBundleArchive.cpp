/*
 * Packs a machine's bundle folder into a gzipped tar and unpacks such an archive into a new
 * bundle, keeping the holes of sparse disks. On the way out contentsOf() picks the files, and
 * Writer passes them through libarchive and GzipWriter to a sink. On the way in GzipReader feeds
 * Reader, read() takes the entries of one top folder, and the record is repaired field by field,
 * freed of what belonged to its old host and checked before the bundle is committed. Exceptions
 * from the callbacks wait in Transfer until libarchive has returned. The functions at the end join
 * this to real files and progress.
 */
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/ExportTarget.h"
#include "VexoVMCore/Disks/NewBundle.h"
#include "VexoVMCore/Disks/RecordedFiles.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/Utf8Names.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include <QDirIterator>
#include <QHostAddress>
#include <QUrl>
#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>

using Platform::Descriptor;

namespace VMBundleArchive {

static const QString manifestName = QStringLiteral("vexovm-manifest.json");

// What is made anew for each machine, holds a password or token, or says how this host treats the folder.
static bool staysBehind(const QString& nameInBundle) {
    static const QStringList names{burnerSessionsName,
                                   QStringLiteral("cidata-seed.iso"),
                                   QStringLiteral("unattend-win11.iso"),
                                   QStringLiteral("VexoTools-Universal.iso"),
                                   QStringLiteral("VexoDrop.iso"),
                                   QStringLiteral("CACHEDIR.TAG")};
    // The fixed names are compared with the first part alone: a folder of such a name stays behind
    // with all that it holds, while Disks/VexoDrop.iso would travel. Marks are looked for at every
    // level.
    const QStringList parts = nameInBundle.split(u'/');
    return names.contains(parts.first()) || std::any_of(parts.begin(), parts.end(), Unrecorded::isMark);
}

using Entry = std::unique_ptr<archive_entry, void (*)(archive_entry*)>;

// Data and holes of one file that are listed apart. Each takes memory, here and where it is imported, and a guest can
// leave a hole behind every block.
static constexpr qsizetype mostRegions = 4'000'000;

// libarchive is C: an exception waits here while its functions return.
template<class Stream> struct Transfer {
    Stream stream;
    // Set by run() inside a callback and thrown by check() after the library call. It isn't
    // cleared, so each later check() fails with the same problem.
    std::exception_ptr problem;

    // Wraps the body of a callback. Its result passes through; an exception is kept and becomes
    // -1, which libarchive takes for a failed read or write.
    template<class F> la_ssize_t run(F work) {
        try {
            return work();
        } catch (...) {
            problem = std::current_exception();
            return -1;
        }
    }
    // The kept exception goes first: it says what really failed, while libarchive knows only that
    // its callback did. ARCHIVE_OK is 0, so byte counts and ARCHIVE_EOF, which is 1, pass.
    // Warnings are negative and end the transfer like errors.
    void check(archive* archive, la_int64_t result) {
        if (problem) std::rethrow_exception(problem);
        if (result >= ARCHIVE_OK) return;
        const char* text = archive_error_string(archive);
        throw VMDiskError::conversionFailed(text ? QString::fromUtf8(text) : QStringLiteral("Invalid tar.gz archive"));
    }
};

namespace {

// Paths tell strangers the user's name and what else lies there, and no other host has it.
VMMachineSpec withoutItsHost(VMMachineSpec spec) {
    // Serves both directions: write() keeps these fields from leaving, and importedRecord() drops
    // them once more, since an archive may carry them all the same.
    spec.bundlePath.clear();
    spec.isoInstallerPath = spec.linuxKernelPath = spec.linuxInitrdPath = spec.cloudInitSeedISOPath = std::nullopt;
    spec.cloudInit.reset(); // it holds a password
    spec.pendingSetup.reset();
    spec.sharedFolders.clear();
    return spec;
}

// One archive being written. Entries are added one after the other, then comes finish(); a Writer
// destroyed before that gives the archive up. libarchive holds a pointer to m_output, so the
// object must stay where it is.
class Writer {
public:
    Writer(const ByteSink& sink, const VMDiskWork& work, qint64 total)
        : m_output{GzipWriter(sink), {}}
        , m_meter(work, total) {
        // Pax has room for a list of holes, fractions of a second, and names and sizes beyond the
        // limits of older tar headers.
        archive_write_set_format_pax(m_archive.get());
        // Zero turns off libarchive's own gathering into blocks: what it writes goes straight on
        // to GzipWriter.
        archive_write_set_bytes_per_block(m_archive.get(), 0);
        // It captures nothing, so that it can be handed to C as a plain function pointer; m_output
        // comes back through `self`. The full size is returned because the stream either takes
        // everything or throws.
        const auto write = [](archive*, void* self, const void* bytes, size_t size) {
            auto& output = *static_cast<Transfer<GzipWriter>*>(self);
            return output.run([&] {
                output.stream.write(static_cast<const char*>(bytes), qsizetype(size));
                return la_ssize_t(size);
            });
        };
        check(archive_write_open2(m_archive.get(), &m_output, nullptr, write, nullptr, nullptr));
    }

    void addFolder(const QFileInfo& folder, const QString& name) { writeHeader(folder, name, nullptr); }

    // The header carries the map of data and holes, so the file is searched for them first, then
    // the header is written, then the contents in the order of the map. A file that grows
    // meanwhile is taken up to the size found here; one that shrinks makes writeData() throw.
    void addFile(const QFileInfo& file, const QString& name) {
        const Platform::Descriptor from = OwnFiles::open(file.filePath(), O_RDONLY);
        if (!from) throw Platform::Files::Error(file.filePath(), Platform::systemError());
        ::posix_fadvise(from.get(), 0, 0, POSIX_FADV_SEQUENTIAL);
        struct Region {
            qint64 from, to;
            bool isData;
        };
        QList<Region> regions;
        SparseFile::forEachRegion(from.get(), file.size(), [&](qint64 start, qint64 end, bool isData) {
            // Once the list is full, a hole under 1 MiB is taken as data and read as zeros, which
            // joins it to its neighbours: data 0–4096, a hole to 8192 and data to 12288 then make
            // one region 0–12288. A hole of 1 MiB or more still gets a region of its own, since
            // reading it would cost more than listing it.
            const bool isHole = !isData && (regions.size() < mostRegions || end - start >= 1 << 20);
            if (!isHole && !regions.isEmpty() && regions.last().isData)
                regions.last().to = end;
            else
                regions.append({start, end, !isHole});
        });
        writeHeader(file, name, [&](archive_entry* entry) {
            for (const Region& region : regions)
                if (region.isData) archive_entry_sparse_add_entry(entry, region.from, region.to - region.from);
            // The entry lists data, not holes, and an empty list means that there are no holes. A
            // file that is one single hole therefore gets a stretch of length 0, else it would
            // count as full.
            if (regions.size() == 1 && !regions.first().isData) archive_entry_sparse_add_entry(entry, 0, 0);
        });
        for (const Region& region : regions)
            region.isData ? writeData(from, file, region.from, region.to) : skip(region.to - region.from);
        check(archive_write_finish_entry(m_archive.get()));
    }

    // For the record, which comes from memory: it gets into the archive even if the bundle's drive
    // took no file. There is no file to ask for a time, so it gets the present one.
    void addBytes(const QByteArray& bytes, const QString& name) {
        const Entry entry = newEntry(name, AE_IFREG, bytes.size());
        archive_entry_set_mtime(entry.get(), QDateTime::currentSecsSinceEpoch(), 0);
        check(archive_write_header(m_archive.get(), entry.get()));
        check(archive_write_data(m_archive.get(), bytes.constData(), size_t(bytes.size())));
        check(archive_write_finish_entry(m_archive.get()));
    }

    // Closing makes libarchive write the zero blocks that end a tar, through the callback. The
    // gzip stream may be finished only after them.
    void finish() {
        check(archive_write_close(m_archive.get()));
        m_output.stream.finish();
    }

private:
    void check(la_int64_t result) { m_output.check(m_archive.get(), result); }

    // Name, type and size go in here, and the time is set by the callers. Owner and rights of the
    // host's files don't travel: folders get 0700 and files 0600.
    static Entry newEntry(const QString& name, mode_t type, qint64 size) {
        Entry entry(archive_entry_new(), archive_entry_free);
        // libarchive converts these bytes to the names of the pax header by the thread's locale,
        // so a Utf8Names has to be alive meanwhile, as it is in write().
        archive_entry_copy_pathname(entry.get(), QFile::encodeName(name).constData());
        archive_entry_set_filetype(entry.get(), type);
        archive_entry_set_perm(entry.get(), type == AE_IFDIR ? 0700 : 0600);
        archive_entry_set_size(entry.get(), size);
        return entry;
    }

    void writeHeader(const QFileInfo& file, const QString& name, const std::function<void(archive_entry*)>& describe) {
        struct stat info;
        // stat follows links, as QFileInfo's size does: a disk that is a link goes in as an
        // ordinary file with the size and time of what it leads to.
        if (::stat(QFile::encodeName(file.filePath()).constData(), &info) != 0)
            throw Platform::Files::Error(file.filePath(), Platform::systemError());
        const Entry entry = newEntry(name, info.st_mode & S_IFMT, file.isDir() ? 0 : file.size());
        archive_entry_set_mtime(entry.get(), info.st_mtim.tv_sec, info.st_mtim.tv_nsec);
        // Before the header is written, since the list of data belongs to it.
        if (describe) describe(entry.get());
        check(archive_write_header(m_archive.get(), entry.get()));
    }

    void writeData(const Descriptor& from, const QFileInfo& file, qint64 position, qint64 end) {
        while (position < end) {
            const ssize_t count =
                ::pread(from.get(), m_buffer.data(), size_t(qMin<qint64>(m_buffer.size(), end - position)), position);
            if (count < 0 && errno == EINTR) continue;
            // A count of 0 is the end of the file before the promised end. The header with the old
            // size is already out, so the archive can't be mended and the export has to fail.
            if (count <= 0)
                throw Platform::Files::Error(file.filePath(), count ? Platform::systemError()
                                                                    : vexoText("The file became shorter meanwhile.",
                                                                               "Dosya bu sırada kısaldı."));
            check(archive_write_data(m_archive.get(), m_buffer.constData(), size_t(count)));
            position += count;
            // Holes don't advance the meter. That fits its total, for which contentsOf() adds up
            // the allocated room and not the logical sizes.
            m_meter.advance(count);
        }
    }

    // The format's writer wants to be handed the holes too, though it only counts them.
    void skip(qint64 size) {
        // A hole of 2.5 GiB takes three calls, with 1 GiB, 1 GiB and 512 MiB of the same zeros.
        for (qint64 left = size; left > 0; left -= qMin(left, zerosSize))
            check(archive_write_data(m_archive.get(), m_zeros.get(), size_t(qMin(left, zerosSize))));
    }

    static constexpr qint64 zerosSize = 1 << 30;
    struct Unmap {
        void operator()(void* zeros) const { ::munmap(zeros, zerosSize); }
    };
    Transfer<GzipWriter> m_output;
    VMDiskMeter m_meter;
    QByteArray m_buffer = QByteArray(1 << 20, Qt::Uninitialized);
    // Anonymous memory reads as zeros and, while nobody writes to it, needs no pages of its own.
    // MAP_NORESERVE keeps the system from setting swap aside for the whole gigabyte.
    std::unique_ptr<void, Unmap> m_zeros{
        ::mmap(nullptr, zerosSize, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)};
    struct GiveUp {
        void operator()(archive* archive) const {
            archive_write_fail(archive); // else it would fill up a file that was left half-way
            archive_write_free(archive);
        }
    };
    // Declared last and so destroyed first, while m_output, to which libarchive holds a pointer,
    // still exists.
    std::unique_ptr<archive, GiveUp> m_archive{archive_write_new()};
};

struct Contents {
    QStringList names; // relative to the bundle
    // The room taken on the drive: a disk of 64 GiB of which 10 are written adds about 10.
    qint64 size = 0;
};

// Walks through the whole folder instead of following the record, so files that the record doesn't
// name travel too. The recorded files serve to keep marked ones that still belong to the machine,
// and to notice at the end that a folder couldn't be read. Linked folders aren't entered; they
// make the export fail.
Contents contentsOf(const VMMachineSpec& machine) {
    Contents contents;
    const QDir bundle(machine.bundlePath);
    // The seed may have a name that staysBehind() doesn't know, so it is left out by its path as
    // well. The path is cleaned to compare equal to those of the walk.
    const QString seed = QDir::cleanPath(machine.cloudInitSeedISOPath.value_or(QString()));
    const QStringList files = recordedFiles(machine) + QStringList{machine.diskImagePath()};
    QStringList recorded;
    for (const QString& file : files) recorded += QFileInfo(file).fileName();
    QDirIterator entries(bundle.path(), QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                         QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        const QFileInfo file(entries.next());
        const QString name = bundle.relativeFilePath(file.filePath());
        // The manifest in the folder is passed over because write() adds the record itself. A
        // second entry of that name would replace the first when unpacked.
        if (staysBehind(name) || name == manifestName || file.filePath() == seed) continue;
        // A memory saved with such network disks would be of no use in the archive: read() removes
        // it on import too.
        if (file.filePath() == machine.savedStatePath() && machine.writesToNetworkDisks()) continue;
        // A snapshot that is being deleted is no longer the machine's.
        if (Unrecorded::isMarked(file.filePath()) && !recorded.contains(file.fileName())) continue;
        // A disk may be a link to another place: its contents travel. Sockets and pipes are left by a run.
        if (file.isSymLink() && !file.isFile())
            throw VMDiskError::conversionFailed(
                vexoText("The link can't be followed: {0}", "Bağlantı izlenemiyor: {0}", {file.filePath()}));
        if (!file.isDir() && !file.isFile()) continue;
        contents.names.append(name);
        contents.size += SparseFile::size(file.filePath()).allocated;
    }
    // A folder that can't be read looks like an empty one.
    for (const QString& file : files)
        if (!contents.names.contains(bundle.relativeFilePath(file)) && Platform::hasFile(file))
            throw Platform::Files::Error(file, Platform::systemError(EIO));
    // Sorted, a folder comes before what it holds, since "Disks" is the beginning of
    // "Disks/a.img".
    contents.names.sort();
    return contents;
}

} // namespace

// The allocated size before compression, so the archive itself may turn out smaller.
qint64 size(const VMMachineSpec& machine) {
    Platform::mustAnswer(machine.bundlePath);
    return contentsOf(machine).size;
}

void write(const VMMachineSpec& machine, const ByteSink& sink, const VMDiskWork& work) {
    // Such an archive could never be imported, and may be about to replace one that can.
    if (!OwnFiles::exists(machine.diskImagePath())) throw VMDiskError::sourceDiskMissing(machine.diskImagePath());
    // Declared before the Writer so that it outlives it. The locale is set for this thread alone,
    // so the archive has to be written on the same one.
    const Utf8Names utf8;
    // A copy: the machine's own record stays as it is. In the archive a snapshot's dataDisks is
    // merely a yes or no. An empty list says that its memory fits the data disks, nothing says
    // that it doesn't, and read() replaces the empty list with the new paths.
    VMMachineSpec manifest = withoutItsHost(machine);
    // Unpacked, the data disks are new files. Only a memory that fits them here will fit them there.
    for (VMSnapshot& snapshot : manifest.snapshots)
        snapshot.dataDisks = DiskAndAPFSSnapshotEngine::memoryFitsDataDisks(snapshot, machine)
                                 ? std::optional(QStringList())
                                 : std::nullopt;
    const QByteArray record = Json::write(manifest);
    try {
        OwnFiles::New file(machine.bundlePath + u'/' + manifestName, Unrecorded::unfinishedName());
        file.append(record.constData(), record.size());
        file.commit();
    } catch (const Platform::Files::Error&) {
        // The archive gets its own. A drive that is full or has turned read-only is the best reason to export.
    }

    const QDir bundle(machine.bundlePath);
    const Contents contents = contentsOf(machine);
    Writer writer(sink, work, contents.size);
    // The bundle's own name is the top of each path, and read() goes by it: it takes the first
    // visible top folder that ends in .vexovm and passes over what lies beside it.
    writer.addFolder(QFileInfo(bundle.path()), bundle.dirName());
    writer.addBytes(record, bundle.dirName() + u'/' + manifestName);
    for (const QString& name : contents.names) {
        const QFileInfo file(bundle, name);
        const QString path = bundle.dirName() + u'/' + name;
        file.isDir() ? writer.addFolder(file, path) : writer.addFile(file, path);
    }
    writer.finish();
}

namespace {

// One pass through an archive. next() moves to an entry, path() and isFolder() look at it, then
// skip() or extract() consumes its contents. m_entry belongs to libarchive and holds until the
// following next(). libarchive has a pointer to the Reader, so that must stay where it is.
class Reader {
public:
    explicit Reader(const ByteSource& source) : m_input{GzipReader(source), {}} {
        // Plain tar is enough here, because GzipReader has unpacked the bytes before libarchive
        // gets them.
        archive_read_support_format_tar(m_archive.get());
        const auto read = [](archive*, void* self, const void** bytes) {
            auto& reader = *static_cast<Reader*>(self);
            *bytes = reader.m_buffer.constData();
            return reader.m_input.run([&] {
                // The count matters while next() reads a header. Otherwise it starts from the
                // largest qint64, which no archive uses up.
                if (--reader.m_readsLeft < 0)
                    throw VMDiskError::conversionFailed(vexoText("Invalid tar.gz archive", "Geçersiz tar.gz arşivi"));
                return la_ssize_t(reader.m_input.stream.read(reader.m_buffer.data(), reader.m_buffer.size()));
            });
        };
        check(archive_read_open2(m_archive.get(), this, nullptr, read, nullptr, nullptr));
    }

    // False at the end.
    bool next() {
        const qint64 before = position();
        // The list of a file's holes is kept in memory, and a few kilobytes may unpack to billions of them.
        m_readsLeft = (128 << 20) / m_buffer.size();
        const int result = archive_read_next_header(m_archive.get(), &m_entry);
        // The header had 128 MiB / 256 KiB = 512 reads. Contents may be of any length, so the
        // limit is lifted before anything else, also before check() may throw.
        m_readsLeft = std::numeric_limits<qint64>::max();
        check(result);
        if (result != ARCHIVE_EOF) return true;
        // An archive ends with blocks of zeros. Without them it was cut off between two files.
        if (position() - before < 512)
            throw VMDiskError::conversionFailed(vexoText("Truncated tar archive", "Tar arşivi yarım kalmış"));
        // This goes past libarchive, which asks for nothing more after the end, so its buffer is
        // free to be overwritten. An exception may pass directly, as no C function is waiting
        // below.
        while (m_input.stream.read(m_buffer.data(), m_buffer.size()) > 0) {
            // What follows is nothing to us, but the last checksum stands behind it.
        }
        return false;
    }

    // The parts of the entry's path; refuses what could lead elsewhere, and everything but files and folders.
    QStringList path() {
        const char* bytes = archive_entry_pathname(m_entry);
        const QString name = QFile::decodeName(bytes ? bytes : "");
        const auto type = archive_entry_filetype(m_entry);
        // A hard link can carry the type of an ordinary file, so it is asked for separately.
        if ((type != AE_IFREG && type != AE_IFDIR) || archive_entry_hardlink(m_entry))
            throw VMDiskError::conversionFailed(
                vexoText("Security check blocked symlink/special archive entry: {0}",
                         "Güvenlik denetimi bağlantı ya da özel dosya olan bir arşiv öğesini engelledi: {0}",
                         {QString::fromLatin1(archive_entry_strmode(m_entry)) + name}));
        QStringList parts = name.split(u'/', Qt::SkipEmptyParts);
        // The split has swallowed a leading slash, so the name itself is asked for it. Only a
        // whole part ".." is refused: "a..b" is an ordinary name.
        if (!bytes || name.startsWith(u'/') || parts.contains(QStringLiteral("..")))
            throw VMDiskError::conversionFailed(vexoText("Security check blocked unsafe archive path: {0}",
                                                         "Güvenlik denetimi arşivdeki güvensiz yolu engelledi: {0}",
                                                         {name}));
        // "./x.vexovm//disk.img" becomes "x.vexovm" and "disk.img". The entry "./" leaves an empty
        // list, for which read() has to be prepared.
        parts.removeAll(QStringLiteral("."));
        return parts;
    }

    bool isFolder() const { return archive_entry_filetype(m_entry) == AE_IFDIR; }

    // next() would pass over unread contents by itself, but there they would use up the reads that
    // are meant for a header.
    void skip() { check(archive_read_data_skip(m_archive.get())); }

    void extract(const QString& path, Platform::PromisedRoom& room) {
        // An archive may name a file without having an entry for its folder.
        Platform::Files::makeFolder(QFileInfo(path).path());
        // A later entry of the same name replaces the earlier one. O_NOFOLLOW makes opening fail
        // if the last part of the path is a link.
        const Platform::Descriptor file = OwnFiles::open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
        if (!file) throw Platform::Files::Error(path, Platform::systemError());
        // An entry that knows its holes says how much it takes. In others, and in those with more holes than are
        // listed, zeros may be most of it.
        qint64 data = 0, stretches = 0;
        la_int64_t start, length;
        archive_entry_sparse_reset(m_entry);
        for (; archive_entry_sparse_next(m_entry, &start, &length) == ARCHIVE_OK; ++stretches) data += length;
        // Regions of data and holes take turns, so a list of 4'000'000 has about 2'000'000
        // stretches of data. From there on small holes may have been written as data, and the sum
        // would ask for too much.
        if (stretches < mostRegions / 2) room.extend(file.get(), data);
        Platform::Writeback writeback(file.get());
        for (;;) {
            const void* bytes;
            size_t size;
            la_int64_t offset;
            // Each block comes with its offset. What lies between two blocks was a hole; it isn't
            // written, and so stays one.
            const int result = archive_read_data_block(m_archive.get(), &bytes, &size, &offset);
            check(result);
            if (result == ARCHIVE_EOF) break;
            if (!SparseFile::isZero(static_cast<const char*>(bytes), qint64(size)))
                room.extend(file.get(), qint64(size));
            if (!SparseFile::write(file.get(), static_cast<const char*>(bytes), qint64(size), offset))
                throw Platform::Files::Error(path, Platform::systemError());
            writeback.wrote(offset, qint64(size));
            room.wrote(qint64(size));
        }
        const timespec modified{archive_entry_mtime(m_entry), archive_entry_mtime_nsec(m_entry)};
        const timespec times[] = {modified, modified};
        // No block tells of a hole at the end. If the last data ends at 1 MiB and the entry has 64
        // GiB, only ftruncate gives the file its length. The times come after it, since changing
        // the length would set a new one, and fsync comes last to cover both.
        if (::ftruncate(file.get(), archive_entry_size(m_entry)) != 0 || ::futimens(file.get(), times) != 0 ||
            ::fsync(file.get()) != 0)
            throw Platform::Files::Error(path, Platform::systemError());
    }

private:
    void check(la_int64_t result) { m_input.check(m_archive.get(), result); }
    qint64 position() const { return archive_filter_bytes(m_archive.get(), 0); }

    Transfer<GzipReader> m_input;
    QByteArray m_buffer = QByteArray(256 * 1024, Qt::Uninitialized);
    qint64 m_readsLeft = std::numeric_limits<qint64>::max();
    archive_entry* m_entry = nullptr;
    std::unique_ptr<archive, int (*)(archive*)> m_archive{archive_read_new(), archive_read_free};
};

// Whatever is shown of a record but its notes was typed in a field of one line, which takes no more. Some megabytes
// would hold up each window that asks about a snapshot by its name.
QJsonValue asTyped(const QJsonValue& value) {
    constexpr qsizetype mostTyped = 32'767;
    if (value.isString()) return value.toString().left(mostTyped);
    if (value.isArray()) {
        QJsonArray parts;
        for (const QJsonValue& part : value.toArray()) parts.append(asTyped(part));
        return parts;
    }
    // For a number, a boolean or null this is an empty object: the loop does nothing, and the
    // value is returned unchanged. Names of fields aren't shortened.
    QJsonObject record = value.toObject();
    for (auto field = record.begin(); field != record.end(); ++field) field.value() = asTyped(field.value());
    return value.isObject() ? record : value;
}

// The record inside an archive. Another version may have written it, as with the inventory, or a fault of its drive:
// what can't be read costs its own field. Without the rest the machine's other files would be lost to it.
Imported readManifest(const QString& path, VMMachineSpec usual) {
    constexpr qint64 largest = 16 << 20;
    constexpr qsizetype mostValues = 200'000;
    constexpr qsizetype mostLetters = 1'000'000; // of notes or tags: nobody writes as many, and each search reads them
    QJsonObject stored;
    try {
        const QByteArray record =
            OwnFiles::exists(path) && QFileInfo(path).size() <= largest ? OwnFiles::read(path) : QByteArray();
        // Values in a list or object are parted by commas, so counting them limits the work before
        // anything is parsed. Commas within texts count too, which can only make it stricter. A
        // record that is too large or has too many leaves `stored` empty, as a missing one does.
        if (record.count(',') < mostValues) stored = Json::parse(record).toObject();
    } catch (const Json::Error&) {
        // Then nothing of it can be read.
    }
    // withoutItsHost() would clear both later, but gone before decoding, they can't cause a remark
    // either.
    for (const char* dropped : {"cloudInit", "pendingSetup"}) stored.remove(QLatin1StringView(dropped));
    QStringList guessed;
    const QJsonObject known = Json::encode(usual).toObject();
    // Each field is tried by itself in a record that is otherwise known to be good, so a failure
    // can only be that field's. It then gets the usual value, and the others keep what was stored.
    for (const QString& key : known.keys()) {
        QJsonObject tried = known;
        tried[key] = stored[key]; // or without it
        // A string counts with its own length, an array with those of the strings directly in it.
        // For other types toString() and toArray() give nothing.
        qsizetype letters = stored[key].toString().size();
        for (const QJsonValue& part : stored[key].toArray()) letters += part.toString().size();
        try {
            // Caught just below, so that a field of excessive length is treated like one that
            // can't be read.
            if (letters > mostLetters) throw Json::Error(key, {});
            QList<Json::Unread> optional;
            Json::decode<VMMachineSpec>(tried, &optional);
        } catch (const Json::Error&) {
            stored[key] = known[key];
            if (key != u"id" && key != u"bundlePath") guessed << key; // which are new ones anyway
        }
    }
    for (auto field = stored.begin(); field != stored.end(); ++field)
        if (field.key() != u"notes") field.value() = asTyped(field.value());
    Json::StoredDocument document;
    Imported imported{.machine = document.read<VMMachineSpec>(Json::document(stored, false)),
                      .isGuessed = !guessed.isEmpty()};
    if (const QStringList parts = document.problems(); !parts.isEmpty()) // its new owner has to choose these again
        imported.remarks << vexoText("Left out, since this version doesn't know it: ",
                                     "Bu sürüm bilmediği için dışarıda bırakıldı: ") +
                                parts.join(QStringLiteral("; "));
    // An archive without a manifest has no damage to report, though fields may have been guessed
    // for it too.
    if (OwnFiles::exists(path) && imported.isGuessed)
        imported.remarks << vexoText("The machine's record in the archive is damaged. Check these: {0}",
                                     "Arşivdeki makine kaydı bozuk. Şunları denetleyin: {0}",
                                     {guessed.join(QStringLiteral(", "))});
    return imported;
}

VMMachineSpec importedRecord(const VMMachineSpec& manifest) {
    VMMachineSpec spec = NewBundle::recordFrom(withoutItsHost(manifest));
    // The snapshots are taken from the manifest itself, since their files come along in the
    // archive.
    spec.snapshots = manifest.snapshots;
    for (VMSnapshot& snapshot : spec.snapshots) snapshot.usedAPFSClone = false; // unpacked, each takes its full room
    // Nor what suited the host that it comes from.
    const VMMachineSpec fresh;
    spec.autoExpandDisk = fresh.autoExpandDisk;
    spec.maxAutoExpandDiskGB = fresh.maxAutoExpandDiskGB;
    spec.autoReclaimSSDOnShutdown = fresh.autoReclaimSSDOnShutdown;
    // Reset here, so read() notes the old value before it calls this.
    spec.autoRouteThroughTorOnBoot = fresh.autoRouteThroughTorOnBoot;
    spec.torPreferredExitCountry = fresh.torPreferredExitCountry;
    spec.linuxKernelCmdline = fresh.linuxKernelCmdline;
    return spec;
}

// File names in a stranger's record must stay within the machine.
void checkFileNames(const VMMachineSpec& spec) {
    try {
        // The paths are thrown away: what matters is whether forming them throws. A refusal then
        // gets the same message as a bad path in the archive.
        for (const VMExtraDisk& disk : spec.extraDisks) (void)spec.extraDiskPath(disk);
        for (const VMSnapshot& snapshot : spec.snapshots)
            for (const auto& name : {std::optional(snapshot.diskCloneFilename), snapshot.nvramCloneFilename,
                                     snapshot.auxCloneFilename, snapshot.savedStateCloneFilename})
                if (name) (void)spec.snapshotFilePath(*name);
    } catch (const Platform::Files::Error& error) {
        throw VMDiskError::conversionFailed(vexoText("Security check blocked unsafe archive path: {0}",
                                                     "Güvenlik denetimi arşivdeki güvensiz yolu engelledi: {0}",
                                                     {error.text()}));
    }
}

} // namespace

// Unpacks everything first and reads the record afterwards, so the manifest may stand anywhere in
// the archive. The bundle is committed only when the disk is there and the record has passed its
// checks.
Imported read(const ByteSource& source, const QString& storageRoot, qint64 size) {
    const Utf8Names utf8;
    NewBundle bundle(storageRoot);
    // It starts from the given size, which for an import is that of the compressed archive.
    // extract() extends it as it learns what each file takes.
    Platform::PromisedRoom room(bundle.path({}), size);
    Reader reader(source);
    QString folder;
    bool isEmpty = true;
    qsizetype places = 0;
    while (reader.next()) {
        isEmpty = false;
        QStringList path = reader.path();
        // Folders and empty files take room that nobody promised. A machine's own are few.
        if ((places += path.size()) > 2000) {
            // `places` adds up the parts of every path, also of entries that are skipped below:
            // x.vexovm/Disks/a.img counts as three. The drive is looked at again whenever the sum
            // passes 2000.
            Platform::PromisedRoom::leavesFiles(bundle.path({}));
            Platform::PromisedRoom(bundle.path({}), 0, 64 << 20);
            places = 0;
        }
        const QString top = path.isEmpty() ? QString() : path.takeFirst();
        // Something below it also proves a folder, so archives without entries for folders work,
        // while a lone file called x.vexovm isn't taken for a bundle.
        const bool isVisibleFolder = !top.startsWith(u'.') && (reader.isFolder() || !path.isEmpty());
        if (folder.isEmpty() && isVisibleFolder && top.endsWith(QStringLiteral(".vexovm"))) folder = top;
        const QString name = path.join(u'/');
        // The first matching folder stays the chosen one, and entries that came before it are
        // lost. An empty name is the bundle's folder itself, which needs no unpacking.
        // staysBehind() is asked again because the archive may have been packed by something else.
        if (top.isEmpty() || top != folder || name.isEmpty() || staysBehind(name))
            reader.skip();
        else if (reader.isFolder())
            Platform::Files::makeFolder(bundle.path(name));
        else
            reader.extract(bundle.path(name), room);
    }
    if (isEmpty) throw VMDiskError::conversionFailed(vexoText("Archive is empty.", "Arşiv boş."));
    if (folder.isEmpty())
        throw VMDiskError::conversionFailed(
            vexoText("No VM bundle directory found inside archive.", "Arşivde VM klasörü bulunamadı."));
    const QString disk = bundle.path(QStringLiteral("disk.img"));
    if (!QFileInfo(disk).isFile()) throw VMDiskError::sourceDiskMissing(folder + QStringLiteral("/disk.img"));

    VMMachineSpec usual = VMMachineSpec::forGuest(VMGuestOS::linux);
    // ".vexovm" has 7 characters: "Work.vexovm" gives "Work". This and the disk's length in whole
    // GiB stand in where the record can't be read.
    usual.name = folder.chopped(7);
    usual.diskSizeGB = SparseFile::size(disk).logical >> 30;
    Imported imported = readManifest(bundle.path(manifestName), usual);
    // A reference into `imported`: what is changed below is what gets returned.
    VMMachineSpec& spec = imported.machine;
    const QString name = spec.name;
    // Both are noted before they can change: importedRecord() resets the Tor setting, and network
    // disks may be left out further down, though the memory was saved with them attached.
    const bool mayResume = !spec.writesToNetworkDisks(), wasRoutedThroughTor = spec.autoRouteThroughTorOnBoot;
    spec = importedRecord(spec);
    // A name that already equals the folder's gets no addition. The new bundle is committed under
    // the plain name either way.
    if (name != usual.name) spec.name += QStringLiteral(" (Imported)");
    // When the list of data disks may have been lost with a damaged record, each file in Disks
    // becomes one, so that it isn't left without an owner. Shifting by 30 makes 0 of a file under
    // 1 GiB, hence at least 1.
    if (imported.isGuessed && spec.extraDisks.isEmpty()) {
        const QDir disks(bundle.path(QStringLiteral("Disks")));
        for (const QFileInfo& disk : disks.entryInfoList(QDir::Files))
            spec.extraDisks.append({.id = QUuid::createUuid(),
                                    .name = disk.fileName(),
                                    .filename = disk.fileName(),
                                    .sizeGB = qMax(disk.size() >> 30, 1)});
    }
    // Here, such an address would hand the guest whichever disk this host happens to serve.
    spec.nbdDisks.removeIf([&](const VMNetworkBlockDisk& disk) {
        if (!disk.isServedByItsHost()) return false;
        imported.remarks << vexoText("The network disk '{0}' was left out: {1} is on the computer that it comes from.",
                                     "'{0}' ağ diski dışarıda bırakıldı: {1}, makinenin geldiği bilgisayardadır.",
                                     {disk.name, disk.nbdURL.trimmed()});
        return true;
    });
    if (wasRoutedThroughTor)
        imported.remarks << vexoText("It goes online without Tor here, until you switch Tor on for it again.",
                                     "Burada, siz yeniden açana kadar internete Tor olmadan çıkar.");
    // Only the file name is taken from the record's path, because the record doesn't know its new
    // folder yet.
    const QString memory = bundle.path(QFileInfo(spec.savedStatePath()).fileName());
    using DiskAndAPFSSnapshotEngine::VMMemoryLoss;
    // remove() fails when there was no memory, and then there is no loss to report.
    if (!mayResume && QFile::remove(memory)) imported.remarks << VMMemoryLoss{VMMemoryLoss::Kind::networkDisk}.text();
    // Before the check, so that the names checked are the ones that are kept.
    spec.normalize();
    checkFileNames(spec);
    const QString said = imported.remarks.join(u'\n').left(100'000); // thousands of things may be wrong with it
    if (!said.isEmpty()) spec.notes += (spec.notes.isEmpty() ? QString() : QStringLiteral("\n\n")) + said;
    // The paths of the data disks, asked for next, depend on bundlePath, so it has to be set
    // first.
    spec.bundlePath = bundle.commit(name, spec.id);
    // Each snapshot repeats the list, and a stranger may have named tens of thousands of both.
    std::optional<QStringList> disks = SavedMemory::dataDisks(spec);
    // 20'000 snapshots with a list of 1'000 characters would make 20 million, above the limit of
    // 16'777'216. The list is then dropped, and the snapshots' memories count as not fitting their
    // disks. Below, snapshots that came without a list stay without one.
    if (disks->join(u'\n').size() * spec.snapshots.size() > 16 << 20) disks.reset();
    for (VMSnapshot& snapshot : spec.snapshots)
        if (snapshot.dataDisks) snapshot.dataDisks = disks;
    return imported;
}

} // namespace VMBundleArchive

namespace DiskAndAPFSSnapshotEngine {

void exportBundleArchive(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& destination,
                         const VMDiskWork& work) {
    claim.mustCover(machine.bundlePath);
    ExportTarget target(destination, machine);
    VMBundleArchive::write(
        machine, [&](char* bytes, qsizetype size) { target.append(bytes, size); }, work);
    // Reached only when the whole archive has gone into the target, the end of the gzip stream
    // included; an exception above skips it.
    target.commit(work);
}

// FAT can't hold a file of 4 GiB or more. For such a drive this gives the machine's size if it
// reaches `limit`, else nothing, as also for other file systems or when statfs fails. The archive
// may still fit, since the size is taken before compression.
std::optional<qint64> mayOutgrowDrive(const VMMachineSpec& machine, const QString& destination, qint64 limit) {
    Platform::mustAnswer(destination);
    struct statfs drive;
    // The folder is asked, as the destination itself needn't exist yet.
    if (::statfs(QFile::encodeName(QFileInfo(destination).absolutePath()).constData(), &drive) != 0 ||
        drive.f_type != MSDOS_SUPER_MAGIC)
        return {};
    // Only now, since it walks through the whole bundle, which other drives don't need.
    const qint64 size = VMBundleArchive::size(machine);
    return size >= limit ? std::optional(size) : std::nullopt;
}

VMBundleArchive::Imported importBundleArchive(const QString& archive, const QString& storageRoot,
                                              const VMDiskWork& work) {
    if (!Platform::isThere(archive)) throw VMDiskError::sourceDiskMissing(archive);
    const auto file = Platform::GuestGround::openFile(archive);
    // Progress goes by compressed bytes: their total is known beforehand, while the unpacked size
    // isn't.
    VMDiskMeter meter(work, file->size());
    const auto source = [&](char* buffer, qsizetype size) {
        const qint64 count = file->read(buffer, size);
        // A count of 0 is no error but the end, and is passed on as such.
        if (count < 0) throw Platform::Files::Error(*file);
        meter.advance(count);
        return qsizetype(count);
    };
    return VMBundleArchive::read(source, storageRoot, file->size());
}

} // namespace DiskAndAPFSSnapshotEngine
