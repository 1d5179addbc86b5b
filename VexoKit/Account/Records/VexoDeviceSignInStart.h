/*
 * Carries a device sign-in from the gateway's first answer, with the codes and the page to visit,
 * to the outcome of a single poll.
 */
#pragma once
#include "VexoKit/Account/GatewayAddress.h"

// The codes of a device sign-in (RFC 8628).
struct VexoDeviceSignInStart {
    QString deviceCode, userCode;
    QString verificationURI, verificationURIComplete; // the second has the code filled in
    qint64 expiresIn = 0, interval = 0;               // seconds
    bool operator==(const VexoDeviceSignInStart&) const = default;

    // The complete address spares the person typing the code. If it is no web address the plain
    // one is tried, and if neither is, there is no page to open.
    std::optional<QUrl> verificationPage() const {
        const auto complete = GatewayAddress::webURL(verificationURIComplete);
        return complete ? complete : GatewayAddress::webURL(verificationURI);
    }

    static void fields(auto& f) {
        using Self = VexoDeviceSignInStart;
        f.required("device_code", &Self::deviceCode);
        f.required("user_code", &Self::userCode);
        f.required("verification_uri", &Self::verificationURI);
        f.required("verification_uri_complete", &Self::verificationURIComplete);
        f.required("expires_in", &Self::expiresIn);
        f.required("interval", &Self::interval);
    }
};

// Pending and slowDown leave the sign-in open for another poll; the other kinds end it.
struct VexoDevicePollResult {
    enum class Kind { approved, pending, slowDown, denied, expired };
    Kind kind;
    QString token = {}; // once approved
    bool operator==(const VexoDevicePollResult&) const = default;
};
