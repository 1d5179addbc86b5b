/*
 * Runs the decoder on three kinds of input: blocks from the test's own encoder, a block of opcodes
 * written by hand, and damaged data. Whole input has to give back the exact bytes within the size
 * limit. Shortened input has to throw the decoder's error, while altered input may either throw it
 * or yield something within the limit. Fixed seeds make the random data the same in each run.
 */
#include "Tests/VexoKit/Texts/LzfseEncoder.h"
#include "VexoKit/Texts/Lzfse.h"
#include <QRandomGenerator>
#include <gtest/gtest.h>

using namespace LzfseEncoder;

namespace {

// Repeated words give matches, runs of one byte give overlapping ones, and random bytes give
// varied literals. With at least 17 bytes a line it comes to 204000 bytes or more.
QByteArray sample() {
    QByteArray data;
    QRandomGenerator random(7);
    for (int i = 0; i < 12000; ++i)
        data += "\"Machine " + QByteArray::number(random.bounded(900)) + "\": \"" +
                QByteArray(random.bounded(30), char(random.bounded(256))) + "\",\n";
    return data;
}

TEST(Lzfse, EntropyCodedBlocks) {
    const QByteArray data = sample(), packed = compressed(data);
    EXPECT_LT(packed.size(), data.size() / 2);
    EXPECT_EQ(Lzfse::decompress(packed, data.size()), data);
    // The limit is exact: one byte less than the data needs is an error.
    EXPECT_THROW(Lzfse::decompress(packed, data.size() - 1), Lzfse::Error);
}

// Every form of opcode once.
TEST(Lzfse, OpcodeBlocks) {
    // The bits of the first byte choose the form. 50 03 is 01 010 000 and 3: one literal, length 2
    // + 3 = 5, distance 3. In a9 the length is split: 1 from the first byte and 0 from the low two
    // bits of 08 make 4 + 3 = 7, and the rest of 08 gives distance 2.
    const QByteArray opcodes = QByteArray::fromHex("e3616263" // three literals: abc
                                                   "5003"
                                                   "78" // one literal x, then 5 from 3 back: bcxbc
                                                   "0e" // nothing
                                                   "f2" // 2 as before
                                                   "47"
                                                   "0100"
                                                   "79" // y, then 3 from 1 back
                                                   "a9"
                                                   "0800"
                                                   "7a" // z, then 7 from 2 back
                                                   "e000"
                                                   "30313233343536373839616263646566" // 16 literals
                                                   "f001"                             // 17 as before
                                                   "4e"
                                                   "21" // !, then 4 as before
                                                   "0600000000000000");
    const QByteArray data = "abc"
                            "xbcxbc"
                            "xb"
                            "yyyy"
                            "zyzyzyzy"
                            "0123456789abcdef"
                            "efefefefefefefefe"
                            "!e!e!";
    const auto unpacked = [&](quint32 size) {
        return Lzfse::decompress(block('n', size, number(quint32(opcodes.size())) + opcodes) + "bvx$", 1000);
    };
    EXPECT_EQ(unpacked(quint32(data.size())), data);
    // The opcodes end one byte short of the size that the block states.
    EXPECT_THROW(unpacked(quint32(data.size()) + 1), Lzfse::Error);
}

TEST(Lzfse, TornDataIsRefused) {
    QByteArray data = block('-', 3, "abc") + compressed(sample().left(5000));
    QRandomGenerator random(11);
    // Tries each size up to 50, where the first headers lie, then steps that grow by a fiftieth.
    // Even a cut between blocks must fail, since the end mark is missing.
    for (qsizetype size = 0; size < data.size(); size += 1 + size / 50)
        EXPECT_THROW(Lzfse::decompress(data.left(size), 1 << 20), Lzfse::Error);
    // Whatever is in it, the decoder ends, within its bounds.
    for (int round = 0; round < 3000; ++round) {
        QByteArray torn = data;
        // Changes one to five bytes. About half of them fall among the first 700, so that headers
        // and tables are hit often and not just the long coded part.
        for (int i = random.bounded(1, 6); i-- > 0;)
            torn[qsizetype(random.bounded(int(random.bounded(2) ? 700 : torn.size())))] = char(random.bounded(256));
        try {
            EXPECT_LE(Lzfse::decompress(torn, 1 << 16).size(), 1 << 16);
        } catch (const Lzfse::Error&) {
        }
    }
    for (int round = 0; round < 3000; ++round) {
        QByteArray opcodes(200, 0);
        for (char& c : opcodes) c = char(random.bounded(256));
        // Eight literals come first, so that the random matches have something to copy from. The
        // string is in two parts because the escape would otherwise take the letters a to f as
        // further hex digits.
        opcodes.prepend("\xe8"
                        "abcdefgh");
        try {
            Lzfse::decompress(
                block('n', quint32(random.bounded(500)), number(quint32(opcodes.size())) + opcodes) + "bvx$", 1 << 16);
        } catch (const Lzfse::Error&) {
        }
    }
}

} // namespace
