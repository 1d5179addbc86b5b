/*
 * Turns packets recorded into a pipe into IPv4 addresses of the guest with the given MAC address.
 * read() gathers bytes, skips the file header once and cuts out whole frames; examine() looks for
 * an address in what the guest sent or in a DHCP server's answer to it. An accepted address goes
 * to the callback, repeats included, and sets m_network, by which later frames are judged.
 */
#include "Platform/Virtualization/Network/AddressWatch.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include <QHostAddress>
#include <QtEndian>
#include <fcntl.h>
#include <unistd.h>

namespace Platform {

AddressWatch::AddressWatch(const QString& macAddress, std::function<void(const QString&)> found)
    : m_macAddress(QByteArray::fromHex(macAddress.toLatin1()))
    , m_found(std::move(found)) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw Error(systemError(errno));
    m_read = Descriptor(ends[0]);
    m_write = Descriptor(ends[1]);
    ::fcntl(m_read.get(), F_SETFL, O_NONBLOCK);
    m_readable = std::make_unique<QSocketNotifier>(m_read.get(), QSocketNotifier::Read);
    QObject::connect(m_readable.get(), &QSocketNotifier::activated, m_readable.get(), [this] { read(); });
}

static QString networkOf(const QString& address) { return address.section(u'.', 0, 2); }

void AddressWatch::read() {
    char buffer[65536];
    const ssize_t count = ::read(m_read.get(), buffer, sizeof buffer);
    // Zero is the end of the stream, which would wake the notifier without end; after a negative
    // count, as when nothing is there yet, it stays on.
    if (count <= 0) return m_readable->setEnabled(count < 0);
    m_bytes.append(buffer, count);
    constexpr qsizetype fileHeader = 24, packetHeader = 16;
    if (!m_headerRead) {
        if (m_bytes.size() < fileHeader) return;
        m_bytes.remove(0, fileHeader);
        m_headerRead = true;
    }
    while (m_bytes.size() >= packetHeader) {
        // The number of bytes recorded: if it is 42, nothing is taken out until 58 have gathered.
        const auto length = qFromUnaligned<quint32>(m_bytes.constData() + 8);
        if (m_bytes.size() - packetHeader < qsizetype(length)) return;
        const QByteArray frame = m_bytes.mid(packetHeader, length);
        m_bytes.remove(0, packetHeader + length);
        // On a bridge QEMU records a header of its own before each frame.
        for (const qsizetype ownHeader : {0, 10, 12}) {
            // A frame shorter than the header to skip becomes an empty view, which examine() turns
            // down.
            const QString address = examine(QByteArrayView(frame).sliced(std::min(ownHeader, frame.size())));
            if (!GuestNetwork::canBeAGuests(address)) continue;
            m_network = networkOf(address);
            m_found(address);
            break;
        }
    }
}

// The server's answer to a request for an address, behind the headers of Ethernet, IP and UDP.
static bool grantsAddress(QByteArrayView reply, QByteArrayView macAddress) {
    constexpr qsizetype card = 28, options = 240;
    constexpr char typeOption = 53, acknowledged = 5, padding = 0, end = char(255);
    if (reply.size() < options || reply[0] != 2 || reply.sliced(card, 6) != macAddress) return false;
    for (qsizetype i = options; i + 2 < reply.size() && reply[i] != end;) {
        if (reply[i] == typeOption) return reply[i + 2] == acknowledged;
        // Padding has no length byte. Another option of length 4 at 240 leads to 246; without
        // quint8, a length over 127 could step backwards.
        i += reply[i] == padding ? 1 : 2 + quint8(reply[i + 1]);
    }
    return false;
}

QString AddressWatch::examine(QByteArrayView frame) const {
    constexpr quint16 ipv4 = 0x0800, arp = 0x0806, replyPorts[] = {67, 68};
    const auto number = [&](qsizetype offset) { return qFromBigEndian<quint16>(frame.data() + offset); };
    const auto address = [&](qsizetype offset) { return QHostAddress(qFromBigEndian<quint32>(frame.data() + offset)); };
    // 14 bytes of Ethernet and 28 of ARP, or of IP and UDP, so the fixed offsets up to there lie
    // inside the frame.
    if (frame.size() < 42 || (number(12) != ipv4 && number(12) != arp)) return {};
    if (frame.sliced(6, 6) == m_macAddress) { // one of its own, which it may send without an address yet
        const QHostAddress sender = address(number(12) == ipv4 ? 26 : 28);
        // A guest that routes for others sends in their names, but never asks for its neighbours in them.
        const bool isRouted = number(12) == ipv4 && !m_network.isEmpty() && networkOf(sender.toString()) != m_network;
        return isRouted ? QString() : sender.toString();
    }
    // 0x45 means an IP header of exactly 20 bytes; a longer one would shift the ports.
    const bool isReply =
        number(12) == ipv4 && frame[14] == 0x45 && number(34) == replyPorts[0] && number(36) == replyPorts[1];
    return isReply && grantsAddress(frame.sliced(42), m_macAddress) ? address(42 + 16).toString() : QString();
}

} // namespace Platform
