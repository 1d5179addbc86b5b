#pragma once
#include <QFile>
#include <QTemporaryDir>
#include <sys/mount.h>

// A drive of a few megabytes, which can also be pulled and put back, empty. Only root can mount it.
class SmallDrive {
public:
    explicit SmallDrive(int megabytes, int files = 0) : m_megabytes(megabytes), m_files(files) { plugIn(); }
    ~SmallDrive() { pull(); }
    SmallDrive(const SmallDrive&) = delete;
    explicit operator bool() const { return m_isMounted; }
    QString path() const { return m_folder.path(); }

    void plugIn() {
        const QByteArray size =
            "size=" + QByteArray::number(m_megabytes) + "m,nr_inodes=" + QByteArray::number(m_files);
        m_isMounted = ::mount("small", QFile::encodeName(path()).constData(), "tmpfs", 0, size.constData()) == 0;
    }
    void pull() { // as desktops do with a drive that is gone
        if (std::exchange(m_isMounted, false)) ::umount2(QFile::encodeName(path()).constData(), MNT_DETACH);
    }

private:
    const int m_megabytes, m_files; // any number: 0
    const QTemporaryDir m_folder;
    bool m_isMounted = false;
};
