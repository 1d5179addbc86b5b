#pragma once
#include <QString>
#include <optional>
#include <stop_token>

// What the Tor Project's service says of a request that reached it.
struct TorExitCheck {
    bool isTor = false;
    std::optional<QString> ip = {}; // nothing when there was no answer
    bool confirmsTor() const { return isTor && ip; }

    static inline const QString host = QStringLiteral("check.torproject.org");
    static inline const QString url = "https://" + host + "/api/ip";

    static TorExitCheck fromAnswer(const QByteArray& json);
    // Asks through a SOCKS port of this host, and waits for the answer: never on the main thread.
    static TorExitCheck through(quint16 socksPort, std::stop_token cancellation);
};
