#pragma once
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include <QFileInfo>
#include <fcntl.h>

// Files that the program itself has made, on a drive that was asked whether it answers, or to which
// Platform::GuestGround has led. What a person chose, or a machine's record names, is opened by GuestGround: a guest
// may have put a link there, and its drive may be silent. So whoever writes one of these says that it is neither.
namespace OwnFiles {

using File = QFile;
using New = Platform::NewFile;
using Platform::Files::contents;
using Platform::Files::read;
using Platform::Files::replace;

inline bool exists(const QString& path) { return QFileInfo::exists(path); }
inline Platform::Descriptor open(const QString& path, int flags) { // a new one is for its owner only
    return Platform::Descriptor(::open(QFile::encodeName(path).constData(), flags | O_CLOEXEC, 0600));
}

} // namespace OwnFiles
