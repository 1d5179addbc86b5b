#pragma once
#include <QByteArray>
#include <QFuture>
#include <deque>
#include <functional>
#include <memory>

using ByteSink = std::function<void(char* bytes, qsizetype size)>; // may change the bytes
// Fills the buffer as far as it can and returns how much that was; 0 at the end.
using ByteSource = std::function<qsizetype(char* buffer, qsizetype size)>;

// Compresses on all cores: the stream is a row of gzip members, which every reader takes for one.
class GzipWriter {
public:
    explicit GzipWriter(ByteSink sink) : m_sink(std::move(sink)) {}
    ~GzipWriter();
    void write(const char* bytes, qsizetype size);
    void finish();

private:
    void compressBlock();
    void passOn(qsizetype most); // until only that many blocks are under way

    ByteSink m_sink;
    QByteArray m_block;
    std::deque<QFuture<QByteArray>> m_running;
};

// Reads gzip, with its checksums, to the true end: a stream that was cut off or damaged throws VMDiskError.
class GzipReader {
public:
    explicit GzipReader(ByteSource source);
    ~GzipReader();
    qsizetype read(char* buffer, qsizetype size); // 0 at the end

private:
    struct State;
    std::unique_ptr<State> m_state;
};
