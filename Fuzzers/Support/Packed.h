/*
 * Builds small archives in memory with libarchive, so that fuzzers can make seeds without files on
 * the disk. Everything the writer emits goes through a callback that appends to one byte array.
 */
#pragma once
#include "Fuzzers/Support/Fuzzer.h"
#include <archive.h>
#include <archive_entry.h>

namespace Fuzzer {

// An archive of these files, in a format as libarchive names it. A name that ends in "/" is a folder's.
inline QByteArray packed(const char* format, const QList<std::pair<QByteArray, QByteArray>>& files,
                         const char* options = "") {
    QByteArray bytes;
    const auto append = [](archive*, void* bytes, const void* more, size_t size) {
        static_cast<QByteArray*>(bytes)->append(static_cast<const char*>(more), qsizetype(size));
        return la_ssize_t(size);
    };
    archive* const writer = archive_write_new();
    archive_write_set_format_by_name(writer, format);
    archive_write_set_options(writer, options);
    // Zero turns blocking off, so the output isn't padded to libarchive's usual blocks of 10240
    // bytes.
    archive_write_set_bytes_per_block(writer, 0);
    archive_write_open2(writer, &bytes, nullptr, append, nullptr, nullptr);
    for (const auto& [name, contents] : files) {
        archive_entry* const entry = archive_entry_new();
        archive_entry_copy_pathname(entry, name.constData());
        archive_entry_set_mode(entry, (name.endsWith('/') ? AE_IFDIR : AE_IFREG) | 0755);
        archive_entry_set_size(entry, contents.size());
        archive_write_header(writer, entry);
        archive_write_data(writer, contents.constData(), size_t(contents.size()));
        archive_entry_free(entry);
    }
    // Also closes the archive, which writes its end through the callback. The bytes are complete
    // only after this.
    archive_write_free(writer);
    return bytes;
}

} // namespace Fuzzer
