#include "VexoVMCore/Images/BootLoaders.h"
#include "Platform/Foundation/ChildProcess.h"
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

struct Range {
    quint64 start = 0, size = 0;
};

// A disk as its guest sees it, or a disc.
class GuestView {
public:
    GuestView(const Platform::GuestGround::Found& image, const std::optional<QString>& qemuImg)
        : m_image(image.path())
        , m_fileSize(quint64(QFileInfo(image.path()).size())) {
        const auto format = ForeignImage::formatOf(image.path());
        if (!format) return;
        if (!qemuImg) throw Platform::Error(u"qemu-img isn't there."_s);
        m_foreign.emplace(image, *format);
        m_qemuImg = *qemuImg;
    }

    quint64 fileSize() const { return m_fileSize; }
    bool isConverted() const { return bool(m_foreign); }

    QByteArray bytes(const Range& range) const { // of whole sectors
        constexpr quint64 most = 128 << 20; // where a partition for boot loaders is larger, they lie near its beginning
        const qsizetype count = qsizetype(qMin(range.size, most));
        return isConverted() ? converted(range.start, count) : m_image.bytes(range.start, count);
    }

private:
    QByteArray converted(quint64 position, qsizetype count) const {
        const Platform::Descriptor part(::memfd_create("part of a disk", MFD_CLOEXEC));
        const QJsonObject source{{u"driver"_s, u"raw"_s},
                                 {u"offset"_s, qint64(position)},
                                 {u"size"_s, qint64(count)},
                                 {u"file"_s, m_foreign->description()}};
        const Platform::ChildProcess child(
            {.program = m_qemuImg,
             .arguments = {u"convert"_s, u"-O"_s, u"raw"_s, ForeignImage::address(source), u"/dev/fd/3"_s},
             .descriptors = {part.get()},
             .signalWhenApplicationEnds = SIGKILL});
        if (!child.exit().result().ok()) throw Platform::Error(u"qemu-img can't read this disk."_s);
        QByteArray bytes(count, 0);
        if (::pread(part.get(), bytes.data(), size_t(count), 0) < 0) throw Platform::Error(Platform::systemError());
        return bytes;
    }

    ImageFile m_image;
    quint64 m_fileSize;
    std::optional<ForeignImage> m_foreign; // which qemu-img has to read
    QString m_qemuImg;
};

constexpr quint64 sector = 512, discSector = 2048;

struct Partitions {
    QList<Range> forEFI;
    bool onlyForEFI = false; // then the boot sector protects them, whatever code a tool has put there
};

Partitions partitionsOf(const GuestView& disk, const QByteArray& bootSector) {
    Partitions partitions;
    bool forBIOS = false;
    for (qsizetype entry = 446; entry < 510; entry += 16) {
        const char* fields = bootSector.constData() + entry;
        forBIOS = forBIOS || fields[0] == '\x80';                              // active
        if (!QByteArrayView("\x0b\x0c\x0e\xef").contains(fields[4])) continue; // FAT, or EFI's own
        partitions.forEFI.append(
            {qFromLittleEndian<quint32>(fields + 8) * sector, qFromLittleEndian<quint32>(fields + 12) * sector});
    }
    if (const QByteArray table = disk.bytes({sector, sector}); table.startsWith("EFI PART")) {
        static const QByteArray efiSystem = QByteArray::fromHex("28732ac11ff8d211ba4b00a0c93ec93b");
        constexpr quint64 entrySize = 128;
        const QByteArray entries =
            disk.bytes({qFromLittleEndian<quint64>(table.constData() + 72) * sector, 128 * entrySize});
        for (qsizetype entry = 0; entry < entries.size(); entry += entrySize) {
            constexpr char legacyBootable = 4;
            const QByteArray kind = entries.sliced(entry, 16);
            forBIOS = forBIOS || kind == "Hah!IdontNeedEFI" || (entries[entry + 48] & legacyBootable);
            if (kind != efiSystem) continue;
            const auto first = qFromLittleEndian<quint64>(entries.constData() + entry + 32);
            const auto last = qFromLittleEndian<quint64>(entries.constData() + entry + 40);
            if (last >= first) partitions.forEFI.append({first * sector, (last - first + 1) * sector});
        }
        partitions.onlyForEFI = !forBIOS;
    }
    return partitions;
}

// Its header tells how large it is. Some tools count a little padding that they then leave out.
bool isCutOff(const GuestView& disc) {
    constexpr quint64 padding = 1 << 20;
    const QByteArray record = disc.bytes({16 * discSector, discSector});
    return !disc.isConverted() && record.mid(1, 5) == "CD001" &&
           qFromLittleEndian<quint32>(record.constData() + 80) * discSector > disc.fileSize() + padding;
}

// What a disc offers to firmwares: for EFI, the image of a small FAT disk.
struct DiscOffers {
    QList<Range> forEFI;
    bool forBIOS = false;
};

DiscOffers offersOf(const GuestView& disc) {
    const QByteArray record = disc.bytes({17 * discSector, discSector});
    if (record.mid(1, 5) != "CD001" || record.mid(7, 23) != "EL TORITO SPECIFICATION") return {};
    const quint64 catalog = qFromLittleEndian<quint32>(record.constData() + 71) * discSector;
    const QByteArray entries = disc.bytes({catalog, discSector});
    DiscOffers offers;
    char platform = entries[1];
    for (qsizetype entry = 32; entry < entries.size(); entry += 32) {
        const char kind = entries[entry];
        if (kind == '\x90' || kind == '\x91') platform = entries[entry + 1];
        if (kind != '\x88') continue;
        constexpr quint64 largestFloppy = 32 << 20; // the catalogue seldom tells the true size
        if (platform == '\xef')
            offers.forEFI.append(
                {qFromLittleEndian<quint32>(entries.constData() + entry + 8) * discSector, largestFloppy});
        else if (platform == 0)
            offers.forBIOS = true;
    }
    return offers;
}

// By the entry of a directory: eleven letters of its name, then what it is.
bool hasFile(const QByteArray& fat, QByteArrayView name) {
    constexpr qsizetype entrySize = 32;
    constexpr char labelOrFolder = 0x18;
    for (qsizetype at = fat.indexOf(name); at >= 0; at = fat.indexOf(name, at + 1))
        if (at % entrySize == 0 && fat.size() >= at + entrySize && !(fat[at + name.size()] & labelOrFolder))
            return true;
    return false;
}

// Looks through the folders of a FAT file system, of 16 or 32 bits as those for EFI are.
class InstalledLoader {
public:
    QString path; // as UEFI writes it, with short names
    VMArchitecture processor = VMArchitecture::x86_64QEMU;

    explicit InstalledLoader(const QByteArray& fat) : m_fat(fat) {
        const quint64 sectorSize = number<quint16>(11), tableSize = number<quint16>(22);
        m_is32 = tableSize == 0;
        m_table = number<quint16>(14) * sectorSize;
        m_root = m_table + number<quint8>(16) * sectorSize * (m_is32 ? number<quint32>(36) : tableSize);
        m_clusters = m_root + number<quint16>(17) * entrySize;
        m_clusterSize = number<quint8>(13) * sectorSize;
        if (m_clusterSize < entrySize || m_clusterSize > 64 << 10) return;
        for (const char* name : {"SHIMX64 EFI", "SHIMAA64EFI", "GRUBX64 EFI", "GRUBAA64EFI", "BOOTMGFWEFI"})
            if (path.isEmpty()) find(name, 0, {}); // the first are those that Secure Boot admits
    }

private:
    static constexpr quint64 entrySize = 32;

    template<class T> T number(quint64 position) const {
        return position + sizeof(T) <= quint64(m_fat.size()) ? qFromLittleEndian<T>(m_fat.constData() + position) : 0;
    }
    quint64 positionOf(quint32 cluster) const { return m_clusters + (cluster - 2) * m_clusterSize; }
    QList<quint64> entriesOf(quint32 cluster) const {
        QList<quint64> entries;
        const auto add = [&](quint64 from, quint64 to) {
            for (; from < to; from += entrySize) entries += from;
        };
        if (cluster == 0 && !m_is32) add(m_root, m_clusters);
        if (cluster == 0 && m_is32) cluster = number<quint32>(44);
        while (cluster >= 2 && entries.size() < 4096) { // a damaged chain may be a circle
            add(positionOf(cluster), positionOf(cluster) + m_clusterSize);
            cluster = m_is32 ? number<quint32>(m_table + cluster * 4ull) : number<quint16>(m_table + cluster * 2ull);
        }
        return entries;
    }
    void find(QByteArrayView loader, quint32 folder, const QString& folderPath) {
        for (const quint64 at : entriesOf(folder)) {
            const QByteArray name = m_fat.mid(qsizetype(at), 11);
            if (name.size() < 11 || !name[0] || !path.isEmpty() || --m_entriesToSee < 0) return;
            constexpr int label = 8, isFolder = 16;
            const int kind = number<quint8>(at + 11);
            if (name[0] == '.' || name[0] == '\xe5' || (kind & label)) continue;
            const quint32 cluster = quint32(number<quint16>(at + 20)) << 16 | number<quint16>(at + 26);
            const QString here = folderPath + u'\\' + QString::fromLatin1(name.first(8).trimmed());
            if (kind & isFolder) {
                if (here.count(u'\\') < 4) find(loader, cluster, here); // folders may lie in each other
            } else if (name == loader) {
                const quint64 program = positionOf(cluster);
                const auto machine = number<quint16>(program + number<quint32>(program + 60) + 4);
                if (machine != 0x8664 && machine != 0xaa64) continue;
                processor = machine == 0x8664 ? VMArchitecture::x86_64QEMU : VMArchitecture::arm64Native;
                path = here + u".EFI"_s;
            }
        }
    }

    const QByteArray m_fat;
    bool m_is32;
    quint64 m_table, m_root, m_clusters, m_clusterSize;
    int m_entriesToSee = 10000;
};

BootLoaders loadersIn(const GuestView& image) {
    if (isCutOff(image)) return {};
    const QByteArray bootSector = image.bytes({0, sector});
    const bool isBootSector = bootSector.endsWith("\x55\xaa");
    const bool isFAT = bootSector.mid(54, 3) == "FAT" || bootSector.mid(82, 3) == "FAT";
    const DiscOffers disc = offersOf(image);
    const Partitions partitions = isBootSector && !isFAT ? partitionsOf(image, bootSector) : Partitions();
    QList<Range> places = disc.forEFI + partitions.forEFI;
    if (isFAT) places += Range{0, image.fileSize()};

    BootLoaders loaders;
    for (const Range& place : places) {
        const QByteArray fat = image.bytes(place);
        for (const auto& [name, architecture] : {std::pair("BOOTX64 EFI", VMArchitecture::x86_64QEMU),
                                                 std::pair("BOOTAA64EFI", VMArchitecture::arm64Native)})
            if (!loaders.byUEFI.contains(architecture) && hasFile(fat, name)) loaders.byUEFI += architecture;
    }
    for (const Range& place : partitions.forEFI) {
        if (!loaders.byUEFI.isEmpty()) break;
        const InstalledLoader installed(image.bytes(place));
        if (installed.path.isEmpty()) continue;
        loaders.byUEFI = {installed.processor};
        loaders.needsEntry = installed.path;
    }
    const bool hasCode = isBootSector && bootSector.first(440).count('\0') < 440;
    const bool onlyProtects = partitions.onlyForEFI && !loaders.byUEFI.isEmpty();
    loaders.byBIOS = disc.forBIOS || (hasCode && !isFAT && !onlyProtects);
    return loaders;
}

} // namespace

void BootLoaders::suit(VMMachineSpec& machine) const {
    if (machine.bootMode != VMBootMode::efi && machine.bootMode != VMBootMode::legacyBIOS) return;
    constexpr auto pc = VMArchitecture::x86_64QEMU;
    const auto startsByUEFI = [&](VMArchitecture processor) { return byUEFI.contains(processor); };
    const auto use = [&](VMArchitecture processor, VMBootMode mode) {
        machine.architecture = processor;
        machine.bootMode = mode;
        machine.storageBus = VMHostFit::usualStorageBus(machine.guestOS, processor);
    };
    if (machine.hasLegacyBIOS() ? byBIOS : startsByUEFI(machine.architecture)) return;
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
        if (QFileInfo(found.path()).isFile()) return loadersIn(GuestView(found, qemuImg));
    } catch (const Platform::Error&) { // it stays unknown, and the import says what is wrong with it
    }
    return {};
}
