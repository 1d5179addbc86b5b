/*
 * Decodes each input twice, in pieces of seven bytes and in one piece, and demands the same result
 * from both.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "Tests/Support/Bytes.h"
#include "VexoVMCore/Images/TartLayerDecoder.h"
#include <lz4.h>

QList<QByteArray> Fuzzer::seeds() {
    const QByteArray plain = QByteArray("abc").repeated(100'000); // two of them move the window
    QByteArray block(LZ4_COMPRESSBOUND(plain.size()), 0);
    block.truncate(LZ4_compress_default(plain.data(), block.data(), int(plain.size()), int(block.size())));
    const QByteArray large = "bv41" + bytesOf(quint32(plain.size()), quint32(block.size())) + block;
    const QByteArray stored = "bv4-" + bytesOf(quint32(4)) + "text";
    // The 16 packed bytes are four of LZ4's own and twelve of text. They unpack to 20, since the
    // first eight are copied from the end of the block before.
    const QByteArray referringBack =
        "bv41" + bytesOf(quint32(20), quint32(16)) + QByteArray::fromHex("040400c0") + "twelve bytes";
    return {stored + referringBack + "bv4$", large + large + referringBack + "bv4$"};
}

static size_t hashOfLayer(const QByteArray& stream, qsizetype pieceSize) {
    size_t hash = 0;
    // Each hash seeds the next, so the order of the output and the places where it is cut count
    // too.
    TartLayerDecoder decoder([&](QByteArrayView bytes) { hash = qHash(bytes, hash); });
    for (qsizetype at = 0; at < stream.size(); at += pieceSize) decoder.add(stream.mid(at, pieceSize));
    decoder.finish();
    return hash;
}

void Fuzzer::feed(const QByteArray& input) {
    demand(hashOfLayer(input, 7) == hashOfLayer(input, input.size()), "how the bytes arrive changes nothing");
}
