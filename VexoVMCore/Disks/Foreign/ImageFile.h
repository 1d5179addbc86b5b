#pragma once
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include <QFile>
#include <QtEndian>

// A file that is read at places which its own, untrusted contents name. As for QEMU, zeros lie behind its end.
class ImageFile {
public:
    explicit ImageFile(const QString& path) : m_file(path) {
        if (!m_file.open(QIODevice::ReadOnly)) throw Platform::Files::Error(m_file);
        m_size = quint64(m_file.size());
    }

    bool holds(quint64 position, quint64 count) const { return position <= m_size && count <= m_size - position; }

    QByteArray bytes(quint64 position, qsizetype count) const {
        QByteArray bytes(count, 0);
        if (position < m_size && (!m_file.seek(qint64(position)) || m_file.read(bytes.data(), count) < 0))
            throw Platform::Files::Error(m_file);
        return bytes;
    }
    template<class T> T bigEndian(quint64 position) const {
        return qFromBigEndian<T>(bytes(position, sizeof(T)).constData());
    }
    template<class T> T littleEndian(quint64 position) const { return qbswap(bigEndian<T>(position)); }

private:
    mutable OwnFiles::File m_file;
    quint64 m_size = 0;
};
