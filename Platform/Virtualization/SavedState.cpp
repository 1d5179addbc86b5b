#include "Platform/Virtualization/SavedState.h"
#include "Platform/Foundation/Json.h"
#include <QFile>
#include <QFileInfo>
#include <fcntl.h>
#include <unistd.h>

namespace Platform {

using namespace Qt::StringLiterals;

static constexpr QByteArrayView magic = "machine memory 1\n";
static constexpr qsizetype longestDescription = 1 << 20;

[[noreturn]] static void fail(const QString& path) { throw Error(path + u": "_s + qt_error_string(errno)); }

SavedState SavedState::read(const QString& path, Descriptor& memory) {
    memory = Descriptor(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (!memory) fail(path);
    QByteArray start(longestDescription, Qt::Uninitialized);
    const ssize_t count = ::pread(memory.get(), start.data(), size_t(start.size()), 0);
    if (count < 0) fail(path);
    start.truncate(count);
    const qsizetype end = start.indexOf('\n', magic.size());
    if (!start.startsWith(magic) || end < 0) throw Error(path + u": no saved memory"_s);
    ::lseek(memory.get(), end + 1, SEEK_SET);
    return Json::read<SavedState>(start.mid(magic.size(), end - magic.size()));
}

SavedState::Writer::Writer(const QString& path, const SavedState& state)
    : m_path(path)
    , m_partial(path + u".partial"_s) {
    ::unlink(QFile::encodeName(m_partial).constData());
    // The memory holds the guest's secrets.
    m_file = Descriptor(::open(QFile::encodeName(m_partial).constData(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!m_file) fail(m_partial);
    const QByteArray start = magic.toByteArray() + Json::write(state, {.pretty = false}) + '\n';
    if (::write(m_file.get(), start.constData(), size_t(start.size())) != start.size()) fail(m_partial);
}

SavedState::Writer::~Writer() {
    if (!m_partial.isEmpty()) ::unlink(QFile::encodeName(m_partial).constData());
}

void SavedState::Writer::commit() {
    if (::fsync(m_file.get()) != 0) fail(m_partial);
    if (::rename(QFile::encodeName(m_partial).constData(), QFile::encodeName(m_path).constData()) != 0) fail(m_path);
    m_partial.clear();
    const Descriptor folder(
        ::open(QFile::encodeName(QFileInfo(m_path).path()).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder) ::fsync(folder.get());
}

} // namespace Platform
