/*
 * Compresses data into LZFSE blocks for the decoder's tests. compressed() looks for repeats by
 * their first four bytes and collects literals and matches until a block is full. entropyBlock()
 * then sorts the values into symbols, scales their frequencies and codes them with finite state
 * tables. The coding runs from the last symbol to the first, because the decoder starts from the
 * states that the header holds and reads the bits from their end.
 */
#pragma once
#include <QHash>
#include <QtEndian>
#include <numeric>

// Makes what the decoder reads.
namespace LzfseEncoder {

using Frequencies = std::vector<size_t>;

template<class T> QByteArray number(T value) {
    QByteArray bytes(sizeof(T), 0);
    qToLittleEndian(value, bytes.data());
    return bytes;
}
// The size is that of the unpacked data, not of `rest`.
inline QByteArray block(char kind, quint32 size, const QByteArray& rest) {
    return "bvx" + QByteArray(1, kind) + number(size) + rest;
}

// Writes what the decoder reads, from its end to its start.
struct BitWriter {
    QByteArray bytes;
    int count = 0;
    // Lowest bit first; a new byte begins whenever the count reaches a multiple of eight.
    void put(quint32 value, int bits) {
        for (int i = 0; i < bits; ++i, ++count) {
            if (count % 8 == 0) bytes.append('\0');
            if (value >> i & 1) bytes[count / 8] = char(bytes[count / 8] | 1 << (count % 8));
        }
    }
    // Seven less the free bits of the last byte, as the header wants it: 3 bits in one byte give 7
    // + 3 - 8 = 2, a full byte gives 7. So it fits into three bits.
    quint64 unused() const { return quint64(7 + count - bytes.size() * 8); }
};

// Scales the counts to a sum of at most `states`. A symbol that occurs keeps at least 1, or it
// would have no state to be coded with. That can push the sum too high, and the largest then gives
// way; it cannot fall to 0, since the callers have fewer kinds than states.
inline Frequencies frequencies(const std::vector<size_t>& symbols, size_t kinds, size_t states) {
    Frequencies counts(kinds), scaled(kinds);
    for (const size_t symbol : symbols) ++counts[symbol];
    for (size_t i = 0; i < kinds; ++i)
        if (counts[i]) scaled[i] = std::max<size_t>(1, counts[i] * states / symbols.size());
    while (std::accumulate(scaled.begin(), scaled.end(), size_t(0)) > states)
        --*std::max_element(scaled.begin(), scaled.end());
    return scaled;
}

// The state before `next` that yields the symbol; writes the bits that lead from it to `next`.
inline size_t before(const Frequencies& table, size_t states, size_t symbol, size_t next, BitWriter& out) {
    // States are numbered symbol by symbol, so those of the lower symbols come first.
    const size_t first = std::accumulate(table.begin(), table.begin() + symbol, size_t(0));
    for (size_t i = 0; i < table[symbol]; ++i) {
        int bits = 0;
        while ((table[symbol] + i) << (bits + 1) < 2 * states) ++bits;
        // The ranges of a symbol's states together cover every `next` once. With frequency 3 of 64
        // states they are 32 to 63 with 5 bits, 0 to 15 and 16 to 31 with 4 bits each. For next =
        // 40 the first state is taken and 8 is written in 5 bits.
        const size_t start = ((table[symbol] + i) << bits) - states;
        if (next < start || next >= start + (size_t(1) << bits)) continue;
        out.put(quint32(next - start), bits);
        return first + i;
    }
    // Reached when the symbol has frequency 0, as the loop then has nothing to try.
    throw std::logic_error("no such state");
}

struct Range {
    size_t symbol, offset;
    int bits;
};
// Finds the symbol whose span holds the value. With the literal counts' table, 21 is symbol 17,
// which starts at 20, with offset 1 in 3 bits. The value must lie within the table, for the loop
// has no other end.
inline Range range(size_t value, const std::vector<int>& bits) {
    size_t start = 0;
    for (size_t i = 0;; start += size_t(1) << bits[i++])
        if (value < start + (size_t(1) << bits[i])) return {i, value - start, bits[i]};
}

// Copies `length` bytes from `distance` back after that many literals. Distance 0 repeats the one
// before.
struct Match {
    size_t literals, length, distance;
};

// Four states take turns at the literals, so their number is padded to a multiple of four. The
// matches do not count the padding.
inline QByteArray entropyBlock(QByteArray literals, const std::vector<Match>& matches, quint32 size) {
    while (literals.size() % 4) literals.append('\0');
    const std::vector<int> lengthBits{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 3, 5, 8};
    const std::vector<int> matchBits{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 5, 8, 11};
    std::vector<int> distanceBits;
    for (int i = 0; i < 64; ++i) distanceBits.push_back(i / 4);

    std::vector<size_t> symbols[4];
    for (const char c : literals) symbols[3].push_back(uchar(c));
    for (const auto& m : matches) {
        symbols[0].push_back(range(m.literals, lengthBits).symbol);
        symbols[1].push_back(range(m.length, matchBits).symbol);
        symbols[2].push_back(range(m.distance, distanceBits).symbol);
    }
    const Frequencies l = frequencies(symbols[0], 20, 64), m = frequencies(symbols[1], 20, 64),
                      d = frequencies(symbols[2], 64, 256), c = frequencies(symbols[3], 256, 1024);

    BitWriter tables;
    // The low bits tell how long a code is: 0, 01, 011, 0111 and 1111 stand for 2, 3, 5, 8 and 14
    // bits. A frequency of 9 becomes 1 << 4 | 7 = 23 in 8 bits.
    for (const Frequencies* table : {&l, &m, &d, &c})
        for (const size_t f : *table) {
            if (f < 2)
                tables.put(quint32(f << 1), 2);
            else if (f < 4)
                tables.put(quint32((f - 2) << 2 | 1), 3);
            else if (f < 8)
                tables.put(quint32((f - 4) << 3 | 3), 5);
            else if (f < 24)
                tables.put(quint32((f - 8) << 4 | 7), 8);
            else
                tables.put(quint32((f - 24) << 4 | 15), 14);
        }

    BitWriter literalBits, bits;
    quint64 states[4]{}, ls = 0, ms = 0, ds = 0;
    for (qsizetype i = literals.size(); i-- > 0;)
        states[i % 4] = before(c, 1024, uchar(literals[i]), states[i % 4], literalBits);
    // Eight zero bytes ahead of the codes, as room for a decoder that loads whole words. A single
    // call could not write them, since the value has only 32 bits.
    bits.put(0, 32);
    bits.put(0, 32);
    for (size_t i = matches.size(); i-- > 0;) {
        const auto put = [&](const Frequencies& table, size_t count, quint64& state, Range r) {
            // The offset goes before the state bits, and distance before length before literals,
            // because the decoder meets all of it in reverse.
            bits.put(quint32(r.offset), r.bits);
            state = before(table, count, r.symbol, state, bits);
        };
        put(d, 256, ds, range(matches[i].distance, distanceBits));
        put(m, 64, ms, range(matches[i].length, matchBits));
        put(l, 64, ls, range(matches[i].literals, lengthBits));
    }
    // Counts and byte sizes have 20 bits each, states 10. The 32 is the fixed part of the header:
    // 4 bytes of magic, 4 of size and three fields of 8.
    const quint64 fields[]{quint64(literals.size()) | quint64(literalBits.bytes.size()) << 20 |
                               quint64(matches.size()) << 40 | literalBits.unused() << 60,
                           states[0] | states[1] << 10 | states[2] << 20 | states[3] << 30 |
                               quint64(bits.bytes.size()) << 40 | bits.unused() << 60,
                           quint64(32 + tables.bytes.size()) | ls << 32 | ms << 42 | ds << 52};
    return block('2', size,
                 number(fields[0]) + number(fields[1]) + number(fields[2]) + tables.bytes + literalBits.bytes +
                     bits.bytes);
}

inline QByteArray compressed(const QByteArray& data) {
    QByteArray out, literals;
    std::vector<Match> matches;
    qsizetype blockStart = 0, literalStart = 0;
    QHash<QByteArray, qsizetype> seen;
    const auto flush = [&](qsizetype end) {
        if (end > blockStart) out += entropyBlock(literals, matches, quint32(end - blockStart));
        blockStart = end;
        literals.clear();
        matches.clear();
    };
    const auto emitMatch = [&](qsizetype at, size_t length, size_t distance) {
        literals += data.mid(literalStart, at - literalStart);
        matches.push_back({size_t(at - literalStart), length, distance});
        literalStart = at + qsizetype(length);
        // Checked after whole matches only, so none is split between blocks. One match adds at
        // most 315 literals, which keeps both counts well within their 20 bits.
        if (literals.size() > 39000 || matches.size() > 9000) flush(literalStart);
    };
    for (qsizetype i = 0; i < data.size();) {
        const QByteArray key = data.mid(i, 4);
        const qsizetype at = key.size() == 4 ? seen.value(key, -1) : -1;
        // The distance table ends at 262139, so older places are out of reach. Fewer than four
        // bytes at the end are never looked up.
        if (at < 0 || i - at > 262000) {
            seen.insert(key, i++);
            // 315 is the largest literal count in the table (16 + 4 + 8 + 32 + 256 values from 0).
            // A match of length 0 carries longer runs.
            if (i - literalStart == 315) emitMatch(i, 0, 1);
            continue;
        }
        qsizetype length = 4;
        while (length < 2359 && i + length < data.size() && data[at + length] == data[i + length]) ++length;
        // Looks only within the current block; after a flush the distance is written out. Three
        // matches at distance 7 are stored as 7, 0, 7.
        const bool asBefore = !matches.empty() && matches.back().distance == size_t(i - at);
        emitMatch(i, size_t(length), asBefore ? 0 : size_t(i - at));
        seen.insert(key, i);
        // emitMatch() has moved literalStart behind the match, which is where the search goes on.
        i = literalStart;
    }
    if (literalStart < data.size()) emitMatch(data.size(), 0, 1);
    flush(data.size());
    return out + "bvx$";
}

} // namespace LzfseEncoder
