/*
 * Imports each input as a machine archive and checks what is left on the disk. An input can be a
 * gzip file, a bare tar or a JSON record, and feed wraps the latter two until they are a whole
 * archive. An accepted machine must lie directly in the root folder and have a record that can be
 * read back, while a refused one must leave nothing behind.
 */
#include "Fuzzers/Support/Packed.h"
#include "Platform/Foundation/Json.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <libdeflate.h>

// Checksums would turn nearly every changed archive away at the door. So an input may also be a bare tar, or only the
// record in it, and gets the rest from here.

static QByteArray gzipped(const QByteArray& plain) {
    // Made once and kept, since this runs for nearly every input. Level 1 is enough, as size
    // doesn't matter here.
    static libdeflate_compressor* const compressor = libdeflate_alloc_compressor(1);
    QByteArray bytes(qsizetype(libdeflate_gzip_compress_bound(compressor, plain.size())), Qt::Uninitialized);
    return bytes.left(libdeflate_gzip_compress(compressor, plain.data(), plain.size(), bytes.data(), bytes.size()));
}

static QByteArray withChecksums(QByteArray tar) {
    constexpr qsizetype block = 512, checksum = 148, magic = 257;
    for (qsizetype at = 0; at + block <= tar.size(); at += block) {
        // Blocks without the magic are taken for contents and stay as they are.
        if (tar.mid(at + magic, 5) != "ustar") continue;
        // The tar format sums the header with its checksum field read as eight spaces, so these go
        // in before the sum is taken.
        const auto header = reinterpret_cast<uchar*>(tar.replace(at + checksum, 8, "        ").data() + at);
        const int sum = std::accumulate(header, header + block, 0);
        // Six octal digits and a zero byte, with the last space left in place: a sum of 4096
        // becomes "010000". Six digits are enough, since 512 * 255 is 377000 in octal.
        tar.replace(at + checksum, 7, QByteArray::number(sum, 8).rightJustified(6, '0') + '\0');
    }
    return tar;
}

static QByteArray tarWith(const QByteArray& record) {
    return Fuzzer::packed("ustar", {{"a.vexovm/disk.img", "disk"}, {"a.vexovm/vexovm-manifest.json", record}});
}

QList<QByteArray> Fuzzer::seeds() {
    const QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.name = "Çay";
    machine.bundlePath = folder.filePath("a.vexovm");
    machine.extraDisks = {{.id = machine.id, .filename = "more.img"}};
    machine.portForwards = {{.id = machine.id, .hostPort = 2222, .guestPort = 22}};
    machine.snapshots = {{.id = machine.id,
                          .createdAt = machine.createdAt,
                          .diskCloneFilename = "one.img",
                          .nvramCloneFilename = "one.fd"}};
    Platform::Files::makeFolder(machine.bundlePath);
    // Four bytes of data and then a hole up to 1 MiB, so the export meets a sparse disk.
    QFile::resize(written(folder, "a.vexovm/disk.img", "disk"), 1 << 20);

    QByteArray exported, tar(1 << 16, 0);
    VMBundleArchive::write(machine, [&](char* bytes, qsizetype size) { exported.append(bytes, size); }, {});
    QBuffer buffer(&exported);
    buffer.open(QIODevice::ReadOnly);
    // Unpacks the export again, so that the second seed is a tar whose fields can be changed
    // directly.
    tar.truncate(
        GzipReader([&](char* bytes, qsizetype size) { return buffer.read(bytes, size); }).read(tar.data(), tar.size()));
    // The last seed has no record, and a name of 129 bytes, more than the 100 that a tar header's
    // name field holds.
    return {exported + QByteArray(8, 0), tar, Json::write(machine, {.pretty = false}),
            packed("gnutar", {{"./a.vexovm/Disks/", ""},
                              {"other", "text"},
                              {"a.vexovm/" + QByteArray(120, 'x'), ""},
                              {"a.vexovm/disk.img", "disk"}})};
}

void Fuzzer::feed(const QByteArray& input) {
    QBuffer archive;
    // Gzip is known by its first two bytes and a record by its brace. Anything else counts as a
    // tar and gets new checksums.
    archive.setData(
        input.startsWith("\x1f\x8b") ? input : gzipped(input.startsWith('{') ? tarWith(input) : withChecksums(input)));
    archive.open(QIODevice::ReadOnly);
    const QTemporaryDir root;
    try {
        const VMMachineSpec machine =
            VMBundleArchive::read([&](char* bytes, qsizetype size) { return archive.read(bytes, size); }, root.path())
                .machine;
        demand(QFileInfo(machine.bundlePath).path() == root.path(), "the machine lies with the others");
        try {
            Json::read<VMMachineSpec>(Json::write(machine));
        } catch (const Json::Error& error) {
            qFatal("The new record would spoil the list of machines: %s", error.what());
        }
    } catch (const Platform::Error&) {
        // Hidden names count as well. The error is then thrown on, so that the input still counts
        // as refused.
        demand(namesIn(root.path()).isEmpty(), "nothing stays of an archive that is refused");
        throw;
    }
}
