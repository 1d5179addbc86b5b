#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QString>
#include <thread>

// The port on which guests ask for names. A datagram that is too short for a question ends Tor, and with it everybody's
// way out: so Tor itself answers at an address that no guest can guess, and gets only what is long enough.
class TorDnsPort {
public:
    // On this host's loopback, and nobody else's: the wanted one or the next free one. Throws Error without any.
    explicit TorDnsPort(quint16 wanted);
    ~TorDnsPort();
    TorDnsPort(const TorDnsPort&) = delete;
    TorDnsPort& operator=(const TorDnsPort&) = delete;

    quint16 port() const { return m_port; }
    const QString& torAddress() const { return m_torAddress; } // such as "127.1.2.3:4567"

private:
    quint16 m_port;
    QString m_torAddress;
    Platform::Descriptor m_guests, m_tor, m_end;
    std::thread m_thread; // of its own: whatever a guest floods it with slows down nothing else
};
