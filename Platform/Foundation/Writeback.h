#pragma once
#include <QtGlobal>
#include <fcntl.h>

namespace Platform {

// Sends a file's bytes on to the disk while it is being written, from front to back. So its end has little left to wait
// for, and a large file doesn't push everything else out of the host's memory.
class Writeback {
public:
    explicit Writeback(int descriptor, qint64 start = 0) : m_descriptor(descriptor), m_previous{start, start} {}

    void wrote(qint64 position, qint64 size) {
        m_unsent += size;
        if (m_unsent < (32 << 20)) return;
        const Range sent{m_previous.end, position + size};
        ::sync_file_range(m_descriptor, sent.start, sent.end - sent.start, SYNC_FILE_RANGE_WRITE);
        if (m_previous.end > m_previous.start) {
            const qint64 length = m_previous.end - m_previous.start;
            ::sync_file_range(m_descriptor, m_previous.start, length,
                              SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
            ::posix_fadvise(m_descriptor, m_previous.start, length, POSIX_FADV_DONTNEED);
        }
        m_previous = sent;
        m_unsent = 0;
    }

private:
    struct Range {
        qint64 start = 0, end = 0;
    };
    int m_descriptor;
    qint64 m_unsent = 0;
    Range m_previous;
};

} // namespace Platform
