#include "Platform/Virtualization/MachineConfiguration.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/RuntimeFolder.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include <QDir>
#include <QFile>
#include <QLocalSocket>
#include <QRegularExpression>
#include <QThread>
#include <fcntl.h>
#include <linux/io_uring.h>
#include <linux/kvm.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

namespace Platform {

using namespace Qt::StringLiterals;

static QString usableMACAddress(const QString& macAddress) {
    // The lowest bit of the first byte marks a group of cards, and zeros are every computer's loopback.
    static const QRegularExpression single(u"^(?!00(:00){5})[0-9a-f][02468ace](:[0-9a-f]{2}){5}$"_s);
    const QString mac = macAddress.trimmed().toLower();
    return single.match(mac).hasMatch() ? mac : u"52:54:00:12:34:56"_s;
}

QString NetworkCard::usedMACAddress() const { return usableMACAddress(macAddress); }

QString NetworkCard::guestsMACAddress() const {
    return usableMACAddress(formerMACAddress.isEmpty() ? macAddress : formerMACAddress);
}

namespace MachineLimits {

int maximumProcessors() { return QThread::idealThreadCount(); }

qint64 maximumMemory() { return qint64(::sysconf(_SC_PHYS_PAGES)) * ::sysconf(_SC_PAGESIZE); }

Acceleration acceleration(GuestArchitecture architecture) {
#if defined(__aarch64__)
    if (architecture != GuestArchitecture::aarch64) return Acceleration::none;
#elif defined(__x86_64__)
    if (architecture != GuestArchitecture::x86_64) return Acceleration::none;
    // Inside some hosted machines /dev/kvm opens, yet has no processor support to build on and runs no usual guest.
    static const bool capable = [] {
        const QByteArray processor = Files::contents(u"/proc/cpuinfo"_s);
        return processor.contains(" vmx ") || processor.contains(" svm ");
    }();
    if (!capable) return Acceleration::none;
#else
    return Acceleration::none;
#endif
    const Descriptor kvm(::open("/dev/kvm", O_RDWR | O_CLOEXEC));
    if (!kvm) return errno == EACCES || errno == EPERM ? Acceleration::denied : Acceleration::none;
    // Only a machine takes the processor's support, and finds out whether another hypervisor has it.
    // An Apple M1 has fewer bits for addresses than an ARM64 machine gets unless told.
    const int addressBits = qMax(0, ::ioctl(kvm.get(), KVM_CHECK_EXTENSION, KVM_CAP_ARM_VM_IPA_SIZE)); // 0 on a PC
    if (Descriptor(::ioctl(kvm.get(), KVM_CREATE_VM, addressBits))) return Acceleration::available;
    return errno == EBUSY ? Acceleration::busy : Acceleration::none;
}

bool supportsNestedVirtualization(GuestArchitecture architecture, Acceleration acceleration) {
    if (acceleration != Acceleration::available) return true; // an emulated processor has it
    for (const auto& module : {u"kvm_intel"_s, u"kvm_amd"_s}) {
        const QByteArray nested = Files::contents(u"/sys/module/%1/parameters/nested"_s.arg(module)).trimmed();
        if (nested == "1" || nested == "Y") return true;
    }
    return false;
}

// Containers and careful administrators forbid it, and QEMU 7 wouldn't start then. Before Linux 5.12 it took memory
// that a user has little of.
static bool hasIOUring() {
    constexpr int asMuchAsQEMU = 128;
    io_uring_params facts{};
    const Descriptor tried(int(::syscall(SYS_io_uring_setup, asMuchAsQEMU, &facts)));
    return tried && facts.features & IORING_FEAT_NATIVE_WORKERS;
}

// QEMU 7 waits for ever for the rest of what was read in part: at the end of an image that ends within a sector, and
// maybe on a drive in the network.
bool takesIOUring(const QString& image) {
    const QByteArray path = QFile::encodeName(image);
    struct stat info {};
    struct statfs drive {};
    if (::stat(path.constData(), &info) != 0 || ::statfs(path.constData(), &drive) != 0) return false;
    const bool isLocal = QList<qint64>{EXT4_SUPER_MAGIC, BTRFS_SUPER_MAGIC, XFS_SUPER_MAGIC}.contains(drive.f_type);
    return isLocal && info.st_size % 512 == 0 && hasIOUring();
}

} // namespace MachineLimits

QString HostSound::driver() {
    QString server = qEnvironmentVariable("PULSE_SERVER");
    if (server.startsWith(QStringLiteral("unix:"))) server.remove(0, 5);
    if (server.isEmpty()) server = runtimeFolder() + QStringLiteral("/pulse/native");
    if (server.startsWith(u'/')) {
        QLocalSocket socket;
        socket.connectToServer(server); // a socket of this host answers or refuses at once
        if (socket.waitForConnected(500)) return QStringLiteral("pa");
    }
    const QDir devices(QStringLiteral("/dev/snd"));
    return devices.entryList({QStringLiteral("pcm*p")}, QDir::System).isEmpty() ? QStringLiteral("none")
                                                                                : QStringLiteral("alsa");
}

namespace HostBridges {

// The rules of QEMU's bridge helper, the last fitting one decides.
static void readRules(const QString& path, const QString& bridge, bool& allowed) {
    for (const QByteArray& line : Files::contents(path).split('\n')) {
        const QStringList words = QString::fromUtf8(line).simplified().split(u' ');
        if (words.size() < 2 || words[0].startsWith(u'#')) continue;
        if (words[0] == "include"_L1) readRules(words[1], bridge, allowed);
        if (words[1] != bridge && words[1] != "all"_L1) continue;
        if (words[0] == "allow"_L1) allowed = true;
        if (words[0] == "deny"_L1) allowed = false;
    }
}

QStringList available() {
    if (::access(QEMUPackages::bridgeHelper(), X_OK) != 0 || !QEMUPackages::allowBridges().isEmpty()) return {};
    QStringList found;
    for (const QString& name : QDir(u"/sys/class/net"_s).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name)) {
        bool allowed = false;
        if (!QFile::exists(u"/sys/class/net/%1/bridge"_s.arg(name))) continue;
        readRules(u"/etc/qemu/bridge.conf"_s, name, allowed);
        if (allowed) found.append(name);
    }
    return found;
}

} // namespace HostBridges

} // namespace Platform
