#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>

// The track of the suite's music player.
struct VexoSuiteMusicPlayerLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    QString title = {}, artist = {}, album = {}, qualityBadge = {};
    bool isPlaying = false;
    double elapsedSeconds = 0, durationSeconds = 0;
    double volume = 1; // 0 to 1
    bool operator==(const VexoSuiteMusicPlayerLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteMusicPlayerLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.required("title", &R::title);
        f.required("artist", &R::artist);
        f.required("album", &R::album);
        f.required("qualityBadge", &R::qualityBadge);
        f.required("isPlaying", &R::isPlaying);
        f.required("elapsedSeconds", &R::elapsedSeconds);
        f.required("durationSeconds", &R::durationSeconds);
        f.required("volume", &R::volume);
    }

    VexoSuiteMusicPlayerLiveStatus normalized() const;
    double progress() const;
};
