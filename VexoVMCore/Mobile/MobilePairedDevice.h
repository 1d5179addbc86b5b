#pragma once
#include "Platform/Foundation/Json.h"

struct MobilePairedDevice {
    QUuid id;
    QString name, platform;
    QString tokenHashHex;                // the token itself is kept nowhere
    double pairedAt = 0, lastSeenAt = 0; // seconds since 2001, as the file has them
    bool operator==(const MobilePairedDevice&) const = default;

    QDateTime lastSeen() const { return QDateTime::fromMSecsSinceEpoch(978'307'200'000 + qint64(lastSeenAt * 1000)); }
    QString redactedTokenFingerprint() const { return tokenHashHex.left(8); }

    static void fields(auto& f) {
        using R = MobilePairedDevice;
        f.required("id", &R::id);
        f.required("name", &R::name);
        f.required("platform", &R::platform);
        f.required("tokenHashHex", &R::tokenHashHex);
        f.required("pairedAt", &R::pairedAt);
        f.required("lastSeenAt", &R::lastSeenAt);
    }
};
