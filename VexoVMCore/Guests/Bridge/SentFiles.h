#pragma once
#include <QHash>
#include <mutex>

// What a guest has sent and nobody has taken away since. Waits for the disk.
class SentFiles {
public:
    void add(const QString& path, qint64 size);
    // The more is there, the more room its guest leaves: it would else fill the drive, on which others run.
    qint64 reserve();

private:
    std::mutex m_mutex;
    QHash<QString, qint64> m_sizes;
    qint64 m_small = 0; // of small ones together: a guest may send millions
};
