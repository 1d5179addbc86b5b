#pragma once
#include <QByteArray>
#include <functional>

// Unpacks the LZ4 stream of a disk layer as it comes, in bounded memory. With sizes of 32 bits, little-endian, it is:
//
//   "bv41" decoded size, encoded size, a block that may refer to the 64 KiB before it
//   "bv4-" size, bytes as they are
//   "bv4$" the end
//
// Throws OCIError for anything else.
class TartLayerDecoder {
public:
    using Output = std::function<void(QByteArrayView bytes)>;
    explicit TartLayerDecoder(Output output) : m_output(std::move(output)) {}

    void add(QByteArrayView bytes);
    void finish() const;

private:
    qsizetype decodeBlock(QByteArrayView input); // how much it took: nothing while the block isn't whole
    char* roomFor(qsizetype size);

    Output m_output;
    QByteArray m_pending;
    QByteArray m_window; // the latest output, up to m_decoded
    qsizetype m_decoded = 0;
    bool m_hasEnded = false;
};
