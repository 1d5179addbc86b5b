#pragma once
#include "Platform/Foundation/Json.h"

// Finds a file or folder again after it was renamed, or moved not too far within its file system.
struct FileBookmark {
    QString path;
    qint64 device = 0, inode = 0;
    qint64 birthNanoseconds = 0; // tells it from a later file with the same inode
    bool operator==(const FileBookmark&) const = default;
    static void fields(auto& f) {
        f.required("path", &FileBookmark::path);
        f.required("device", &FileBookmark::device);
        f.required("inode", &FileBookmark::inode);
        f.required("birthNanoseconds", &FileBookmark::birthNanoseconds);
    }

    static std::optional<FileBookmark> of(const QString& path);
    // As it is now: another one where it has moved or was replaced in its place. It may search for a moment.
    std::optional<FileBookmark> resolved() const;
};
