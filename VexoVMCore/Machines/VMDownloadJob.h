#pragma once
#include <QString>
#include <QUrl>
#include <QUuid>
#include <optional>

// One image on its way from the network.
struct VMDownloadJob {
    QUuid id;
    QString title;
    QUrl sourceURL;
    QString destinationPath;
    qint64 bytesWritten = 0;
    qint64 totalBytes = 0; // 0 or less: not known yet
    double speedBytesPerSec = 0;
    bool isPaused = false;
    bool isCompleted = false;
    bool isCancelled = false;
    std::optional<QString> errorMessage;
    bool operator==(const VMDownloadJob&) const = default;

    bool isInProgress() const { return !isPaused && !isCompleted && !isCancelled && !errorMessage; }
    double fractionCompleted() const;
};
