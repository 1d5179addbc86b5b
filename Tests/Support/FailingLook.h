#pragma once
#include <QFile>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// A drive in the network that is just coming back: it can't tell whether this file is there, and does all else. One
// file of a test program may include this.
struct FailingLook {
    explicit FailingLook(const QString& path) { file = QFile::encodeName(path); }
    ~FailingLook() { file.clear(); }
    FailingLook(const FailingLook&) = delete;
    static bool fails(const char* path) {
        if (file.isEmpty() || file != path) return false;
        errno = EIO;
        return true;
    }
    static inline QByteArray file;
};

// In place of the C library's.
extern "C" int stat(const char* path, struct stat* facts) noexcept {
    return FailingLook::fails(path) ? -1 : ::fstatat(AT_FDCWD, path, facts, 0);
}
extern "C" int statx(int folder, const char* path, int flags, unsigned wanted, struct statx* facts) noexcept {
    return FailingLook::fails(path) ? -1 : int(::syscall(SYS_statx, folder, path, flags, wanted, facts));
}
extern "C" int access(const char* path, int mode) noexcept {
    return FailingLook::fails(path) ? -1 : ::faccessat(AT_FDCWD, path, mode, 0);
}
