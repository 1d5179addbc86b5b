#include "VexoVMCore/Disks/Gzip.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include <QThread>
#include <QtConcurrent>
#include <libdeflate.h>
#include <zlib.h>

static constexpr qsizetype blockSize = 1 << 20;

static QByteArray compressed(const QByteArray& block) {
    const std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> compressor(
        libdeflate_alloc_compressor(1), libdeflate_free_compressor);
    if (!compressor) throw std::bad_alloc();
    QByteArray result(qsizetype(libdeflate_gzip_compress_bound(compressor.get(), size_t(block.size()))),
                      Qt::Uninitialized);
    result.truncate(qsizetype(libdeflate_gzip_compress(compressor.get(), block.constData(), size_t(block.size()),
                                                       result.data(), size_t(result.size()))));
    return result;
}

GzipWriter::~GzipWriter() {
    for (auto& block : m_running) block.waitForFinished();
}

void GzipWriter::write(const char* bytes, qsizetype size) {
    while (size > 0) {
        if (m_block.isEmpty()) m_block.reserve(blockSize);
        const qsizetype part = qMin(size, blockSize - m_block.size());
        m_block.append(bytes, part);
        bytes += part;
        size -= part;
        if (m_block.size() == blockSize) compressBlock();
    }
}

void GzipWriter::compressBlock() {
    static QThreadPool compressors; // not Qt's global pool: painting a window waits for that one
    m_running.push_back(QtConcurrent::run(&compressors, compressed, std::exchange(m_block, {})));
    passOn(2 * qMin(QThread::idealThreadCount(), 16));
}

void GzipWriter::passOn(qsizetype most) {
    while (qsizetype(m_running.size()) > most) {
        QByteArray block = m_running.front().takeResult();
        m_running.pop_front();
        m_sink(block.data(), block.size());
    }
}

void GzipWriter::finish() {
    compressBlock();
    passOn(0);
}

static VMDiskError invalidArchive() {
    return VMDiskError::conversionFailed(vexoText("Invalid tar.gz archive", "Geçersiz tar.gz arşivi"));
}

struct GzipReader::State {
    ByteSource source;
    z_stream stream{};
    QByteArray input = QByteArray(256 * 1024, Qt::Uninitialized);
    bool atMemberStart = true;

    // False at the end.
    bool fill() {
        if (stream.avail_in > 0) return true;
        stream.next_in = reinterpret_cast<Bytef*>(input.data());
        stream.avail_in = uInt(source(input.data(), input.size()));
        return stream.avail_in > 0;
    }

    // A tape or a pipe of fixed blocks fills the last one with zeros.
    void skipPadding() {
        for (; fill(); stream.avail_in = 0)
            if (std::any_of(stream.next_in, stream.next_in + stream.avail_in, std::identity())) throw invalidArchive();
    }
};

GzipReader::GzipReader(ByteSource source) : m_state(std::make_unique<State>()) {
    m_state->source = std::move(source);
    if (inflateInit2(&m_state->stream, 16 + MAX_WBITS) != Z_OK) throw std::bad_alloc();
}

GzipReader::~GzipReader() { inflateEnd(&m_state->stream); }

qsizetype GzipReader::read(char* buffer, qsizetype size) {
    z_stream& stream = m_state->stream;
    stream.next_out = reinterpret_cast<Bytef*>(buffer);
    stream.avail_out = uInt(size);
    while (stream.avail_out > 0) {
        if (!m_state->fill()) {
            if (m_state->atMemberStart) break;
            throw invalidArchive();
        }
        if (m_state->atMemberStart && *stream.next_in == 0) {
            m_state->skipPadding();
            break;
        }
        m_state->atMemberStart = false;
        const int result = inflate(&stream, Z_NO_FLUSH);
        if (result == Z_STREAM_END) {
            inflateReset(&stream);
            m_state->atMemberStart = true;
        } else if (result != Z_OK) {
            throw invalidArchive();
        }
    }
    return size - stream.avail_out;
}
