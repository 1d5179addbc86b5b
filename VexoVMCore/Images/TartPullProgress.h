#pragma once
#include <QString>

struct TartPullProgress {
    QString reference;
    QString phase; // for people
    qint64 completedLayers = 0, totalLayers = 0;
    qint64 bytesDownloaded = 0, totalCompressedBytes = 0;
    bool operator==(const TartPullProgress&) const = default;
};
