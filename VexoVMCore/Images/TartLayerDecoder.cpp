#include "VexoVMCore/Images/TartLayerDecoder.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Images/OCIImageReference.h"
#include <QtEndian>
#include <lz4.h>

namespace {

constexpr qsizetype lz4History = 64 << 10, usualBlock = 64 << 10, largestBlock = 4 << 20, usualWindow = 512 << 10;

[[noreturn]] void damagedStream(const QString& problem) {
    throw OCIError(vexoText("A disk layer can't be unpacked: ", "Bir disk katmanı açılamıyor: ") + problem + '.');
}

} // namespace

void TartLayerDecoder::add(QByteArrayView bytes) {
    // A little at a time: what waits for the end of its block stays small, however much has come.
    for (qsizetype at = 0; at < bytes.size(); at += usualBlock) {
        m_pending.append(bytes.sliced(at, qMin(usualBlock, bytes.size() - at)));
        QByteArrayView rest = m_pending;
        while (const qsizetype taken = decodeBlock(rest)) rest = rest.sliced(taken);
        m_pending.remove(0, m_pending.size() - rest.size());
    }
}

void TartLayerDecoder::finish() const {
    if (!m_hasEnded) damagedStream(vexoText("it breaks off", "yarıda kesiliyor"));
}

qsizetype TartLayerDecoder::decodeBlock(QByteArrayView input) {
    if (m_hasEnded && !input.isEmpty()) damagedStream(vexoText("it goes on after its end", "sonundan sonra sürüyor"));
    if (input.size() < 4) return 0;
    if (input.startsWith("bv4$")) {
        m_hasEnded = true;
        return 4;
    }
    const bool isPacked = input.startsWith("bv41");
    if (!isPacked && !input.startsWith("bv4-"))
        damagedStream(vexoText("a block is of an unknown kind", "bir blok bilinmeyen türde"));
    const qsizetype header = isPacked ? 12 : 8;
    if (input.size() < header) return 0;
    const qsizetype size = qFromLittleEndian<quint32>(input.data() + 4);
    const qsizetype stored = qFromLittleEndian<quint32>(input.data() + header - 4);
    if (size > largestBlock || stored > LZ4_COMPRESSBOUND(largestBlock))
        damagedStream(vexoText("a block is too large", "bir blok çok büyük"));
    if (input.size() < header + stored) return 0;

    char* const target = roomFor(size);
    const qsizetype history = qMin(m_decoded, lz4History);
    if (!isPacked)
        std::copy_n(input.data() + header, size, target);
    else if (::LZ4_decompress_safe_usingDict(input.data() + header, target, int(stored), int(size), target - history,
                                             int(history)) != size)
        damagedStream(vexoText("a block is damaged", "bir blok hasarlı"));
    m_decoded += size;
    m_output({target, size});
    return header + stored;
}

char* TartLayerDecoder::roomFor(qsizetype size) {
    if (m_decoded + size > m_window.size()) {
        const qsizetype history = qMin(m_decoded, lz4History);
        std::memmove(m_window.data(), m_window.data() + m_decoded - history, size_t(history));
        m_decoded = history;
        m_window.resize(std::max({m_window.size(), history + size, usualWindow}));
    }
    return m_window.data() + m_decoded;
}
