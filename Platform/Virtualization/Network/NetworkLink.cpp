#include "Platform/Virtualization/Network/NetworkLink.h"
#include "Platform/Virtualization/Network/GuestWall.h"
#include "Platform/Virtualization/QemuProcess.h"
#include "Platform/Virtualization/VirtualMachineError.h"
#include <QCoroTimer>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

NetworkLink::NetworkLink(QemuProcess& process, Options options)
    : m_process(process)
    , m_options(std::move(options))
    , m_member(m_options.architecture, m_options.card, m_options.earlierAddress,
               m_options.card.bridge.isEmpty() ? [this](quint16 port) { return forward(port); }
                                               : GuestNetwork::Member::Forward())
    , m_watch(m_options.card.guestsMACAddress(), [this](const QString& address) { saw(address); }) {
    m_probation.setSingleShot(true);
    m_probation.setInterval(2s);
    m_probation.callOnTimeout([this] { take(m_candidate); });
}

QStringList NetworkLink::watchArguments() {
    return {u"-object"_s, u"filter-dump,id=watch,netdev=%1,queue=all,maxlen=600,file=/dev/fd/%2"_s.arg(m_options.name)
                              .arg(m_process.inherit(m_watch.writingEnd()))};
}

QString NetworkLink::origin() const {
    return m_options.card.bridge.isEmpty() ? m_member.origin() : QString(); // it has no part in this host's loopback
}

bool NetworkLink::isWalled() const { return !m_options.card.bridge.isEmpty() || GuestWall::standsIn(m_process.pid()); }

void NetworkLink::saw(const QString& address) {
    if (address == m_lost) return; // it sends from there until it has asked for a new one
    if (m_used.isEmpty()) take(address);
    if (address == m_used) {
        m_probation.stop();
        spawn(restWatch());
    } else if (!m_probation.isActive()) {
        // A guest may have several. The second counts once the first has fallen silent.
        m_candidate = address;
        m_probation.start();
    }
}

void NetworkLink::take(const QString& address) {
    m_used = address;
    m_member.setAddress(address);
    if (const auto callback = onAddress; callback && !m_member.address().isEmpty()) callback(m_member.address());
}

// Copying every packet would slow a busy guest down, so the watch takes samples.
QCoro::Task<> NetworkLink::restWatch() {
    if (std::exchange(m_watchRests, true)) co_return;
    const auto turn = [this](const char* status) { // fails only when the machine has ended
        return Failure::of(
            m_process.command(u"qom-set"_s, {{"path", "/objects/watch"}, {"property", "status"}, {"value", status}}));
    };
    co_await turn("off");
    co_await QCoro::sleepFor(1s);
    m_watchRests = false;
    co_await turn("on");
}

QCoro::Task<> NetworkLink::restore() {
    if (m_options.earlierAddress.isEmpty()) co_return;
    if (m_member.offeredAddress() == m_options.earlierAddress) co_return take(m_options.earlierAddress);
    // A guest asks for a new one when its cable was out for a moment.
    m_lost = m_options.earlierAddress;
    co_await setCable(false);
}

QCoro::Task<> NetworkLink::reconnect(bool stoodStillForLong) {
    // A bridge may lead to another network by now, or its router have given the address away.
    if (stoodStillForLong && !m_options.card.bridge.isEmpty()) co_await Failure::of(setCable(false));
    if (!m_isUnplugged) co_return;
    co_await QCoro::sleepFor(7s);                    // NetworkManager overlooks what lasts less than 6 s
    co_await Failure::of(setCable(true));            // it may have ended meanwhile
    if (!m_options.card.bridge.isEmpty()) co_return; // there its old address leads to the other machine
    // Not every guest asks anew. One that keeps its address is known to the host by another.
    co_await QCoro::sleepFor(10s);
    if (m_used.isEmpty()) take(std::exchange(m_lost, {}));
}

QCoro::Task<> NetworkLink::setCable(bool plugged) {
    m_isUnplugged = !plugged;
    co_await m_process.command(u"set_link"_s, {{"name", "card"}, {"up", plugged}});
}

QCoro::Task<quint16> NetworkLink::forward(quint16 port) {
    const auto known = [this, port] {
        const Way way = m_ways.value(port);
        return way.guest == m_used ? way.local : quint16(0);
    };
    if (const quint16 local = known()) co_return local;
    const auto turn = co_await m_turns.next();
    if (const quint16 local = known()) co_return local;

    const auto human = [this](const QString& line) {
        return m_process.command(u"human-monitor-command"_s, {{"command-line", line}});
    };
    const QString address = m_used;
    const quint16 earlier = m_ways.take(port).local;
    if (earlier) // it leads to where the guest no longer is, and programs remember it
        co_await human(u"hostfwd_remove %1 tcp:127.0.0.1:%2"_s.arg(m_options.name).arg(earlier));
    const QJsonValue refusal = co_await human(
        u"hostfwd_add %1 tcp:127.0.0.1:%2-%3:%4"_s.arg(m_options.name).arg(earlier).arg(address).arg(port));
    if (const QString text = refusal.toString().trimmed(); !text.isEmpty()) throw VirtualMachineError(text);
    const QJsonValue table = co_await human(u"info usernet"_s);
    for (const QString& line : table.toString().split(u'\n')) {
        // TCP[HOST_FORWARD]  10  127.0.0.1 44853  192.168.64.20 80  0 0
        const QStringList words = line.simplified().split(u' ');
        if (words.size() > 5 && words[0] == "TCP[HOST_FORWARD]"_L1 && words[4] == address && words[5].toUInt() == port)
            co_return m_ways.insert(port, {address, quint16(words[3].toUInt())})->local;
    }
    throw VirtualMachineError(translated("No way to port %1 of %2.").arg(port).arg(address));
}

} // namespace Platform
