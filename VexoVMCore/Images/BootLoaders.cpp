/*
 * Finds out which firmwares can start an image by reading the boot sector, the partition tables, a
 * disc's boot catalog and the FAT file systems that these lead to. BootLoaders::of() opens the
 * image as a GuestView, through which these reads go, whether the file is raw or needs qemu-img.
 * loadersIn() collects the places where a FAT system may start, walks each with EFISystem and
 * merges what it finds with the signs of BIOS code. The view has one budget of bytes for the whole
 * search, so an image that leads on and on ends in an error. suit() then applies a result to a
 * machine.
 */
#include "VexoVMCore/Images/BootLoaders.h"
#include "Platform/Foundation/Descriptor.h"
#include "VexoVMCore/Disks/Foreign/ForeignImage.h"
#include "VexoVMCore/Disks/Foreign/ImageFile.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>
#include <csignal>
#include <sys/mman.h>

using namespace Qt::StringLiterals;

namespace {

// A disk as its guest sees it, or a disc.
class GuestView {
public:
    GuestView(const Platform::GuestGround::Found& image, const std::optional<QString>& qemuImg)
        : m_image(image.path())
        , m_fileSize(quint64(QFileInfo(image.path()).size())) {
        // Without a foreign format the bytes come straight from the file. With one, qemu-img is
        // needed for every read, so its absence is an error here and not at the first read.
        const auto format = ForeignImage::formatOf(image.path());
        if (!format) return;
        if (!qemuImg) throw Platform::Error(u"qemu-img isn't there."_s);
        m_foreign.emplace(image, *format);
        m_qemuImg = *qemuImg;
    }

    quint64 fileSize() const { return m_fileSize; }
    bool isConverted() const { return bool(m_foreign); }

    QByteArray bytes(quint64 position, qsizetype count) const { // of whole sectors
        // Taken off before the read and never given back, so the 256 MiB hold for the view's whole
        // life. EFISystem asks for up to 4 MiB at once, which makes 64 full blocks.
        m_bytesToRead -= count;
        if (m_bytesToRead < 0) throw Platform::Error(u"It names more places than a disk that starts a computer."_s);
        return isConverted() ? converted(position, count) : m_image.bytes(position, count);
    }

private:
    QByteArray converted(quint64 position, qsizetype count) const {
        // A file in memory that goes with its descriptor. The child is to find it as descriptor 3,
        // the first after the standard three, hence the target /dev/fd/3.
        const Platform::Descriptor part(::memfd_create("part of a disk", MFD_CLOEXEC));
        // The raw driver's offset and size lay a window over the decoded disk, so qemu-img
        // converts these `count` bytes and not the whole disk.
        const QJsonObject source{{u"driver"_s, u"raw"_s},
                                 {u"offset"_s, qint64(position)},
                                 {u"size"_s, qint64(count)},
                                 {u"file"_s, m_foreign->description()}};
        const ImageReader child(
            {.program = m_qemuImg,
             .arguments = {u"convert"_s, u"-O"_s, u"raw"_s, ForeignImage::address(source), u"/dev/fd/3"_s},
             .descriptors = {part.get()},
             .signalWhenApplicationEnds = SIGKILL});
        if (!child.exit().result().ok()) throw Platform::Error(u"qemu-img can't read this disk."_s);
        // If pread delivers less than `count`, the rest stays zero.
        QByteArray bytes(count, 0);
        if (::pread(part.get(), bytes.data(), size_t(count), 0) < 0) throw Platform::Error(Platform::systemError());
        return bytes;
    }

    ImageFile m_image;
    quint64 m_fileSize;
    std::optional<ForeignImage> m_foreign; // which qemu-img has to read
    QString m_qemuImg;
    mutable qint64 m_bytesToRead = 256 << 20;
};

constexpr quint64 sector = 512, discSector = 2048;

struct Partitions {
    QList<quint64> forEFI;
    bool onlyForEFI = false; // then the boot sector protects them, whatever code a tool has put there
};

Partitions partitionsOf(const GuestView& disk, const QByteArray& bootSector) {
    Partitions partitions;
    bool forBIOS = false;
    // Four entries of 16 bytes lie before the signature at 510. Byte 4 is the type and bytes 8 to
    // 11 are the first sector: 2048 there gives the position 2048 * 512 = 1048576.
    for (qsizetype entry = 446; entry < 510; entry += 16) {
        const char* fields = bootSector.constData() + entry;
        forBIOS = forBIOS || fields[0] == '\x80';                              // active
        if (!QByteArrayView("\x0b\x0c\x0e\xef").contains(fields[4])) continue; // FAT, or EFI's own
        partitions.forEFI += qFromLittleEndian<quint32>(fields + 8) * sector;
    }
    // A GPT has its header in sector 1, and the header's byte 72 tells in which sector the entries
    // begin. Sector 2, the usual one, gives position 1024, from where 128 * 128 bytes are read.
    if (const QByteArray table = disk.bytes(sector, sector); table.startsWith("EFI PART")) {
        static const QByteArray efiSystem = QByteArray::fromHex("28732ac11ff8d211ba4b00a0c93ec93b");
        constexpr quint64 entrySize = 128;
        const QByteArray entries =
            disk.bytes(qFromLittleEndian<quint64>(table.constData() + 72) * sector, 128 * entrySize);
        for (qsizetype entry = 0; entry < entries.size(); entry += entrySize) {
            constexpr char legacyBootable = 4;
            const QByteArray kind = entries.sliced(entry, 16);
            // A GPT disk can be meant for BIOS too. The signs are an active entry in the boot
            // sector, the partition type in which GRUB keeps its BIOS code, or bit 2 of the
            // attributes at byte 48.
            forBIOS = forBIOS || kind == "Hah!IdontNeedEFI" || (entries[entry + 48] & legacyBootable);
            if (kind == efiSystem)
                partitions.forEFI += qFromLittleEndian<quint64>(entries.constData() + entry + 32) * sector;
        }
        // Set just where there is a GPT: with an old partition table alone it stays false, and
        // code in the boot sector counts as a loader.
        partitions.onlyForEFI = !forBIOS;
    }
    return partitions;
}

// Its header tells how large it is. Some tools count a little padding that they then leave out.
bool isCutOff(const GuestView& disc) {
    constexpr quint64 padding = 1 << 20;
    // Sector 16 describes the volume, with its number of sectors at byte 80. 350000 of them are
    // 716800000 bytes, so a file of 715751424 bytes, exactly 1 MiB less, still passes. A converted
    // image is exempt, since its file's size isn't that of the disc inside.
    const QByteArray record = disc.bytes(16 * discSector, discSector);
    return !disc.isConverted() && record.mid(1, 5) == "CD001" &&
           qFromLittleEndian<quint32>(record.constData() + 80) * discSector > disc.fileSize() + padding;
}

// What a disc offers to firmwares: for EFI, the image of a small FAT disk.
struct DiscOffers {
    QList<quint64> forEFI;
    bool forBIOS = false;
};

DiscOffers offersOf(const GuestView& disc) {
    // Sector 17 is where El Torito puts its boot record; byte 71 holds the sector of the catalog.
    const QByteArray record = disc.bytes(17 * discSector, discSector);
    if (record.mid(1, 5) != "CD001" || record.mid(7, 23) != "EL TORITO SPECIFICATION") return {};
    const quint64 catalog = qFromLittleEndian<quint32>(record.constData() + 71) * discSector;
    const QByteArray entries = disc.bytes(catalog, discSector);
    DiscOffers offers;
    // The catalog's first entry names the platform for the one after it, and each section header
    // (0x90, or 0x91 for the last) names it for those that follow. With platform 0, then 0x88,
    // then the header 0x91 with 0xef, then 0x88 at sector 100, the disc offers BIOS and an EFI
    // image at 100 * 2048 = 204800.
    char platform = entries[1];
    for (qsizetype entry = 32; entry < entries.size(); entry += 32) {
        const char kind = entries[entry];
        if (kind == '\x90' || kind == '\x91') platform = entries[entry + 1];
        if (kind != '\x88') continue;
        if (platform == '\xef')
            offers.forEFI += qFromLittleEndian<quint32>(entries.constData() + entry + 8) * discSector;
        else if (platform == 0)
            offers.forBIOS = true;
    }
    return offers;
}

// The boot loaders in a FAT file system. Only what is looked at is read, as they may lie anywhere in it.
class EFISystem {
public:
    struct Loader {
        QString path; // as UEFI writes it
        // Counted from the start of the file system, as number() takes it, not from the start of
        // the disk.
        quint64 position;
        quint32 written; // a later time is a larger number
    };
    QList<Loader> loaders;

    // The size begins as one sector, so that the fields of the boot sector can be read before the
    // real size is known. If they make no sense, the constructor returns with no loaders.
    EFISystem(const GuestView& disk, quint64 start) : m_disk(disk), m_start(start), m_size(sector) {
        const quint64 sectorSize = number<quint16>(11), tableSize = number<quint16>(22), size = number<quint16>(19);
        // FAT32 leaves the 16-bit table size zero and has its own at byte 36. It also has no fixed
        // root area: its root is an ordinary chain, of which byte 44 names the first cluster.
        const bool is32 = tableSize == 0;
        const quint64 tablesSize = number<quint8>(16) * sectorSize * (is32 ? number<quint32>(36) : tableSize);
        m_table = number<quint16>(14) * sectorSize;
        m_root = m_table + tablesSize;
        m_clusters = m_root + number<quint16>(17) * entrySize;
        m_clusterSize = number<quint8>(13) * sectorSize;
        const quint32 root = is32 ? number<quint32>(44) : 0;
        const quint64 wholeSize = (size ? size : number<quint32>(32)) * sectorSize;
        // Also keeps the next line from dividing by zero and from a subtraction that would wrap
        // around.
        if (m_clusterSize < entrySize || m_clusterSize > 64 << 10 || wholeSize <= m_clusters) return;
        m_count = quint32((wholeSize - m_clusters) / m_clusterSize);
        // The number of clusters decides the width of a table entry. A floppy of 2880 sectors with
        // 1 reserved sector, 2 tables of 9 and 224 root entries has its clusters from byte 16896,
        // so (1474560 - 16896) / 512 = 2847 of them, and 12 bits.
        m_bits = is32 ? 32 : m_count < 4085 ? 12 : 16;
        m_size = wholeSize;
        // Block 0 was cached with only the boot sector's 512 bytes. If it stayed, reads behind
        // them would find nothing there and go on in the next block.
        m_blocks.clear();
        lookThrough(root, {});
    }

    template<class T> T number(quint64 position) const {
        return qFromLittleEndian<T>(bytes(position, sizeof(T)).constData());
    }

private:
    static constexpr quint64 entrySize = 32;

    // Reads blocks of 4 MiB and keeps them, because callers ask for a few bytes at a time and each
    // read of a converted disk starts a process. A request that crosses a block's end is finished
    // by a second call: 4 bytes at 4194302 are 2 from block 0 and 2 from the next. One that passes
    // the file system's end, even in part, gives zeros throughout.
    QByteArray bytes(quint64 position, quint64 count) const { // zeros lie behind its end
        constexpr quint64 blockSize = 4 << 20;
        const quint64 start = position / blockSize * blockSize;
        if (position + count > m_size) return QByteArray(qsizetype(count), 0);
        QByteArray& block = m_blocks[start];
        if (block.isEmpty()) block = m_disk.bytes(m_start + start, qsizetype(qMin(blockSize, m_size - start)));
        const QByteArray found = block.mid(qsizetype(position - start), qsizetype(count));
        const quint64 missing = count - quint64(found.size());
        return missing ? found + bytes(start + blockSize, missing) : found;
    }
    // Clusters are numbered from 2, so cluster 2 lies right at m_clusters.
    quint64 positionOf(quint32 cluster) const { return m_clusters + (cluster - 2ull) * m_clusterSize; }
    // The next cluster in a chain. Of FAT32's 32 bits the upper four don't belong to the number.
    // With 12 bits, two entries share three bytes: cluster 4 is the lower 12 bits at byte 6,
    // cluster 5 the upper 12 bits of the two bytes at 7.
    quint32 after(quint32 cluster) const {
        if (m_bits == 32) return number<quint32>(m_table + cluster * 4ull) & 0xfffffff;
        if (m_bits == 16) return number<quint16>(m_table + cluster * 2ull);
        return (number<quint16>(m_table + cluster * 3ull / 2) >> (cluster % 2 ? 4 : 0)) & 0xfff;
    }
    // The places of a folder's entries, up to the one for which `look` returns false.
    template<class F> void forEachEntry(quint32 cluster, F look) const {
        int left = 4096; // a damaged chain may be a circle
        // True only if the range was seen to its end. A `look` that returns false, or the used-up
        // count, leaves `from` short of `to`, and that also stops the chain below.
        const auto lookAt = [&](quint64 from, quint64 to) {
            while (from < to && left-- > 0 && look(from)) from += entrySize;
            return from >= to;
        };
        // Cluster 0 stands for the fixed root area of FAT12 and FAT16.
        if (cluster == 0) lookAt(m_root, m_clusters);
        // The range check also ends a chain: a 12-bit end mark such as 0xfff is beyond any cluster
        // that such a system can have.
        while (cluster >= 2 && cluster - 2 < m_count &&
               lookAt(positionOf(cluster), positionOf(cluster) + m_clusterSize))
            cluster = after(cluster);
    }
    // Calls itself for folders down to the third level: \A\B\C is entered, \A\B\C\D isn't.
    void lookThrough(quint32 folder, const QString& folderPath) {
        static const QStringList known{u"BOOTX64.EFI"_s, u"BOOTAA64.EFI"_s, u"SHIMX64.EFI"_s, u"SHIMAA64.EFI"_s,
                                       u"GRUBX64.EFI"_s, u"GRUBAA64.EFI"_s, u"BOOTMGFW.EFI"_s};
        QByteArray longName;
        forEachEntry(folder, [&](quint64 at) {
            const QByteArray entry = bytes(at, entrySize);
            constexpr int label = 8, isFolder = 16, partOfName = 15;
            const int kind = entry[11];
            // A zero first byte marks the end of a folder. The second count is shared by all
            // folders, so it limits the whole tree where forEachEntry() limits one chain.
            if (!entry[0] || --m_entriesToSee < 0) return false;
            // A long name precedes its short entry in pieces of 13 UTF-16 characters, each spread
            // over three places of an entry.
            if (kind == partOfName && entry[0] != '\xe5') { // its last part comes first
                longName.prepend(entry.mid(1, 10) + entry.mid(14, 12) + entry.mid(28, 4));
                return true;
            }
            // Emptied with every entry that isn't a piece, so that the long name of a deleted file
            // can't pass to the next one.
            const QString given = QStringDecoder(QStringDecoder::Utf16LE)(std::exchange(longName, {}));
            if (entry[0] == '.' || entry[0] == '\xe5' || (kind & label)) return true;
            const QString ending = QString::fromLatin1(entry.mid(8, 3)).trimmed();
            const QString shortName =
                QString::fromLatin1(entry.first(8)).trimmed() + (ending.isEmpty() ? u""_s : u'.' + ending);
            const QString path = folderPath + u'\\' + (given.isEmpty() ? shortName : given.section(QChar(0), 0, 0));
            const auto half = [&](int position) { return qFromLittleEndian<quint16>(entry.constData() + position); };
            const quint32 cluster = quint32(half(20)) << 16 | half(26);
            // The short name is compared, as all the known names fit into 8 and 3 characters,
            // while the path keeps the long name. Date in the upper half and time in the lower
            // make `written` comparable as one number.
            if (!(kind & isFolder) && known.contains(shortName))
                loaders.append({path, positionOf(cluster), quint32(half(24)) << 16 | half(22)});
            else if ((kind & isFolder) && cluster != 0 && path.count(u'\\') < 4) // folders may lie in each other
                lookThrough(cluster, path);
            return true;
        });
    }

    const GuestView& m_disk;
    const quint64 m_start;
    quint64 m_size, m_table, m_root, m_clusters, m_clusterSize;
    quint32 m_count = 0;
    int m_bits = 0, m_entriesToSee = 10000;
    mutable QHash<quint64, QByteArray> m_blocks;
};

// What a system installed for its old machine's firmware. Of several, some may have gone but for their loaders: one
// that lives writes its own again with its updates.
BootLoaders installedIn(const EFISystem& partition) {
    BootLoaders found;
    for (const char* name :
         {"SHIMX64", "SHIMAA64", "GRUBX64", "GRUBAA64", "BOOTMGFW"}) { // Secure Boot admits the first
        // Begins anew for each name, so a newer GRUB doesn't displace a usable SHIM. Among loaders
        // of one name the latest wins, and of equally old ones the last.
        quint32 latest = 0;
        for (const EFISystem::Loader& loader : partition.loaders) {
            const QString ending = u'\\' + QLatin1StringView(name) + u".EFI"_s;
            if (!loader.path.endsWith(ending, Qt::CaseInsensitive) || loader.written < latest) continue;
            // Byte 60 of a PE file tells where its header is, and the processor stands 4 bytes
            // into that. An offset of 128 means that it is read at 132. Files for other processors
            // are passed over.
            const auto header = loader.position + partition.number<quint32>(loader.position + 60);
            const auto machine = partition.number<quint16>(header + 4);
            if (machine != 0x8664 && machine != 0xaa64) continue;
            latest = loader.written;
            found.byUEFI = {machine == 0x8664 ? VMArchitecture::x86_64QEMU : VMArchitecture::arm64Native};
            found.needsEntry = loader.path;
        }
        if (!found.needsEntry.isEmpty()) break;
    }
    return found;
}

BootLoaders loadersIn(const GuestView& image) {
    if (isCutOff(image)) return {};
    const QByteArray bootSector = image.bytes(0, sector);
    const bool isBootSector = bootSector.endsWith("\x55\xaa");
    const bool isFAT = bootSector.mid(54, 3) == "FAT" || bootSector.mid(82, 3) == "FAT";
    const DiscOffers disc = offersOf(image);
    // A FAT boot sector can carry the same signature, but it has code where a partition table
    // would be, so it isn't read as one.
    const Partitions partitions = isBootSector && !isFAT ? partitionsOf(image, bootSector) : Partitions();
    QList<quint64> places = disc.forEFI + partitions.forEFI;
    if (isFAT) places += 0;

    BootLoaders loaders, installed;
    for (const quint64 place : places) {
        const EFISystem partition(image, place);
        for (const EFISystem::Loader& loader : partition.loaders)
            for (const auto& [path, processor] :
                 {std::pair(R"(\EFI\BOOT\BOOTX64.EFI)"_L1, VMArchitecture::x86_64QEMU),
                  std::pair(R"(\EFI\BOOT\BOOTAA64.EFI)"_L1, VMArchitecture::arm64Native)})
                if (loader.path.compare(path, Qt::CaseInsensitive) == 0 && !loaders.byUEFI.contains(processor))
                    loaders.byUEFI += processor;
        // Just a reserve: a later partition may still hold a loader at the standard path, which is
        // why `loaders` is asked again after the loop.
        if (loaders.byUEFI.isEmpty() && installed.byUEFI.isEmpty()) installed = installedIn(partition);
    }
    if (loaders.byUEFI.isEmpty() && disc.forEFI.isEmpty()) loaders = installed; // no entry leads into a disc
    // Code takes up the first 440 bytes; the disk's signature and the partition table come behind
    // it. A single byte other than zero counts as code.
    const bool hasCode = isBootSector && bootSector.first(440).count('\0') < 440;
    // Without any EFI loader the code is believed after all, even on a disk whose GPT shows no
    // sign of BIOS.
    const bool onlyProtects = partitions.onlyForEFI && !loaders.byUEFI.isEmpty();
    loaders.byBIOS = disc.forBIOS || (hasCode && !isFAT && !onlyProtects);
    return loaders;
}

} // namespace

void BootLoaders::suit(VMMachineSpec& machine) const {
    if (machine.bootMode != VMBootMode::efi && machine.bootMode != VMBootMode::legacyBIOS) return;
    constexpr auto pc = VMArchitecture::x86_64QEMU;
    const auto startsByUEFI = [&](VMArchitecture processor) { return byUEFI.contains(processor); };
    // The usual storage bus depends on the processor, so it is chosen again with every change.
    const auto use = [&](VMArchitecture processor, VMBootMode mode) {
        machine.architecture = processor;
        machine.bootMode = mode;
        machine.storageBus = VMHostFit::usualStorageBus(machine.guestOS, processor);
    };
    if (machine.hasLegacyBIOS() ? byBIOS : startsByUEFI(machine.architecture)) return;
    // Keeping the processor comes first, then BIOS. An arm64 machine with an image that has BIOS
    // code and an x86_64 EFI loader skips the first two branches and becomes x86_64 with EFI. If
    // nothing was found, the machine stays unchanged.
    if (startsByUEFI(machine.architecture))
        use(machine.architecture, VMBootMode::efi);
    else if (byBIOS && (machine.architecture == pc || byUEFI.isEmpty()))
        use(pc, VMBootMode::legacyBIOS);
    else if (!byUEFI.isEmpty())
        use(byUEFI.first(), VMBootMode::efi);
}

BootLoaders BootLoaders::of(const QString& image, const std::optional<QString>& qemuImg) {
    try {
        const Platform::GuestGround::Found found(image);
        // Folders and devices give an empty result, the same as an image without loaders.
        if (QFileInfo(found.path()).isFile()) return loadersIn(GuestView(found, qemuImg));
    } catch (const Platform::Error&) { // it stays unknown, and the import says what is wrong with it
    }
    return {};
}
