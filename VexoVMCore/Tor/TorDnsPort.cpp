#include "VexoVMCore/Tor/TorDnsPort.h"
#include "Platform/Foundation/Error.h"
#include "Platform/Security/Random.h"
#include "VexoVMCore/Tor/TorLogReader.h"
#include "VexoVMCore/Tor/VMTorGatewayStatus.h"
#include <QHash>
#include <QHostAddress>
#include <QtEndian>
#include <csignal>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>

using Platform::Descriptor;

static sockaddr_in loopbackAddress(quint32 address, quint16 port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(address)}, .sin_zero = {}};
}

static sockaddr* generic(sockaddr_in& address) { return reinterpret_cast<sockaddr*>(&address); }

static Descriptor datagramSocket() { return Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)); }

static void passQuestionsOn(int guests, int tor, int end) {
    struct Question {
        sockaddr_in asker;
        quint16 id;
    };
    constexpr ssize_t header = 12;
    QHash<quint16, Question> open; // by the number that Tor sees, as two askers may use the same
    quint16 last = 0;
    std::array<char, 65536> datagram;
    const auto exchangeID = [&](quint16 id) {
        const auto old = qFromUnaligned<quint16>(datagram.data());
        qToUnaligned(id, datagram.data());
        return old;
    };

    std::array<pollfd, 3> sockets{{{guests, POLLIN, 0}, {tor, POLLIN, 0}, {end, POLLIN, 0}}};
    while (::poll(sockets.data(), sockets.size(), -1) >= 0 && !sockets[2].revents) {
        Question question{};
        socklen_t size = sizeof question.asker;
        ssize_t length =
            ::recvfrom(guests, datagram.data(), datagram.size(), MSG_DONTWAIT, generic(question.asker), &size);
        if (length >= header) {
            question.id = exchangeID(++last);
            open.insert(last, question);
            ::send(tor, datagram.data(), size_t(length), MSG_DONTWAIT);
        }
        length = ::recv(tor, datagram.data(), datagram.size(), MSG_DONTWAIT);
        if (length < header) continue;
        question = open.take(exchangeID(0));
        exchangeID(question.id);
        ::sendto(guests, datagram.data(), size_t(length), MSG_DONTWAIT, generic(question.asker), sizeof question.asker);
    }
}

TorDnsPort::TorDnsPort(quint16 wanted)
    : m_port(wanted)
    , m_guests(datagramSocket())
    , m_tor(datagramSocket())
    , m_end(::eventfd(0, EFD_CLOEXEC)) {
    const auto open = [this] {
        sockaddr_in address = loopbackAddress(INADDR_LOOPBACK, m_port);
        return ::bind(m_guests.get(), generic(address), sizeof address) == 0;
    };
    while (!open()) {
        if (errno != EADDRINUSE || m_port == 65535 || m_port - wanted == TorPorts::tried)
            throw Platform::Error(TorLogReader::takenPort(QString::number(m_port), Platform::systemError(errno)));
        ++m_port;
    }

    const QByteArray random = Platform::Security::randomBytes(5);
    const quint32 address = 0x7f010000 | (qFromUnaligned<quint32>(random.constData()) & 0x7fffff);
    const quint16 hiddenPort = quint16(10'000 + qFromUnaligned<quint16>(random.constData() + 3) % 20'000);
    sockaddr_in hidden = loopbackAddress(address, hiddenPort);
    ::connect(m_tor.get(), generic(hidden), sizeof hidden); // from now on it hears nobody else
    m_torAddress = QHostAddress(address).toString() + u':' + QString::number(hiddenPort);

    m_thread = std::thread([guests = m_guests.get(), tor = m_tor.get(), end = m_end.get()] {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        passQuestionsOn(guests, tor, end);
    });
}

TorDnsPort::~TorDnsPort() {
    ::eventfd_write(m_end.get(), 1);
    m_thread.join();
}
