#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QDir>
#include <QTemporaryDir>
#include <fcntl.h>
#include <sys/mount.h>

// A drive in the network whose other side has gone: whoever reads it waits, until this ends. Only root can mount it.
class SilentDrive {
public:
    explicit SilentDrive(const QString& place = QDir::tempPath()) : m_folder(place + QStringLiteral("/silent-XXXXXX")) {
        const QByteArray options = "fd=" + QByteArray::number(m_device.get()) + ",rootmode=40000,user_id=0,group_id=0";
        m_isMounted = ::mount("silent", QFile::encodeName(path()).constData(), "fuse", 0, options.constData()) == 0;
    }
    ~SilentDrive() {
        m_device = {}; // those who wait get an error
        if (m_isMounted) ::umount2(QFile::encodeName(path()).constData(), MNT_DETACH);
    }
    SilentDrive(const SilentDrive&) = delete;
    explicit operator bool() const { return m_isMounted; }
    QString path() const { return m_folder.path(); }

private:
    const QTemporaryDir m_folder;
    Platform::Descriptor m_device{::open("/dev/fuse", O_RDWR | O_CLOEXEC)};
    bool m_isMounted = false;
};
