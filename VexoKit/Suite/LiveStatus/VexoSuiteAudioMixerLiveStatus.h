/*
 * Describes the mixer's state as a record that other programs can read: the master settings and a
 * list of channels. The fields functions tie members to JSON keys, and normalized() returns a copy
 * in range, which covers the channels as well.
 */
#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>

// One application's channel in the mixer.
struct VexoSuiteAudioMixerAppItem {
    QString id = {}, bundleID = {}, appName = {};
    bool isPlayingAudio = false, isMuted = false;
    double volume = 1; // 0 to 2
    // At least 0 after normalized(), with no upper limit.
    float rmsLevel = 0;
    bool operator==(const VexoSuiteAudioMixerAppItem&) const = default;
    // All keys are declared required, so a new one added the same way is missing from records
    // written earlier.
    static void fields(auto& f) {
        using R = VexoSuiteAudioMixerAppItem;
        f.required("id", &R::id);
        f.required("bundleID", &R::bundleID);
        f.required("appName", &R::appName);
        f.required("isPlayingAudio", &R::isPlayingAudio);
        f.required("isMuted", &R::isMuted);
        f.required("volume", &R::volume);
        f.required("rmsLevel", &R::rmsLevel);
    }

    VexoSuiteAudioMixerAppItem normalized() const;
};

// What the suite's audio mixer plays.
struct VexoSuiteAudioMixerLiveStatus {
    // Time and sender are filled in when the record is made, so a record kept and published again
    // later carries its old time.
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    double masterVolume = 1; // 0 to 1
    QString outputDeviceName = {};
    QList<VexoSuiteAudioMixerAppItem> channels = {};
    // Compares the timestamp too, so the same mixer state taken at two moments is unequal.
    bool operator==(const VexoSuiteAudioMixerLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteAudioMixerLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.required("masterVolume", &R::masterVolume);
        f.required("outputDeviceName", &R::outputDeviceName);
        f.required("channels", &R::channels);
    }

    VexoSuiteAudioMixerLiveStatus normalized() const;
    qint64 activePlayingCount() const;
    qint64 mutedCount() const;
};
