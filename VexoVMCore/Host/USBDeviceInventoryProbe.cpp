/*
 * Merges two listings, USB devices and mounted external volumes, into one that is sorted by name.
 * Each device takes the first volume that sits on it, and the volumes left over become entries of
 * their own. Direct access is judged apart from this, by the device nodes.
 */
#include "VexoVMCore/Host/USBDeviceInventoryProbe.h"
#include "Platform/Desktop/UsbDevices.h"
#include <QCollator>
#include <QDirIterator>
#include <algorithm>

namespace USBDeviceInventoryProbe {

QList<HostUSBDeviceInfo> listConnectedUSBDevices(const QString& root) {
    constexpr quint8 massStorage = 8, hub = 9;
    QList<Platform::ExternalVolume> volumes = Platform::ExternalVolume::all(root);

    QList<HostUSBDeviceInfo> list;
    for (const Platform::UsbDevice& device : Platform::UsbDevice::all(root)) {
        // Hubs are of no use to a guest, and without both numbers a device can't be identified.
        if (device.deviceClass == hub || (device.vendor == 0 && device.product == 0)) continue;
        HostUSBDeviceInfo info{.name = device.name.trimmed(),
                               .vendorName = device.manufacturer.trimmed(),
                               .vendorID = device.vendor,
                               .productID = device.product,
                               .usbClass = device.deviceClass};
        info.id = QStringLiteral("%1-%2-%3").arg(device.id).arg(device.vendor).arg(device.product);
        // Needs the vendor and product set above, since the substitute name shows them.
        if (info.name.isEmpty()) info.name = QStringLiteral("USB Device (%1)").arg(info.vidPidHex());
        if (info.vendorName.isEmpty())
            info.vendorName = QStringLiteral("Vendor 0x%1").arg(device.vendor, 4, 16, QChar(u'0'));
        if (!device.serial.isEmpty()) info.serialNumber = device.serial;
        const auto volume = std::ranges::find(volumes, device.path, &Platform::ExternalVolume::usbDevice);
        if (volume != volumes.end()) {
            info.mountedVolumePath = volume->mountPath;
            // Taken out so that the loop below doesn't list it again. A second volume with the
            // same device path stays and gets its own entry.
            volumes.erase(volume);
        }
        list += info;
    }
    for (const Platform::ExternalVolume& volume : std::as_const(volumes))
        list += {.id = QStringLiteral("vol-") + volume.mountPath,
                 .name = volume.name,
                 .vendorName = QStringLiteral("Mounted External Drive"),
                 .usbClass = massStorage,
                 .mountedVolumePath = volume.mountPath};

    QCollator order;
    order.setCaseSensitivity(Qt::CaseInsensitive);
    // Equal names keep their order, devices before leftover volumes.
    std::ranges::stable_sort(list, [&](const auto& a, const auto& b) { return order.compare(a.name, b.name) < 0; });
    return list;
}

bool hasNativeUSBPassEntitlement() {
    // Qt counts device nodes as system files, so a filter for plain files would miss them. One
    // writable node is enough for a yes, and a missing folder gives no.
    QDirIterator nodes(QStringLiteral("/dev/bus/usb"), QDir::System, QDirIterator::Subdirectories);
    while (nodes.hasNext())
        if (nodes.nextFileInfo().isWritable()) return true;
    return false;
}

} // namespace USBDeviceInventoryProbe
