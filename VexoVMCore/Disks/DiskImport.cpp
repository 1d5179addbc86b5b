/*
 * Recognises disk images by name and content, and brings foreign ones into a new raw file for a
 * machine. Both entry points first let the claim cover the destination, then find the source, fill
 * an unfinished file and hand it to SparseFile::finish. The file is filled either by copying a raw
 * image here or by running qemu-img as a child process. In both cases a ForeignImage holds the
 * source open and is asked before and after the reading whether it has changed.
 */
#include "VexoVMCore/Disks/DiskImport.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/Foreign/ForeignImage.h"
#include "VexoVMCore/Disks/Foreign/ImageFile.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <csignal>
#include <fcntl.h>
#include <thread>

namespace DiskAndAPFSSnapshotEngine {

namespace GuestGround = Platform::GuestGround;

// formatToConvert passes such a suffix on as the name of the format, and ForeignImage::describe
// compares it with the same words. A suffix added here needs a branch there, else the import is
// refused as an unknown format.
static const QStringList convertedFormats{QStringLiteral("qcow2"), QStringLiteral("vhdx"), QStringLiteral("vmdk"),
                                          QStringLiteral("vdi")}; // qemu-img calls them the same

bool requiresQemuImgConversion(const QString& path) {
    return convertedFormats.contains(QFileInfo(path).suffix().toLower());
}

bool isExternalVirtualDiskFormat(const QString& path) {
    return requiresQemuImgConversion(path) || QFileInfo(path).suffix().toLower() == QStringLiteral("raw");
}

// The try spans the whole body, so an error from finding or reading the file ends as none as well.
ImageKind imageKind(const QString& path) try {
    static const QStringList installers{QStringLiteral("iso"), QStringLiteral("img"), QStringLiteral("dmg"),
                                        QStringLiteral("ipsw")};
    // The name alone settles this, before the file is touched: a path that ends in .vmdk counts as
    // a disk even where nothing lies.
    if (isExternalVirtualDiskFormat(path)) return ImageKind::disk;
    const GuestGround::Found image(path);
    if (!QFileInfo(image.path()).isFile()) return ImageKind::none;
    if (ForeignImage::formatOf(image.path())) return ImageKind::disk;
    const ImageFile file(image.path());
    // An ISO 9660 descriptor stands in sector 16 of 2048 bytes, with its mark behind one byte for
    // the type: 16 * 2048 + 1 = 32769. This is asked before the boot sector, since an installer
    // made for discs and sticks alike has both marks and would otherwise count as a disk.
    if (installers.contains(QFileInfo(path).suffix().toLower()) || file.bytes(32769, 5) == "CD001")
        return ImageKind::disc;
    return file.bytes(510, 2) == "\x55\xaa" ? ImageKind::disk : ImageKind::none; // it begins with a boot sector
} catch (const Platform::Error&) { // whoever opens it hears why it can't be read
    return ImageKind::none;
}

QString askToUnpack(const QString& path) {
    static const QStringList packed{QStringLiteral("xz"),  QStringLiteral("bz2"), QStringLiteral("gz"),
                                    QStringLiteral("zip"), QStringLiteral("7z"),  QStringLiteral("ova")};
    const QFileInfo file(path);
    // completeSuffix begins at the first dot: 'a.b.tar.gz' gives 'b.tar.gz', so only its end is
    // compared.
    if (!packed.contains(file.suffix().toLower()) || file.completeSuffix().endsWith(QStringLiteral("tar.gz")))
        return {};
    return vexoText("'{0}' is packed: unpack it first.", "'{0}' sıkıştırılmış: önce açın.", {file.fileName()});
}

// Both callers ask this before they create the new file, so a source that is missing, is no
// regular file or can't be read leaves nothing behind at the destination.
static GuestGround::Found findImage(const QString& path) {
    if (!Platform::isThere(path)) throw VMDiskError::sourceDiskMissing(path);
    GuestGround::Found image(path);
    const QFileInfo file(image.path());
    if (!file.isFile()) throw VMDiskError::sourceDiskMissing(path);
    if (!file.isReadable()) throw Platform::Files::Error(path, Platform::systemError(EACCES));
    return image;
}

// The format to convert an image from; none for a raw one. What the file begins with counts for more than its name.
static std::optional<QString> formatToConvert(const GuestGround::Found& image, const QString& path) {
    if (const auto format = ForeignImage::formatOf(image.path())) return format;
    // Where the beginning matches no format, a suffix such as .vdi still decides, so that the file
    // isn't copied as if it were raw.
    if (requiresQemuImgConversion(path)) return QFileInfo(path).suffix().toLower();
    return {};
}

// What the image holds, without its holes: as much as its copy can take.
static qint64 dataIn(const ForeignImage& image, const QString& qemuImg, std::stop_token stopped) {
    qint64 size = 0;
    QByteArray rest;
    const auto count = [&](const QByteArray& output) {
        // Only extents that hold data and aren't zeros count. Any other line gives an empty
        // capture, which converts to 0.
        static const QRegularExpression data(QStringLiteral(R"("length": (\d+),.*"zero": false, "data": true)"));
        QList<QByteArray> lines = (rest + output).split('\n');
        // Output arrives in pieces that can end within a line. What follows the last line break
        // waits in rest until the next piece completes it.
        rest = lines.takeLast();
        for (const QByteArray& line : std::as_const(lines))
            size += data.match(QString::fromLatin1(line)).captured(1).toLongLong();
    };
    ImageReader child({.program = qemuImg,
                       .arguments = {QStringLiteral("map"), QStringLiteral("--output=json"),
                                     ForeignImage::address(image.description())},
                       .output = {.handler = count},
                       .signalWhenApplicationEnds = SIGTERM});
    // Declared after the child, so it is gone before the child is. If the stop was requested
    // earlier, it runs right here.
    const std::stop_callback stop(stopped, [&] { child.stop(); });
    child.exit().result(); // what is wrong with the image, its conversion tells
    // Only lines with a line break behind them are counted, so this one completes a last line that
    // came without it.
    count("\n");
    return size;
}

// An image that is still being written, by a download or another machine, would arrive in part.
static ForeignImage opened(const GuestGround::Found& source, const QString& format, const VMDiskWork& work) {
    // ForeignImage blanks a time of change that is less than timeStep old, and mustBeUnchanged
    // would then throw although nobody writes any more. After this pause a file that was just
    // finished is old enough.
    std::this_thread::sleep_for(ForeignImage::timeStep); // it may have been finished just now
    return {source, format, work.stop};
}

// Else it would be copied in vain, or its copy be done while whoever writes to it pauses between two pieces.
static void mustBeFinished(const ForeignImage& image) {
    // Only a change within the last 10 seconds costs this wait. If the writer goes on during it,
    // the file gets a new time and the check below throws.
    if (image.isFresh()) std::this_thread::sleep_for(std::chrono::milliseconds(300));
    image.mustBeUnchanged();
}

static void copyInto(const Platform::NewFile& target, const GuestGround::Found& source, const VMDiskWork& work) {
    // As raw, the image is searched for no references to other files, but its time of change is
    // still watched.
    const ForeignImage image = opened(source, QStringLiteral("raw"), work);
    mustBeFinished(image);
    // The descriptor that ForeignImage holds is opened with O_PATH and can't be read from, so the
    // copy needs one of its own.
    const Platform::Descriptor from = OwnFiles::open(source.path(), O_RDONLY);
    if (!from) throw Platform::Files::Error(source.realPath(), Platform::systemError());
    const qint64 total = SparseFile::size(source.path()).allocated;
    VMDiskMeter meter(work, total);
    const auto room = SparseFile::shareOrPromiseRoom(from.get(), target.descriptor(), work);
    // An empty room means that nothing is left to copy, and the meter goes straight to its end.
    // Otherwise the room lives on until the filling is done.
    room ? SparseFile::fill(from.get(), target.descriptor(), meter) : meter.advance(total);
    // This has to follow the last read: only then does it cover all that was copied.
    image.mustBeUnchanged();
}

static void convertInto(const Platform::NewFile& target, const GuestGround::Found& source, const QString& format,
                        const std::optional<QString>& qemuImg, const VMDiskWork& work) {
    if (!qemuImg || !QFileInfo(*qemuImg).isFile() || !QFileInfo(*qemuImg).isExecutable())
        throw VMDiskError::qemuImgNotInstalled();
    const ForeignImage image = opened(source, format, work);
    mustBeFinished(image);
    const auto report = [&](const QByteArray& output) {
        static const QRegularExpression percent(QStringLiteral("\\(([0-9.]+)/100%\\)"));
        const auto match = percent.match(QString::fromLatin1(output));
        // qemu-img prints '(12.50/100%)', which becomes 1250 of 10000. A piece of output without a
        // whole percentage is passed over.
        if (work.progress && match.hasMatch()) work.progress(qint64(match.captured(1).toDouble() * 100), 10000);
    };
    // Declared outside the try, so that the promise lasts until the child has written everything.
    Platform::PromisedRoom room;
    try {
        // Of a VHDX nobody tells where its holes are, but it isn't compressed either.
        const qint64 size =
            format == u"vhdx" ? SparseFile::size(source.path()).allocated : dataIn(image, *qemuImg, work.stop);
        room = {target.descriptor(), size, work.reserve};
    } catch (const Platform::NoRoom& error) {
        // The caller gets the same kind of error as when the disk fills up during the conversion
        // below.
        throw VMDiskError::sparseCreationFailed(error.text());
    }
    room.isFilledThrough(target.descriptor());
    // Only the last 32 KB of the complaints are kept, so a child that goes on complaining can't
    // fill the memory.
    QByteArray error;
    // The child writes to the descriptor it inherits, not to a path. Number 3 is the first after
    // its standard input, output and error.
    ImageReader child(
        {.program = *qemuImg,
         .arguments = {QStringLiteral("convert"), QStringLiteral("-p"), QStringLiteral("-O"), QStringLiteral("raw"),
                       ForeignImage::address(image.description()), QStringLiteral("/dev/fd/3")},
         .output = {.handler = report},
         .error = {.handler = [&](const QByteArray& bytes) { error = (error + bytes).right(32 * 1024); }},
         .descriptors = {target.descriptor()},
         .signalWhenApplicationEnds = SIGTERM});
    const std::stop_callback stop(work.stop, [&] { child.stop(); });
    const auto exit = child.exit().result();
    // Asked before the exit code: a child that was stopped fails too, and that would be reported
    // as a broken image.
    if (work.stop.stop_requested()) throw VMDiskWorkStopped();
    if (exit.ok()) return image.mustBeUnchanged();
    const QString text = image.explained(QString::fromUtf8(error.trimmed()));
    if (text.contains(u"error while writing")) throw VMDiskError::sparseCreationFailed(text); // the image is sound
    throw VMDiskError::conversionFailed(
        text.isEmpty() ? vexoText("Process exited with code {0}.", "İşlem {0} koduyla sonlandı.", {exit.code}) : text);
}

// Raw images go through qemu-img here as well, unlike in importPrimaryDiskImage, so this can't do
// without the program.
void convertExternalDiskToRaw(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              const std::optional<QString>& qemuImgPath, const VMDiskWork& work) {
    claim.mustCover(destination);
    const GuestGround::Found image = findImage(source);
    OwnFiles::New file(destination, Unrecorded::unfinishedName());
    convertInto(file, image, formatToConvert(image, source).value_or(QStringLiteral("raw")), qemuImgPath, work);
    SparseFile::finish(file, work);
}

qint64 importPrimaryDiskImage(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              qint64 targetDiskSizeGB, const std::optional<QString>& qemuImgPath,
                              const VMDiskWork& work) {
    claim.mustCover(destination);
    const GuestGround::Found image = findImage(source);
    OwnFiles::New file(destination, Unrecorded::unfinishedName());
    if (const auto format = formatToConvert(image, source))
        convertInto(file, image, *format, qemuImgPath, work);
    else
        copyInto(file, image, work);
    qint64 size = ::lseek(file.descriptor(), 0, SEEK_END);
    // The shift rounds down, and the disk only ever grows. An image of 10.5 GB stays as it is for
    // a target of 10, since 10 < 10 is false, and becomes 11 GB for a target of 11.
    if (size >> 30 < targetDiskSizeGB) {
        // A target that isn't larger than the image is never used, so it isn't checked either. The
        // check stands before the shift, which a huge number would overflow.
        if (targetDiskSizeGB > largestGB) throw VMDiskError::invalidSize(targetDiskSizeGB);
        size = targetDiskSizeGB << 30;
        // What this adds is a hole: it reads as zeros and takes no blocks.
        if (::ftruncate(file.descriptor(), size) != 0) throw VMDiskError::sparseCreationFailed(Platform::systemError());
    }
    SparseFile::finish(file, work);
    // Rounds up, so that the record is never smaller than the disk: one byte more than 10 GB gives
    // 11, and an empty image gives 1.
    return qMax((size + (1ll << 30) - 1) >> 30, 1);
}

} // namespace DiskAndAPFSSnapshotEngine
