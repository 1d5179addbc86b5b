/*
 * Formats an image file in a temporary folder as Btrfs and keeps it mounted through a loop device
 * while the object lives; as a bool it tells whether that worked.
 */
#pragma once
#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

// A drive on which files can share their blocks. Only root can mount it.
class BtrfsDrive {
public:
    BtrfsDrive() {
        const QString image = m_folder.filePath(QStringLiteral("image"));
        m_isMounted = QFile(image).open(QFile::WriteOnly) && QFile::resize(image, 256 << 20) && QDir().mkdir(path()) &&
                      run({"mkfs.btrfs", "--quiet", image}) && run({"mount", "-o", "loop", image, path()});
    }
    // Unmounts before m_folder, destroyed after this body, removes the image and the mount point.
    ~BtrfsDrive() {
        if (m_isMounted) run({"umount", path()});
    }
    BtrfsDrive(const BtrfsDrive&) = delete;
    explicit operator bool() const { return m_isMounted; }
    QString path() const { return m_folder.filePath(QStringLiteral("drive")); }

    static bool run(const QStringList& command) { return QProcess::execute(command[0], command.mid(1)) == 0; }

private:
    const QTemporaryDir m_folder;
    bool m_isMounted = false;
};
