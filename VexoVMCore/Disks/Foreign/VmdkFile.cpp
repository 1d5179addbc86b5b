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
    static const QRegularExpression line(QStringLiteral(R"re(RW(?=\s+[-+]?\d+\s*([A-Z]+)\s*"([^"\r\n]*)))re"));
    QList<Extent> extents;
    for (const QRegularExpressionMatch& match : line.globalMatch(descriptor))
        extents.append({match.captured(2).toLatin1(), match.captured(1) == u"FLAT" || match.captured(1) == u"VMFS"});
    return extents;
}

QByteArray VmdkFile::parent() const {
    static const QRegularExpression hint(QStringLiteral(R"re(parentFileNameHint\s*=\s*"([^"]*))re"));
    return hint.match(descriptorAt(isSparse() ? 1 : 0)).captured(1).toLatin1();
}
