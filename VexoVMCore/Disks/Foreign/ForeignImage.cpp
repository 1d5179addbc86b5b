/*
 * Reads a disk image and the files it names, and builds a JSON description for QEMU in which they
 * go by links to descriptors held here. The constructor starts describe, which branches by format;
 * a named file passes through beside and hold, and a parent leads through backing into describe
 * again. hold records the time of change that isFresh and mustBeUnchanged compare later. The links
 * lead to open descriptors of this process, so the object must outlive the child that reads them.
 */
#include "VexoVMCore/Disks/Foreign/ForeignImage.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Foreign/Qcow2File.h"
#include "VexoVMCore/Disks/Foreign/VmdkFile.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include <QJsonDocument>
#include <fcntl.h>
#include <sys/resource.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using Platform::Descriptor;

std::optional<QString> ForeignImage::formatOf(const QString& path) {
    const QByteArray start = ImageFile(path).bytes(0, 512);
    if (start.startsWith(Qcow2File::magic)) return u"qcow2"_s;
    if (start.startsWith("vhdxfile")) return u"vhdx"_s;
    if (start.startsWith("KDMV") || start.startsWith("COWD") || start.toLower().startsWith("# disk descriptorfile"))
        return u"vmdk"_s;
    // The VDI signature stands behind 64 bytes of text, while the other formats begin with theirs.
    // A shorter file reads as zeros there and doesn't match.
    if (start.mid(64, 4) == "\x7f\x10\xda\xbe") return u"vdi"_s;
    return {};
}

ForeignImage::ForeignImage(const Platform::GuestGround::Found& image, const QString& format, std::stop_token stop)
    : m_isGuests(Platform::GuestGround::guestsCanChange(image.realPath()))
    , m_folder(image.folder())
    , m_links(Platform::Files::temporary() + u"/image-XXXXXX"_s)
    , m_stop(std::move(stop)) {
    Platform::Descriptor file = OwnFiles::open(image.path(), O_PATH);
    // The link bears the file's real name, so explained only has to remove the folder to show a
    // name that a person knows.
    m_description = describe(hold(QFileInfo(image.realPath()).fileName(), std::move(file)), format);
}

QString ForeignImage::address(const QJsonObject& description) {
    // QEMU takes a name that begins with 'json:' as a set of options. Written as JSON, odd
    // characters in a file's name can't turn into options.
    return u"json:"_s + QString::fromUtf8(QJsonDocument(description).toJson(QJsonDocument::Compact));
}

QString ForeignImage::explained(QString complaint) const {
    const QString image = m_description[u"file"][u"filename"].toString();
    // The whole address has to be replaced first. It contains the folder of the links, and would
    // no longer match once that is removed.
    return complaint.replace(address(m_description), image).remove(m_links.path() + u'/');
}

// QEMU would read what is missing as zeros, and report success.
static void requireWhole(bool isWhole, const QString& path) {
    if (!isWhole)
        throw VMDiskError::conversionFailed(
            vexoText("The image is cut off: {0}", "İmajın sonu eksik: {0}", {QFileInfo(path).fileName()}));
}

// Guests can set the time of the last write back. The other one also changes when a person moves or deletes the file,
// which is still whole.
timespec ForeignImage::timeOfChange(const Descriptor& file) const {
    struct stat status {};
    ::fstat(file.get(), &status);
    return m_isGuests ? status.st_ctim : status.st_mtim;
}

static std::chrono::nanoseconds since(const timespec& change) {
    const auto then = std::chrono::seconds(change.tv_sec) + std::chrono::nanoseconds(change.tv_nsec);
    // A time that lies an hour ahead, as a wrong clock leaves it, counts as an hour away. Without
    // abs it would be negative and below every limit, so hold would blank it and mustBeUnchanged
    // throw.
    return std::chrono::abs(std::chrono::system_clock::now().time_since_epoch() - then);
}

void ForeignImage::mustBeUnchanged() const {
    for (const auto& [path, part] : m_parts)
        if (const timespec now = timeOfChange(part.file);
            now.tv_sec != part.changed.tv_sec || now.tv_nsec != part.changed.tv_nsec)
            throw VMDiskError::conversionFailed(vexoText("The image was changed while it was read: {0}",
                                                         "İmaj okunurken değiştirildi: {0}",
                                                         {QFileInfo(path).fileName()}));
}

bool ForeignImage::isFresh() const {
    // A time that hold has blanked lies decades back and isn't fresh, but mustBeUnchanged throws
    // for it anyway.
    return std::ranges::any_of(m_parts, [](const auto& part) { return since(part.second.changed) < 10s; });
}

QString ForeignImage::hold(const QString& name, Descriptor file) {
    const QString path = m_links.filePath(name);
    // A name that comes up again leads to the file already held, even if another one has taken its
    // place in the folder.
    if (m_parts.contains(path)) return path;
    // Taken before anything is read through the link, so that a write during the reading shows as
    // a difference.
    timespec changed = timeOfChange(file);
    // A write right after another may leave the same time.
    if (since(changed) < timeStep) changed = {};
    // The link names this process by its number, since 'self' would mean the child that follows
    // it. It leads to the held file even after that was renamed or replaced.
    const QString target = u"/proc/%1/fd/%2"_s.arg(::getpid()).arg(file.get());
    if (!QFile::link(target, path)) throw Platform::Files::Error(name, Platform::systemError());
    // Opening with O_PATH doesn't ask for the right to read, so it is asked for here.
    if (!QFileInfo(path).isReadable()) throw Platform::Files::Error(name, Platform::systemError(EACCES));
    m_parts.emplace(path, Part{std::move(file), changed});
    return path;
}

QString ForeignImage::beside(const QByteArray& reference) {
    const QString name = QString::fromUtf8(reference);
    // Bytes that aren't valid UTF-8 don't survive the way there and back, and so fail the
    // comparison. A slash would lead out of the folder, and a null would cut the name short in
    // openat.
    const bool isPlainName = name.toUtf8() == reference && !name.contains(u'/') && !name.contains(QChar(0));
    if (isPlainName) {
        // Together with O_PATH, O_NOFOLLOW opens a symbolic link itself instead of failing. It is
        // the test for a regular file that then refuses it, as it does '..' and pipes.
        Descriptor file(::openat(m_folder.get(), reference.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat status {};
        if (file && ::fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode)) return hold(name, std::move(file));
    }
    throw VMDiskError::conversionFailed(
        vexoText("The image refers to a file outside its own folder: {0}",
                 "İmaj, klasörünün dışındaki bir dosyaya başvuruyor: {0}", {name}) +
        u'\n' +
        vexoText("Where both files are, this makes one image of them: `{0}`",
                 "İki dosyanın da bulunduğu yerde şu komut onları tek imaj yapar: `{0}`",
                 {u"qemu-img convert -O qcow2 IMAGE NEW-IMAGE"_s}));
}

// People name the image that another builds on by its whole path, also where it lies beside that.
QByteArray ForeignImage::withoutOwnFolder(const QByteArray& reference) const {
    // For '/images/base.qcow2' the end is 8: if '/images/' is the same folder as m_folder by
    // device and inode, however it is spelled, 'base.qcow2' remains. Any other reference stays as
    // it is, and beside refuses it for its slash.
    const qsizetype end = reference.lastIndexOf('/') + 1;
    struct stat own {
    }, named{};
    const bool isOwn = end > 0 && ::fstat(m_folder.get(), &own) == 0 &&
                       ::fstatat(m_folder.get(), reference.first(end).constData(), &named, AT_NO_AUTOMOUNT) == 0 &&
                       own.st_dev == named.st_dev && own.st_ino == named.st_ino;
    return isOwn ? reference.sliced(end) : reference;
}

// The guard takes back only the depth; the path stays in m_entered, so no file is entered twice,
// by whatever way it is reached. The return type is deduced, so this has to stand before the
// methods that call it.
auto ForeignImage::enter(const QString& path) {
    if (m_entered.contains(path))
        throw VMDiskError::conversionFailed(vexoText("The image refers to itself.", "İmaj kendisine başvuruyor."));
    m_entered.insert(path);
    // A guest's chain of small images would take all of the stack. With a thousand, qemu-img takes gigabytes of memory.
    constexpr int deepest = 200;
    if (m_depth == deepest) throw Platform::Files::Error(QFileInfo(path).fileName(), Platform::systemError(EMFILE));
    ++m_depth;
    return qScopeGuard([this] { --m_depth; });
}

static QJsonObject plainFile(const QString& path) { return {{u"driver"_s, u"file"_s}, {u"filename"_s, path}}; }

static void checkVdi(const QString& path) {
    constexpr quint64 dataField = 0x158, blockSizeField = 0x178, allocatedBlocksField = 0x184;
    const ImageFile file(path);
    // Widened to 64 bits, so that the product of two 32-bit fields below can't overflow. With data
    // from 2 MB on and 3 blocks of 1 MB, the file must have 5 MB.
    const auto field = [&](quint64 position) -> quint64 { return file.littleEndian<quint32>(position); };
    requireWhole(file.holds(field(dataField), field(blockSizeField) * field(allocatedBlocksField)), path);
}

// The format can be a word from the image itself, handed on by backing, so only those listed here
// reach QEMU as a driver.
QJsonObject ForeignImage::describe(const QString& path, const QString& format) {
    const auto entered = enter(path);
    QJsonObject image{{u"driver"_s, format}, {u"file"_s, plainFile(path)}};
    if (format == u"qcow2")
        describeQcow2(path, image);
    else if (format == u"vmdk")
        describeVmdk(path, image);
    else if (format == u"vdi")
        checkVdi(path);
    else if (format != u"raw" && format != u"vhdx") // these name no other file
        throw VMDiskError::conversionFailed(vexoText("The image builds on one of an unknown format: {0}",
                                                     "İmaj, biçimi bilinmeyen başka bir imaja dayanıyor: {0}",
                                                     {format}));
    return image;
}

// Null keeps QEMU from following a reference that we haven't seen.
QJsonValue ForeignImage::backing(const QByteArray& reference, const QString& format) {
    if (reference.isEmpty()) return QJsonValue::Null;
    const QString path = beside(withoutOwnFolder(reference));
    // Where the image doesn't tell its parent's format, the parent's beginning decides, and what
    // matches nothing is raw.
    return describe(path, format.isEmpty() ? formatOf(path).value_or(u"raw"_s) : format);
}

void ForeignImage::describeQcow2(const QString& path, QJsonObject& image) {
    const Qcow2File file(path);
    QString dataPath = path;
    if (file.dataFile) {
        dataPath = beside(withoutOwnFolder(*file.dataFile));
        image[u"data-file"] = plainFile(dataPath);
    }
    image[u"backing"] = backing(file.backingFile, QString::fromUtf8(file.backingFormat));
    image[u"l2-cache-size"] = 1 << 20; // enough to read on and on; the usual 32 MB add up in a long chain
    // With a data file the entries point into that one, so its size counts and not that of the
    // file with the tables.
    requireWhole(file.isWhole(QFileInfo(dataPath).size(), m_stop), path);
}

void ForeignImage::describeVmdk(const QString& path, QJsonObject& image) {
    checkExtents(path);
    image[u"backing"] = backing(VmdkFile(path).parent(), u"vmdk"_s);
}

// Their names lead to our links, since QEMU looks for them beside the VMDK.
void ForeignImage::checkExtents(const QString& vmdk) {
    const VmdkFile file(vmdk);
    requireWhole(file.holdsItsGrains(m_stop), vmdk);
    for (const VmdkFile::Extent& extent : file.extents()) {
        const QString path = beside(extent.name);
        // A flat extent is bare data without tables, so its length is all there is to check: 2048
        // sectors from 0 on need 1 MB. Other extents are VMDK files themselves and go through this
        // method again.
        if (extent.isFlat) {
            requireWhole(ImageFile(path).holds(extent.firstSector * 512, extent.sectors * 512), path);
            continue;
        }
        const auto entered = enter(path);
        checkExtents(path);
    }
}

ImageReader::ImageReader(const Options& options) : ChildProcess(options) {
    // The hard limit is lowered too, so that the child can't simply raise its own again.
    const rlimit most{.rlim_cur = rlim_t(2) << 30, .rlim_max = rlim_t(2) << 30};
    ::prlimit(pid_t(pid()), RLIMIT_DATA, &most, nullptr);
}
