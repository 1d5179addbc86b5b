/*
 * Reads the header of a qcow2 image and tells whether the file reaches as far as its tables claim.
 * The constructor refuses a header out of range, then collects the names of the backing file and
 * the data file, for which readExtensions goes through the records behind the header. isWhole
 * later follows the list to each table and asks endOfData about each entry. Numbers are stored
 * big-endian, and what lies behind the end of the file reads as zeros.
 */
#include "VexoVMCore/Disks/Foreign/Qcow2File.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include <bit>

namespace Qcow2 {
// Places in the header. Version 2 ends where the features would stand.
enum Field : quint64 {
    version = 4,
    backingName = 8,
    backingNameSize = 16,
    clusterBits = 20,
    diskSize = 24,
    tableCount = 36,
    tableList = 40,
    incompatibleFeatures = 72,
    headerSize = 100,
};
constexpr quint64 dataFileFeature = 1 << 2, subclusterFeature = 1 << 4;
constexpr quint32 backingFormatExtension = 0xe2792aca, dataFileExtension = 0x44415441;
constexpr quint32 longestName = 1023;
// In the entries of the tables.
constexpr quint64 positionBits = 0x00ff'ffff'ffff'fe00, zerosBit = 1, compressedBit = quint64(1) << 62;
constexpr quint64 sectorSize = 512;
} // namespace Qcow2

Qcow2File::Qcow2File(const QString& path)
    : m_file(path)
    , m_clusterBits(m_file.bigEndian<quint32>(Qcow2::clusterBits))
    , m_diskSize(m_file.bigEndian<quint64>(Qcow2::diskSize)) {
    const auto version = m_file.bigEndian<quint32>(Qcow2::version);
    const auto name = m_file.bigEndian<quint64>(Qcow2::backingName);
    const auto nameSize = name ? m_file.bigEndian<quint32>(Qcow2::backingNameSize) : 0;
    // 9 to 21 bits make clusters of 512 bytes to 2 MB. This bounds the tables that isWhole loads,
    // and the shifts by m_clusterBits rely on it.
    if (m_file.bytes(0, 4) != magic || version < 2 || m_clusterBits < 9 || m_clusterBits > 21 ||
        nameSize > Qcow2::longestName)
        throw VMDiskError::conversionFailed(vexoText("The image is not in qcow2 format: {0}",
                                                     "İmaj qcow2 biçiminde değil: {0}", {QFileInfo(path).fileName()}));
    backingFile = m_file.bytes(name, nameSize);

    const quint64 features = version > 2 ? m_file.bigEndian<quint64>(Qcow2::incompatibleFeatures) : 0;
    m_hasSubclusters = features & Qcow2::subclusterFeature;
    // An empty name marks that a data file is needed. readExtensions takes a name only where this
    // was set, and without one the empty name finds no file later.
    if (features & Qcow2::dataFileFeature) dataFile.emplace();
    readExtensions(version > 2 ? m_file.bigEndian<quint32>(Qcow2::headerSize) : quint64(Qcow2::incompatibleFeatures));
}

void Qcow2File::readExtensions(quint64 position) {
    while (position < clusterSize()) {
        const auto type = m_file.bigEndian<quint32>(position), size = m_file.bigEndian<quint32>(position + 4);
        // The loop also ends here where the file is too short, since the type then reads as 0.
        if (type == 0) break;
        const QByteArray text = m_file.bytes(position + 8, qMin(size, Qcow2::longestName));
        if (type == Qcow2::backingFormatExtension) backingFormat = text;
        if (type == Qcow2::dataFileExtension && dataFile) dataFile = text;
        // The text is padded to a multiple of 8: a size of 5 moves on by 8 + 8 = 16. The size is
        // widened first, so that adding 7 can't wrap round.
        position += 8 + (quint64(size) + 7) / 8 * 8;
    }
}

bool Qcow2File::isWhole(quint64 dataFileSize, std::stop_token stop) const {
    const quint64 list = m_file.bigEndian<quint64>(Qcow2::tableList),
                  count = m_file.bigEndian<quint32>(Qcow2::tableCount);
    if (count > 4 << 20) return true; // QEMU refuses such a list itself
    if (!m_file.holds(list, count * 8)) return false;
    const QByteArray positions = m_file.bytes(list, qsizetype(count * 8));
    const quint64 entrySize = m_hasSubclusters ? 16 : 8, entries = clusterSize() / entrySize;
    for (quint64 t = 0; t < count; ++t) {
        if (stop.stop_requested()) throw VMDiskWorkStopped();
        const quint64 position = qFromBigEndian<quint64>(positions.constData() + t * 8) & Qcow2::positionBits;
        // No table means that this whole range holds no data.
        if (position == 0) continue;
        if (!m_file.holds(position, clusterSize())) return false;
        const QByteArray table = m_file.bytes(position, qsizetype(clusterSize()));
        // Entry e of table t stands for cluster t * entries + e of the disk. Clusters of 64 KB
        // give 8192 entries of 8 bytes, so entry 5 of table 1 is cluster 8197.
        for (quint64 e = 0; e < entries; ++e)
            if (endOfData(table.constData() + e * entrySize, (t * entries + e) << m_clusterBits) > dataFileSize)
                return false;
    }
    return true;
}

// How long the file must be for the cluster of this entry; 0 for one that has no data.
quint64 Qcow2File::endOfData(const char* entry, quint64 guestPosition) const {
    const auto bits = qFromBigEndian<quint64>(entry);
    // Entries behind the end of the disk need no data, and the subtraction in the last line relies
    // on this.
    if (guestPosition >= m_diskSize) return 0;
    if (bits & Qcow2::compressedBit) { // it ends somewhere in its last sector
        // With 16 cluster bits, the lower 54 bits are the position and the 8 above them count
        // further sectors. Position 1000 with 2 further ones begins in sector 1 and gives (1 + 2)
        // * 512 + 1 = 1537, the first byte of the last sector.
        const quint32 positionWidth = 70 - m_clusterBits;
        const quint64 fields = bits & (Qcow2::compressedBit - 1), furtherSectors = fields >> positionWidth;
        const quint64 firstSector = (fields & ((quint64(1) << positionWidth) - 1)) / Qcow2::sectorSize;
        return (firstSector + furtherSectors) * Qcow2::sectorSize + 1;
    }
    const quint64 position = bits & Qcow2::positionBits;
    if (position == 0 || (bits & Qcow2::zerosBit)) return 0;
    // A cluster has 32 subclusters, and the highest one in use decides: with 64 KB clusters and
    // bit 4 as the highest, 5 * 2 KB = 10 KB are needed.
    const quint64 used =
        m_hasSubclusters ? clusterSize() / 32 * std::bit_width(qFromBigEndian<quint32>(entry + 12)) : clusterSize();
    // The last cluster may be cut off where the disk ends.
    return used == 0 ? 0 : position + qMin(used, m_diskSize - guestPosition);
}
