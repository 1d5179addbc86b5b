#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include <QTemporaryDir>
#include <cstring>
#include <fcntl.h>
#include <sys/mount.h>
#include <thread>

// A drive that takes everything, and says only when a file is closed that it had no room for it: as those in the
// network do. Only root can mount it.
class LateDrive {
public:
    LateDrive() {
        m_files.setFolders({{QStringLiteral("drive"), m_ground.path(), false}});
        m_device = Platform::Descriptor(::open("/dev/fuse", O_RDWR | O_CLOEXEC));
        const QByteArray options = "fd=" + QByteArray::number(m_device.get()) + ",rootmode=40000,user_id=0,group_id=0";
        m_isMounted = ::mount("late", m_place.path().toUtf8().constData(), "fuse", 0, options.constData()) == 0;
        if (m_isMounted) m_thread = std::thread([this] { serve(); });
    }
    ~LateDrive() {
        ::umount2(m_place.path().toUtf8().constData(), MNT_DETACH);
        if (m_thread.joinable()) m_thread.join();
    }
    QString path() const { return m_place.path() + QStringLiteral("/drive"); }
    explicit operator bool() const { return m_isMounted; }

private:
    void serve() {
        QByteArray bytes((1 << 20) + 8192, '\0');
        for (;;) {
            const ssize_t size = ::read(m_device.get(), bytes.data(), size_t(bytes.size()));
            if (size < 0 && (errno == EINTR || errno == ENOENT)) continue;
            if (size <= 0) return;
            fuse_in_header header;
            memcpy(&header, bytes.constData(), sizeof header);
            QByteArray reply = m_files.answer(QByteArrayView(bytes).first(size), bytes.size());
            if (header.opcode == FUSE_FLUSH) {
                const fuse_out_header full{.len = sizeof full, .error = -ENOSPC, .unique = header.unique};
                reply = QByteArray(reinterpret_cast<const char*>(&full), sizeof full);
            }
            if (!reply.isEmpty()) (void)!::write(m_device.get(), reply.constData(), size_t(reply.size()));
        }
    }

    QTemporaryDir m_ground, m_place;
    Platform::SharedFileSystem m_files;
    Platform::Descriptor m_device;
    std::thread m_thread;
    bool m_isMounted = false;
};
