/*
 * Computes SHA-256 digests of files as hex text, either over the whole content in chunks or over
 * the size and a sample from each end. Both ways read through Input, which turns a failed open,
 * seek or read into an exception.
 */
#include "VexoKit/Host/VexoChecksum.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include <QFile>
#include <QtEndian>

namespace VexoChecksum {
namespace {

class Input {
public:
    explicit Input(const QString& path) : m_file(path) {
        if (!m_file.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) fail();
    }
    qint64 size() const { return m_file.size(); }
    void seek(qint64 offset) {
        if (!m_file.seek(offset)) fail();
    }
    // The view points into the caller's buffer and holds only until the next read. An empty one
    // means the end of the file.
    QByteArrayView read(QByteArray& buffer) {
        const qint64 size = m_file.read(buffer.data(), buffer.size());
        if (size < 0) fail();
        return {buffer.constData(), size};
    }

private:
    [[noreturn]] void fail() const { throw Platform::Files::Error(m_file); }
    QFile m_file;
};

} // namespace

QString sha256(const QString& path, qsizetype chunkSize) {
    Input input(path);
    Platform::Security::Sha256 hash;
    QByteArray buffer(chunkSize, Qt::Uninitialized);
    for (auto chunk = input.read(buffer); !chunk.isEmpty(); chunk = input.read(buffer)) hash.add(chunk);
    return QString::fromLatin1(hash.result().toHex());
}

QString partialFingerprint(const QString& path, qint64 sampleBytes) {
    Input input(path);
    Platform::Security::Sha256 hash;
    QByteArray buffer(std::min(sampleBytes, input.size()), Qt::Uninitialized);
    // A fixed byte order gives the same fingerprint on every machine.
    const qint64 size = qToLittleEndian(input.size());
    hash.add({reinterpret_cast<const char*>(&size), sizeof size});
    hash.add(input.read(buffer));
    // With samples of 64 bytes, a file of 100 adds bytes 36 to 99, overlapping the first sample.
    // In larger files the middle goes unread, so equal fingerprints do not prove equal content.
    if (sampleBytes < input.size()) {
        input.seek(input.size() - sampleBytes);
        hash.add(input.read(buffer));
    }
    return QString::fromLatin1(hash.result().toHex());
}

} // namespace VexoChecksum
