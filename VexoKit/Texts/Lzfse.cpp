/*
 * Unpacks LZFSE data into a byte array up to a given size. decompress() goes from block to block,
 * hands each to the decoder for its kind and checks that it yielded as many bytes as announced.
 * Input gives out bytes from the front, Output appends literals and repeats earlier output; both
 * check their bounds and throw, and the decoders rely on that. The blocks share one Output, so a
 * match can reach back into earlier blocks, while distances and decoder states start afresh in
 * each.
 */
#include "VexoKit/Texts/Lzfse.h"
#include <QtEndian>
#include <array>
#include <bit>
#include <span>

// A file is a row of blocks, each with a magic number of its own:
//
//   bvx-  bytes as they are
//   bvxn  opcodes, each with some literal bytes and a match (LZVN); for small data
//   bvx2  literals, and literal lengths, match lengths and distances, all coded by their frequencies (finite state
//         entropy); the coded bits are read from the end to the start
//   bvx$  the end
namespace Lzfse {
namespace {

using Bytes = std::span<const uchar>;

[[noreturn]] void damaged() { throw Error(QStringLiteral("The LZFSE data is damaged.")); }
void require(bool condition) {
    if (!condition) damaged();
}

class Input {
public:
    explicit Input(Bytes bytes) : m_bytes(bytes) {}
    Bytes take(size_t count) {
        // first() and subspan() are undefined beyond the end, so the check has to come before
        // them.
        require(count <= m_bytes.size());
        const Bytes taken = m_bytes.first(count);
        m_bytes = m_bytes.subspan(count);
        return taken;
    }
    template<class T> T number() { return qFromLittleEndian<T>(take(sizeof(T)).data()); }

private:
    Bytes m_bytes;
};

class Output {
public:
    explicit Output(qsizetype maximumSize) : m_maximumSize(maximumSize) {}
    void literals(Bytes bytes) {
        grow(bytes.size());
        m_bytes.append(reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size()));
    }
    // What lies `distance` bytes back, once more; it may run into what it has just written.
    void match(size_t distance, size_t length) {
        // Leaves before the distance is checked, because opcodes with literals alone may come
        // while the distance is still 0.
        if (length == 0) return;
        require(distance > 0 && distance <= size_t(m_bytes.size()));
        grow(length);
        // Goes byte by byte and looks at the size anew each time, so an overlap repeats itself:
        // after "ab", distance 2 and length 5 add "ababa".
        for (size_t i = 0; i < length; ++i) m_bytes.append(m_bytes.at(m_bytes.size() - qsizetype(distance)));
    }
    size_t size() const { return size_t(m_bytes.size()); }
    QByteArray take() { return std::move(m_bytes); }

private:
    void grow(size_t count) {
        // Compares with the room left instead of adding up, so a huge count can't overflow.
        if (count > size_t(m_maximumSize - m_bytes.size())) throw Error(QStringLiteral("The LZFSE data is too large."));
    }
    QByteArray m_bytes;
    const qsizetype m_maximumSize;
};

void decodeOpcodes(Input in, Output& out) {
    // Outlives the single opcode, since several forms reuse the last distance.
    size_t distance = 0;
    const auto copy = [&](size_t literals, size_t match) {
        out.literals(in.take(literals));
        out.match(distance, match);
    };
    for (;;) {
        const size_t opcode = in.number<quint8>();
        // The fields of the common form: 0x4a is 01 001 010 in bits, so 1 literal, a match of 1 +
        // 3 = 4 and low = 2. The forms with their own branches below split the opcode differently.
        const size_t literals = opcode >> 6, match = (opcode >> 3 & 7) + 3, low = opcode & 7;
        // Bytes after this opcode don't matter: `in` is this block's own copy.
        if (opcode == 0x06) return;
        if (opcode == 0x0e || opcode == 0x16) continue;
        if (opcode >= 0xf0) {
            // A match alone, at the last distance. 0xf1 to 0xff hold lengths 1 to 15; 0xf0 adds 16
            // to the next byte, for 16 to 271.
            copy(0, opcode == 0xf0 ? in.number<quint8>() + 16u : opcode & 15);
        } else if (opcode >= 0xe0) {
            copy(opcode == 0xe0 ? in.number<quint8>() + 16u : opcode & 15, 0);
        } else if (opcode >= 0xa0 && opcode < 0xc0) {
            // Here the match length has five bits, three from the opcode and two from this number,
            // which makes 3 to 34. The other 14 bits are the distance.
            const size_t more = in.number<quint16>();
            distance = more >> 2;
            copy(opcode >> 3 & 3, (low << 2 | (more & 3)) + 3);
        } else {
            // Refuses what has no meaning: 0x70 to 0x7f, 0xd0 to 0xdf, and reuse of the distance
            // without literals, such as 0x1e.
            require((opcode < 0x70 || opcode >= 0x80) && opcode < 0xd0 && !(literals == 0 && low == 6));
            // 7 announces a 16-bit distance and 6 keeps the last one; 0 to 5 are the bits above
            // the next byte.
            if (low == 7)
                distance = in.number<quint16>();
            else if (low != 6)
                distance = low << 8 | in.number<quint8>();
            copy(literals, match);
        }
    }
}

// A long number that is read from its highest bit down; its bytes are stored lowest first.
class Bits {
public:
    // In the last byte, -unused bits stay empty.
    Bits(Bytes bytes, int unused) : m_bytes(bytes), m_left(qint64(bytes.size()) * 8 + unused) { require(m_left >= 0); }
    quint32 take(int count) {
        // m_left is both what remains and the position. With 20 bits left, take(5) moves to bit
        // 15, which is bit 7 of byte 1.
        m_left -= count;
        require(m_left >= 0);
        quint64 window = 0;
        const size_t first = size_t(m_left / 8);
        // Five bytes hold 40 bits, so even 32 wanted bits fit above the up to 7 that are shifted
        // out.
        for (size_t i = 0; i < 5 && first + i < m_bytes.size(); ++i) window |= quint64(m_bytes[first + i]) << (8 * i);
        return quint32(window >> (m_left % 8) & ((quint64(1) << count) - 1));
    }

private:
    const Bytes m_bytes;
    qint64 m_left;
};

// What a decoder in a state yields, and how it gets to the next one.
struct State {
    quint8 symbol;
    quint8 bits;
    qint16 next;
};

template<size_t Count> class States {
public:
    explicit States(std::span<const quint16> frequencies) {
        size_t size = 0;
        for (size_t symbol = 0; symbol < frequencies.size(); ++symbol) {
            const size_t frequency = frequencies[symbol];
            // A larger sum would run past m_states. A smaller one is allowed and leaves states
            // that decode() refuses.
            require(frequency <= Count - size);
            // Together, the symbol's states lead to every state; each reads as many bits as it takes to choose one.
            for (size_t i = frequency; i < 2 * frequency; ++i) {
                // With Count 64 and frequency 3, i runs over 3, 4 and 5: 5 bits lead to states 32
                // to 63, 4 bits to 0 to 15, and 4 bits to 16 to 31.
                const int bits = std::countl_zero(i) - std::countl_zero(Count);
                m_states[size++] = {quint8(symbol), quint8(bits), qint16((i << bits) - Count)};
            }
        }
        m_size = size;
    }
    quint8 decode(size_t& state, Bits& bits) const {
        // The first state comes from the file as a 10-bit number and may lie beyond the table.
        require(state < m_size);
        const State& current = m_states[state];
        state = size_t(current.next) + bits.take(current.bits);
        return current.symbol;
    }

private:
    std::array<State, Count> m_states{};
    size_t m_size = 0;
};

// A length or distance is a symbol, which stands for a range, and the place in that range.
template<size_t Symbols> struct Ranges {
    std::array<quint8, Symbols> bits;
    std::array<quint32, Symbols> start{};
    constexpr explicit Ranges(std::array<quint8, Symbols> bits) : bits(bits) {
        // Each range begins where the one before ends, so the ranges have neither gaps nor
        // overlaps.
        for (size_t i = 1; i < Symbols; ++i) start[i] = start[i - 1] + (1u << bits[i - 1]);
    }
    quint32 value(quint8 symbol, Bits& in) const { return start[symbol] + in.take(bits[symbol]); }
};
// Symbols 0 to 15 are the lengths themselves; 16 covers 16 to 19, 17 covers 20 to 27, 18 covers 28
// to 59 and 19 covers 60 to 315.
constexpr Ranges<20> literalLengths({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 3, 5, 8});
constexpr Ranges<20> matchLengths({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 5, 8, 11});
constexpr Ranges<64> distances([] {
    std::array<quint8, 64> bits{};
    for (size_t i = 0; i < bits.size(); ++i) bits[i] = quint8(i / 4);
    return bits;
}());

// Small numbers take 2 to 5 bits, others 8 or 14.
std::array<quint16, 360> frequencyTables(Bytes bytes) {
    std::array<quint16, 360> frequencies{};
    // Leaves the tables without states, which suits just a block with neither literals nor
    // matches.
    if (bytes.empty()) return frequencies;
    quint32 bits = 0;
    int count = 0;
    size_t next = 0;
    for (quint16& frequency : frequencies) {
        // Refilling at 24 bits or fewer lets a whole byte fit into the 32, and leaves at least 25
        // for a code of up to 14 unless the input ends.
        for (; next < bytes.size() && count <= 24; count += 8) bits |= quint32(bytes[next++]) << count;
        int used = 0;
        const auto found = [&](int size, quint32 value) {
            used = size;
            frequency = quint16(value);
        };
        // The longest patterns come first, because the shorter tests would accept them too. The
        // codes cover 24 to 1047, 8 to 23, 4 to 7, 2 to 3 and 0 to 1, in this order.
        if ((bits & 15) == 15)
            found(14, 24 + (bits >> 4 & 1023));
        else if ((bits & 15) == 7)
            found(8, 8 + (bits >> 4 & 15));
        else if ((bits & 7) == 3)
            found(5, 4 + (bits >> 3 & 3));
        else if (bits & 1)
            found(3, 2 + (bits >> 2 & 1));
        else
            found(2, bits >> 1 & 1);
        require(used <= count);
        bits >>= used;
        count -= used;
    }
    // The table has to fill its bytes exactly, with less than a byte of padding.
    require(next == bytes.size() && count < 8);
    return frequencies;
}

void decodeEntropy(Input& in, Output& out) {
    // Braces evaluate from left to right, so the words are read in file order.
    const std::array fields{in.number<quint64>(), in.number<quint64>(), in.number<quint64>()};
    const auto field = [&](int word, int shift, int size) {
        return size_t(fields[word] >> shift & ((1ull << size) - 1));
    };
    const size_t literalCount = field(0, 0, 20), matchCount = field(0, 40, 20), headerSize = field(2, 0, 32);
    // 40000 is the size of the array below, and the four literal decoders take equal shares. The
    // header has 32 fixed bytes: magic, output size and three words; a smaller value would wrap in
    // the subtraction that follows.
    require(literalCount <= 40000 && literalCount % 4 == 0 && matchCount <= 10000 && headerSize >= 32);

    const auto frequencies = frequencyTables(in.take(headerSize - 32));
    // The 360 frequencies are 20 for literal lengths, 20 for match lengths, 64 for distances and
    // 256 for literals.
    const std::span all(frequencies);
    const States<64> literalLengthStates(all.subspan(0, 20)), matchLengthStates(all.subspan(20, 20));
    const States<256> distanceStates(all.subspan(40, 64));
    const States<1024> literalStates(all.subspan(104));

    std::array<uchar, 40000> literals;
    // The three-bit field less 7 gives 0 to -7, the form that Bits expects. These bytes lie before
    // those of the matches, so they have to be taken first.
    Bits literalBits(in.take(field(0, 20, 20)), int(field(0, 60, 3)) - 7);
    std::array states{field(1, 0, 10), field(1, 10, 10), field(1, 20, 10), field(1, 30, 10)};
    // Four states take turns on one row of bits, so the literals can be decoded in this order
    // alone.
    for (size_t i = 0; i < literalCount; ++i) literals[i] = literalStates.decode(states[i % 4], literalBits);

    Bits bits(in.take(field(1, 40, 20)), int(field(1, 60, 3)) - 7);
    size_t literalLengthState = field(2, 32, 10), matchLengthState = field(2, 42, 10), distanceState = field(2, 52, 10);
    Input rest(Bytes(literals).first(literalCount));
    size_t distance = 0;
    for (size_t i = 0; i < matchCount; ++i) {
        const auto value = [&](const auto& table, size_t& state, const auto& ranges) {
            // The state's bits come before those for the place in the range; swapping the two
            // would misread the rest.
            const quint8 symbol = table.decode(state, bits);
            return ranges.value(symbol, bits);
        };
        const size_t literalLength = value(literalLengthStates, literalLengthState, literalLengths);
        const size_t matchLength = value(matchLengthStates, matchLengthState, matchLengths);
        if (const size_t next = value(distanceStates, distanceState, distances)) distance = next; // 0: as before
        out.literals(rest.take(literalLength));
        out.match(distance, matchLength);
    }
}

} // namespace

QByteArray decompress(const QByteArray& data, qsizetype maximumSize) {
    Input in(Bytes(reinterpret_cast<const uchar*>(data.constData()), size_t(data.size())));
    Output out(maximumSize);
    for (;;) {
        const Bytes magic = in.take(4);
        require(std::equal(magic.begin(), magic.end() - 1, "bvx"));
        // The way out for intact data; without an end block, take(4) runs out of bytes and throws.
        if (magic[3] == '$') return out.take();
        // The announced size is that of the unpacked block, counted from what is already there.
        const size_t end = out.size() + in.number<quint32>();
        switch (magic[3]) {
        case '-': out.literals(in.take(end - out.size())); break;
        // The opcodes get an Input of just their own bytes, so they can't run on into the next
        // block.
        case 'n': decodeOpcodes(Input(in.take(in.number<quint32>())), out); break;
        case '2': decodeEntropy(in, out); break;
        default: damaged();
        }
        require(out.size() == end);
    }
}

} // namespace Lzfse
