#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/GuestOrigin.h"
#include "Platform/Network/TcpRelaySocket.h"
#include <QDateTime>
#include <QDir>
#include <QNetworkInterface>
#include <QSet>

namespace Platform::GuestNetwork {

using namespace Qt::StringLiterals;

// The network gives a guest with several cards' addresses up to fifteen more, all within the last byte.
static constexpr uint firstOffered = 16, offeredCount = 224;

namespace {
struct Subnet {
    QString prefix;
    int host;
    QString address(uint number) const { return prefix + QString::number(number); }
};
} // namespace

static Subnet subnet(GuestArchitecture architecture) {
    return architecture == GuestArchitecture::aarch64 ? Subnet{u"192.168.64."_s, 1} : Subnet{u"10.0.2."_s, 2};
}

std::optional<QString> hostAddress(GuestArchitecture architecture, const NetworkCard& card) {
    if (card.bridge.isEmpty()) return subnet(architecture).address(subnet(architecture).host);
    for (const QNetworkAddressEntry& entry : QNetworkInterface::interfaceFromName(card.bridge).addressEntries())
        if (entry.ip().protocol() == QAbstractSocket::IPv4Protocol) return entry.ip().toString();
    return {};
}

bool canBeAGuests(const QString& address) {
    const QHostAddress parsed(address);
    return parsed.protocol() == QAbstractSocket::IPv4Protocol && parsed.toString() == address && parsed.isGlobal();
}

static QList<Member*>& members() {
    static QList<Member*> list;
    return list;
}

std::optional<QUuid> machineAt(const QHostAddress& peer) {
    for (const Member* member : members()) {
        const QHostAddress from(member->m_forward ? member->m_origin : member->m_address);
        if (!from.isNull() && from == peer) return member->m_machine;
    }
    return {};
}

static QString placeOfLeases() { return Files::temporary() + u"/guest-leases"_s; }
static std::atomic<bool> mustWriteLeasesAgain = false;

QString leasesFile() {
    if (mustWriteLeasesAgain.exchange(false)) Member::writeLeases();
    QString file;
    survives([&] { file = placeOfLeases(); }); // addresses come to light without it too
    return file;
}

static QString nextOrigin() {
    static in_addr_t last = 0;
    last = last % (~GuestOrigin::mask - 1) + 1;
    return QHostAddress(GuestOrigin::network + last).toString();
}

Member::Member(GuestArchitecture architecture, const NetworkCard& card, const QString& earlierAddress, Forward forward)
    : m_origin(nextOrigin())
    , m_architecture(architecture)
    , m_machine(card.machine)
    , m_macAddress(card.usedMACAddress())
    , m_formerMACAddress(card.guestsMACAddress())
    , m_bridge(card.bridge)
    , m_forward(std::move(forward)) {
    m_offered = freeAddress(earlierAddress);
    members().append(this);
}

QString Member::freeAddress(const QString& preferred) const {
    QSet<QString> taken{QString()};
    for (const Member* other : members())
        if (other != this) taken << other->m_offered << other->m_address;
    if (preferred != m_offered) taken << m_offered; // so that it shows when the guest moves there after all
    if (m_forward && !preferred.startsWith(subnet(m_architecture).prefix)) taken << preferred; // a bridged machine's?
    QString address = preferred;
    const size_t start = qHash(m_macAddress, 0);
    for (uint i = 0; i < offeredCount && taken.contains(address); ++i)
        address = subnet(m_architecture).address(firstOffered + (start + i) % offeredCount);
    return address;
}

QString Member::networkOptions() const {
    if (!m_forward) return {}; // on a bridge others hand out the addresses
    const Subnet network = subnet(m_architecture);
    // A guest may have given itself an address that the network can't hand out.
    const uint number = m_offered.sliced(network.prefix.size()).toUInt();
    const bool canOffer = number >= firstOffered && number < firstOffered + offeredCount;
    const QString first = canOffer ? network.address(number) : freeAddress({});
    return u"net=%1/24,host=%2,dhcpstart=%3"_s.arg(network.address(0), network.address(network.host), first);
}

Member::~Member() {
    members().removeOne(this);
    if (!m_address.isEmpty()) writeLeases();
}

void Member::setAddress(const QString& address) {
    // A guest on a bridge can take this host's own, and would have it run what is meant for the guest.
    const bool isHosts = QNetworkInterface::allAddresses().contains(QHostAddress(address));
    m_address = m_forward ? freeAddress(address) : isHosts ? QString() : address;
    writeLeases();
}

void Member::writeLeases() {
    QString text;
    const QString expiry = QString::number(QDateTime::currentSecsSinceEpoch() + 86400, 16);
    for (const Member* member : members())
        if (!member->m_address.isEmpty())
            text += u"{\n\tip_address=%1\n\thw_address=1,%2\n\tlease=0x%3\n}\n"_s.arg(member->m_address,
                                                                                      member->m_macAddress, expiry);
    const bool hasPlace = survives([&] {
        const QString file = placeOfLeases();         // made before the queue, its folder outlives it
        static SerialQueue writer(u"guest leases"_s); // in order, and off the main thread
        writer.async([file, text] {
            if (!survives([&] { Files::replace(file, text.toUtf8()); })) mustWriteLeasesAgain = true;
        });
    });
    if (!hasPlace) mustWriteLeasesAgain = true;
}

QString cardOf(const QUuid& machine) {
    for (const Member* member : members())
        if (member->m_machine == machine)
            return member->m_formerMACAddress == member->m_macAddress
                       ? member->m_macAddress
                       : member->m_macAddress + u'|' + member->m_formerMACAddress; // until it boots anew
    return {};
}

// Others may be in the network behind it, unlike in a VPN or a network of containers.
static bool hasCable(const QString& card) {
    const QDir place(u"/sys/class/net/"_s + card);
    return place.exists(u"device"_s) || std::ranges::any_of(place.entryList({u"lower_*"_s}), [](const QString& lower) {
               return hasCable(lower.sliced(6)); // of a bridge, a VLAN or several cards in one
           });
}

// A guest can call itself by an address that only this host reaches, as in a VPN, and its forwards would lead everybody
// there. Only where the bridge has no address can another card be the way to its network, if that has a cable.
static bool liesBehind(const QString& bridge, const QHostAddress& address) {
    const Descriptor probe(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)); // it only looks up its way
    const SocketAddress there(address, 9);
    sockaddr_storage from{};
    socklen_t size = sizeof from;
    ::connect(probe.get(), there.get(), there.size());
    ::getsockname(probe.get(), reinterpret_cast<sockaddr*>(&from), &size);
    const QHostAddress source(reinterpret_cast<const sockaddr*>(&from));
    if (source == address) return false; // this host has got it since the guest took it
    bool isByCable = false, canTell = false;
    for (const QNetworkInterface& card : QNetworkInterface::allInterfaces())
        for (const QNetworkAddressEntry& own : card.addressEntries()) {
            const bool isBridges = card.name() == bridge;
            if (isBridges && (own.ip() == source || address.isInSubnet(own.ip(), own.prefixLength()))) return true;
            isByCable |= own.ip() == source && hasCable(card.name());
            canTell |= isBridges && own.ip().protocol() == QAbstractSocket::IPv4Protocol && !own.ip().isLinkLocal();
        }
    return isByCable && !canTell;
}

QCoro::Task<Endpoint> reach(QUuid machine, QString address, quint16 port) {
    for (const Member* member : members()) {
        if (member->m_machine != machine) continue;
        if (!member->m_forward && liesBehind(member->m_bridge, QHostAddress(address))) break;
        if (!member->m_forward) throw Error(translated("No way to port %1 of %2.").arg(port).arg(address));
        try {
            const quint16 local = co_await member->m_forward(port);
            co_return Endpoint{u"127.0.0.1"_s, local, cardOf(machine)};
        } catch (const OwnerGone&) {
            throw Error(translated("The virtual machine has ended."));
        }
    }
    co_return Endpoint{address, port, cardOf(machine)};
}

} // namespace Platform::GuestNetwork
