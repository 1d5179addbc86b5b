/*
 * Lists a folder lazily: nothing is opened, and no error thrown, before the caller starts to
 * iterate, so the descriptor must still be open then.
 */
#include "Platform/Foundation/NamesIn.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include <dirent.h>
#include <fcntl.h>
#include <memory>

namespace Platform {

[[noreturn]] static void failToList(int folder, int problem) {
    throw Files::Error(QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(folder)), systemError(problem));
}

QCoro::Generator<QByteArray> namesIn(int folder) {
    // Opening it anew gives a read position of its own; a duplicate would share the caller's.
    const QByteArray place = "/proc/self/fd/" + QByteArray::number(folder); // "." takes the right to enter it, too
    Descriptor listed(::open(place.constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(::fdopendir(listed.get()), ::closedir);
    if (!listing) failToList(folder, errno);
    // From here on closedir() closes the descriptor, which must not be closed twice.
    listed.release();
    while (true) {
        // readdir() returns null both at the end and on failure, and the caller's code between two
        // names may have set errno.
        errno = 0;
        const dirent* entry = ::readdir(listing.get());
        if (!entry && errno != 0) failToList(folder, errno);
        if (!entry) co_return;
        if (QByteArray name = entry->d_name; name != "." && name != "..") co_yield name;
    }
}

} // namespace Platform
