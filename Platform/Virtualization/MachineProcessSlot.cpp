// The shared folders' slot, worked from outside. QEMU takes a device out only when the guest switches its slot off,
// which firmware never does and a hung guest no longer does. Its monitor can't write to a guest's registers; its
// "qtest" connection can.
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/MachineProcess.h"
#include "Platform/Virtualization/SocketPair.h"
#include <QCoroTimer>
#include <QDeadlineTimer>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// The register "Slot Control" of PCI Express, and its place in a root port of QEMU's.
namespace SlotControl {
enum { offset = 0x6c, interruptsEnabled = 0x20, lightOff = 0x300, powerOff = 0x400 };
}

// Once for a process: QEMU never quite lets go of such a connection.
QCoro::Task<> MachineProcess::connectToBus() {
    SocketPair sockets;
    co_await addSocket(u"bus"_s, sockets.theirs.get());
    co_await command(u"object-add"_s, {{"qom-type", "qtest"}, {"id", "bus"}, {"chardev", "bus"}, {"log", "none"}});
    m_bus = std::make_unique<QLocalSocket>();
    m_bus->setSocketDescriptor(sockets.ours.release());
}

// `request` gets the register's address for its %1. Returns the number that QEMU answers, if any.
QCoro::Task<int> MachineProcess::accessSlotControl(QString request) {
    const auto get = [this](const QString& path, const char* property) {
        return command(u"qom-get"_s, {{"path", path}, {"property", property}});
    };
    const bool isPC = m_configuration.architecture == GuestArchitecture::x86_64;
    const QString registers = isPC ? u"pcie-mmcfg-mmio[0]"_s : u"pcie-ecam[0]"_s;
    // A PC's firmware brings them into its memory, in its first moments.
    for (const QDeadlineTimer limit(30s); isPC && (co_await get(registers, "container")).toString().isEmpty();) {
        if (limit.hasExpired()) throw VirtualMachineError(translated("The guest's firmware doesn't start."));
        co_await QCoro::sleepFor(10ms);
    }
    const qint64 bus = (co_await get(registers, "addr")).toInteger();
    const qint64 function = (co_await get(u"/machine/peripheral/"_s + MachineArguments::shareSlot, "addr")).toInteger();

    if (!m_bus) co_await connectToBus();
    m_bus->write(request.arg(bus + (function << 12) + SlotControl::offset).toLatin1() + '\n');
    while (!m_bus->canReadLine())
        if (!co_await qCoro(*m_bus).waitForReadyRead(30s)) break;
    const QString reply = QString::fromLatin1(m_bus->readLine());
    if (!reply.startsWith(u"OK"_s))
        throw VirtualMachineError(translated("The slot of the shared folders doesn't answer."));
    co_return reply.mid(2).toInt(nullptr, 0);
}

QCoro::Task<bool> MachineProcess::isSlotAttended() {
    co_return co_await accessSlotControl(u"readw %1"_s) & SlotControl::interruptsEnabled;
}

QCoro::Task<> MachineProcess::switchSlotOff() {
    const int off = co_await accessSlotControl(u"readw %1"_s) | SlotControl::lightOff | SlotControl::powerOff;
    co_await accessSlotControl(u"writew %1 "_s + QString::number(off));
}

} // namespace Platform
