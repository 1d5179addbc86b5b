/*
 * Decompresses each input and demands that the output keeps to 65536 bytes, however much the input
 * claims to hold. The seeds are a stream put together from single blocks and one from the test
 * encoder.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "Tests/VexoKit/Texts/LzfseEncoder.h"
#include "VexoKit/Texts/Lzfse.h"

QList<QByteArray> Fuzzer::seeds() {
    using namespace LzfseEncoder;
    const QByteArray opcodes = QByteArray::fromHex("e3616263 500378 0e f2 47010079 a908007a f001 4e21 06");
    return {block('-', 3, "abc") + block('n', 45, number(quint32(opcodes.size())) + opcodes) + "bvx$",
            compressed(R"({"Start": "Starten", "Start all": "Alle starten", "Stop": "Stoppen", "Stop all": ""})")};
}

void Fuzzer::feed(const QByteArray& input) {
    constexpr qsizetype limit = 1 << 16;
    demand(Lzfse::decompress(input, limit).size() <= limit, "the limit holds");
}
