#include "VexoVMCore/Disks/Foreign/VmdkFile.h"
#include <QRegularExpression>

bool VmdkFile::isSparse() const { return m_file.bytes(0, 4) == "KDMV" || m_file.bytes(0, 4) == "COWD"; }

// A character a byte, and as much as QEMU reads.
QString VmdkFile::descriptorAt(quint64 sector) const {
    return QString::fromLatin1(m_file.bytes(sector * 512, (1 << 20) - 1).constData());
}

QList<VmdkFile::Extent> VmdkFile::extents() const {
    constexpr quint64 capacityField = 12, descriptorField = 28;
    // A sparse file is its own extent, unless it claims to hold nothing: then the descriptor within it counts.
    const bool mayBeHollow = m_file.bytes(0, 4) == "KDMV";
    if (isSparse() && (!mayBeHollow || m_file.littleEndian<quint64>(capacityField) != 0)) return {};
    const QString descriptor = descriptorAt(isSparse() ? m_file.littleEndian<quint64>(descriptorField) : 0);

    // QEMU scans from the start of each line, across line breaks: so matches may overlap.
    static const QRegularExpression line(
        QStringLiteral(R"re(RW(?=\s+([-+]?\d+)\s*([A-Z]+)\s*"([^"\r\n]*)(?:"[ \t]*(\d+))?))re"));
    QList<Extent> extents;
    for (const QRegularExpressionMatch& match : line.globalMatch(descriptor))
        extents.append({.name = match.captured(3).toLatin1(),
                        .isFlat = match.captured(2) == u"FLAT" || match.captured(2) == u"VMFS",
                        .firstSector = match.captured(4).toULongLong(),
                        .sectors = match.captured(1).toULongLong()});
    return extents;
}

bool VmdkFile::holdsItsGrains(std::stop_token stop) const {
    constexpr quint32 compressed = 1 << 16, zeroedGrain = 1;
    // QEMU notices by itself when a compressed grain is missing, and refuses a geometry beyond these bounds.
    if (m_file.bytes(0, 4) != "KDMV" || m_file.littleEndian<quint32>(8) & compressed) return true;
    const quint64 capacity = m_file.littleEndian<quint64>(12), grain = m_file.littleEndian<quint64>(20);
    const quint64 perTable = m_file.littleEndian<quint32>(44), directory = m_file.littleEndian<quint64>(56) * 512;
    if (capacity == 0 || grain == 0 || grain > 0x200000 || perTable == 0 || perTable > 512) return true;

    const quint64 tables = (capacity - 1) / (grain * perTable) + 1;
    if (tables > 32 << 20) return true;
    if (!m_file.holds(directory, tables * 4)) return false;
    const QByteArray positions = m_file.bytes(directory, qsizetype(tables * 4));
    for (quint64 table = 0; table < tables && !stop.stop_requested(); ++table) {
        const quint64 position = quint64(qFromLittleEndian<quint32>(positions.constData() + table * 4)) * 512;
        if (position == 0) continue;
        if (!m_file.holds(position, perTable * 4)) return false;
        const QByteArray entries = m_file.bytes(position, qsizetype(perTable * 4));
        for (quint64 entry = 0; entry < perTable; ++entry) {
            const quint64 inGuest = (table * perTable + entry) * grain;
            const quint64 inFile = qFromLittleEndian<quint32>(entries.constData() + entry * 4);
            if (inFile <= zeroedGrain || inGuest >= capacity) continue;
            if (!m_file.holds(inFile * 512, qMin(grain, capacity - inGuest) * 512)) return false;
        }
    }
    return true;
}

QByteArray VmdkFile::parent() const {
    static const QRegularExpression hint(QStringLiteral(R"re(parentFileNameHint\s*=\s*"([^"]*))re"));
    return hint.match(descriptorAt(isSparse() ? 1 : 0)).captured(1).toLatin1();
}
