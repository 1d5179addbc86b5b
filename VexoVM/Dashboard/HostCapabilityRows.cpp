#include "VexoVM/Dashboard/HostCapabilityRows.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Host/VexoByteFormatter.h"

QString memoryText(quint64 bytes) { return QString::number(double(bytes) / (1 << 30), 'f', 1) + " GB"; }

QList<HostCapabilityRow> hostCapabilityRows(const HostVirtualizationCapabilities& host,
                                            std::optional<quint16> gatewayPort) {
    namespace Packages = Platform::QEMUPackages;
    const auto either = [](const QString& label, bool ok, const QString& yes, const QString& no) {
        return HostCapabilityRow{label, ok ? yes : no, ok};
    };
    const auto given = [&](HostCapabilityRow row) { // with this computer, or never
        row.canBeMended = false;
        return row;
    };
    const auto tool = [](const QString& label, const std::optional<QString>& path, const QString& install) {
        return HostCapabilityRow{label, path.value_or("Optional: " + install), path.has_value()};
    };
    return {
        {"Architecture", host.isAppleSilicon ? "arm64" : "x86_64",
         host.hasQEMU(host.isAppleSilicon ? VMArchitecture::arm64Native : VMArchitecture::x86_64QEMU)},
        either("Virtualization Entitlement", host.hasVirtualizationEntitlement, "Granted (/dev/kvm)",
               "No access to /dev/kvm (guests are emulated)"),
        {"Host CPU Topology", QStringLiteral("%1 (VM range: %2–%3)")
                                  .arg(host.coreTopologyLabel())
                                  .arg(host.minAllowedCPUCount)
                                  .arg(host.maxAllowedCPUCount)},
        {"Memory",
         memoryText(host.hostMemoryUsedBytes) + " used / " + memoryText(host.hostPhysicalMemoryBytes) + " total"},
        {"Volume Free Space", VexoByteFormatter::format(host.storageFreeBytes), host.storageFreeBytes > 10'000'000'000},
        given({"Rosetta 2 for Linux (x86_64)", host.rosettaLinuxStatus, host.rosettaLinuxAvailable}),
        given(either("Nested Virtualization (KVM)", host.supportsNestedVirtualization, "Supported",
                     "Not Supported on this CPU")),
        given(either("macOS Native Guests", host.supportsMacOSGuests, "Supported", "Unsupported")),
        either("NVMe 1.1b & Hole Punching", host.storageFreesHoles, "Ready (In-Place SSD Space Reclaim)",
               "The storage folder gives no space back"),
        either("UEFI Secure Boot Enrollment", host.supportsSecureBoot, "Supported (MS + UEFI CA)",
               host.isAppleSilicon ? "Requires qemu-efi-aarch64" : "Requires ovmf"),
        either("Zero-Root *.vexovm.localhost Gateway", gatewayPort.has_value(),
               "Listening on 127.0.0.1:" + QString::number(gatewayPort.value_or(0)), "Disabled"),
        tool("QEMU ARM64 Engine", host.qemuARM64Path, Packages::install(false)),
        tool("Hybrid QEMU x86_64 Emulation", host.qemuX86Path, Packages::install(true)),
        tool("qemu-img Disk Converter", host.qemuImgPath, Packages::installDiskTool()),
        either("vexovm Companion CLI", host.hasCompanionCLI, "~/.local/bin/vexovm (Ready)",
               "Not installed (a separate tool)"),
    };
}
