#include "Platform/Virtualization/GuestHost.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include <QFile>
#include <fcntl.h>
#include <linux/kvm.h>
#include <sys/auxv.h>
#include <sys/ioctl.h>

namespace Platform {

#if defined(__x86_64__)
using Entry = kvm_cpuid_entry2;

// To C++, Debian 12's headers have a kvm_cpuid2 of the wrong size, which is part of the questions' numbers.
static QList<Entry> askKVM(unsigned long question) {
    struct {
        quint32 count = 256, unused = 0;
        Entry entries[256]{};
    } list;
    const Descriptor kvm(::open("/dev/kvm", O_RDWR | O_CLOEXEC));
    if (::ioctl(kvm.get(), _IOWR(KVMIO, _IOC_NR(question), quint64), &list) != 0) return {};
    return {list.entries, list.entries + list.count};
}

// The processor's own list would also name what the kernel keeps from guests, and changes with every kernel.
static QList<qint64> featuresForGuests() {
    const QList<Entry> list = askKVM(KVM_GET_SUPPORTED_CPUID);
    if (list.empty()) return {};
    // Virtualization within the guest is part of its hardware, which is compared by itself.
    constexpr quint32 vmx = 1 << 5, svm = 1 << 2;
    const struct {
        quint32 leaf, index, Entry::*word, ignored = 0;
    } words[] = {{1, 0, &Entry::ecx, vmx},     {1, 0, &Entry::edx},
                 {7, 0, &Entry::ebx},          {7, 0, &Entry::ecx},
                 {7, 0, &Entry::edx},          {7, 1, &Entry::eax},
                 {0xd, 1, &Entry::eax},        {0x80000001, 0, &Entry::ecx, svm},
                 {0x80000001, 0, &Entry::edx}, {0x80000008, 0, &Entry::ebx}};
    QList<qint64> features;
    for (const auto& word : words) {
        features << 0;
        for (const Entry& entry : list)
            if (entry.function == word.leaf && entry.index == word.index)
                features.last() = entry.*word.word & ~word.ignored;
    }
    return features;
}

QString HostProcessor::windowsFeatures() {
    // A kernel that has the youngest of them, hv-avic, has all.
    constexpr quint32 recommendations = 0x40000004, avic = 1 << 9;
    const auto isYoungest = [](const Entry& entry) { return entry.function == recommendations && entry.eax & avic; };
    if (std::ranges::none_of(askKVM(KVM_GET_SUPPORTED_HV_CPUID), isYoungest)) return {};
    QString features = QStringLiteral(",hv-relaxed,hv-vapic,hv-spinlocks=0x1fff,hv-time,hv-vpindex,hv-runtime,hv-synic,"
                                      "hv-stimer,hv-stimer-direct,hv-frequencies,hv-ipi");
    const QString modules = QStringLiteral("/sys/module/"), amd = modules + QStringLiteral("kvm_amd");
    for (const QString& parameter :
         {modules + QStringLiteral("kvm_intel/parameters/enable_apicv"), amd + QStringLiteral("/parameters/avic")})
        if (Files::contents(parameter).startsWith('Y')) features += QStringLiteral(",hv-avic");
    // Windows 11 takes an AMD processor that has this for an unsupported one.
    if (QFile::exists(amd)) features += QStringLiteral(",-arch-capabilities");
    return features;
}
#else
QString HostProcessor::windowsFeatures() { return {}; }

static QList<qint64> featuresForGuests() { return {qint64(::getauxval(AT_HWCAP)), qint64(::getauxval(AT_HWCAP2))}; }
#endif

HostProcessor HostProcessor::current() {
    HostProcessor processor{.model = QSysInfo::currentCpuArchitecture(), .features = featuresForGuests()};
    QFile list(QStringLiteral("/proc/cpuinfo"));
    if (!list.open(QFile::ReadOnly)) return processor;
    for (const QByteArray& line : list.readAll().split('\n')) {
        if (line.isEmpty()) break; // the others are of the same kind
        const QString value = QString::fromLatin1(line.sliced(line.indexOf(':') + 1)).simplified();
        if (line.startsWith("vendor_id") || line.startsWith("CPU implementer")) processor.maker = value;
        if (line.startsWith("model name")) processor.model = value;
        if (!line.startsWith("CPU part")) continue;
        // KVM loads an ARM64 guest only on the very model, and most say the same maker.
        processor.maker += u' ' + value;
        processor.model += u' ' + value;
    }
    return processor;
}

GuestHost GuestHost::of(GuestArchitecture architecture) {
    GuestHost host{.acceleration = MachineLimits::acceleration(architecture), .processor = HostProcessor::current()};
    host.canNest = MachineLimits::supportsNestedVirtualization(architecture, host.acceleration);
    const QString sockets = QStringLiteral("/dev/vhost-vsock");
    if (!Descriptor(::open(QFile::encodeName(sockets).constData(), O_RDWR | O_CLOEXEC)))
        host.whyNoSockets = sockets + QStringLiteral(": ") + systemError(errno);
    const QString program = QEMUPackages::program(architecture);
    if (program.isEmpty()) return host;
    QByteArray text;
    const QStringList limited{QStringLiteral("--kill-after=1"), QStringLiteral("10"), program}; // seconds
    const ChildProcess asked({.program = QStringLiteral("/usr/bin/timeout"),
                              .arguments = limited + QStringList(QStringLiteral("--version")),
                              .output = {.handler = [&](const QByteArray& bytes) { text += bytes; }}});
    asked.exit().waitForFinished();
    const QString words = QString::fromLatin1(text); // "QEMU emulator version 7.2.22 (Debian …"
    host.qemu = QVersionNumber::fromString(words.section(QStringLiteral("version "), 1));
    return host;
}

} // namespace Platform
