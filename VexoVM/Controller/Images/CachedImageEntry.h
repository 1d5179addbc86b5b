#pragma once
#include <QString>

// A file in the folder of installer and disk images.
struct CachedImageEntry {
    QString path;
    qint64 sizeBytes = 0;
    bool operator==(const CachedImageEntry&) const = default;

    QString id() const { return path; }
};
