/*
 * Lists USB devices from sysfs, and mounted volumes that can be unplugged. For a volume the way
 * leads from the mount table to its block device, through any virtual layers to the real one, then
 * up the sysfs tree to the USB device that carries it. Both lists name USB devices by canonical
 * sysfs path, so a volume can be matched with its device. The root is put before system paths, so
 * another tree can stand in.
 */
#include "Platform/Desktop/UsbDevices.h"
#include "Platform/Foundation/Files.h"
#include <QDir>
#include <QFile>
#include <QSet>
#include <QStorageInfo>
#include <memory>
#include <mntent.h>

namespace Platform {

static QByteArray read(const QString& folder, const char* name) {
    return Files::contents(folder + u'/' + QLatin1StringView(name)).trimmed();
}

QList<UsbDevice> UsbDevice::all(const QString& root) {
    QList<UsbDevice> devices;
    const QDir bus(root + QStringLiteral("/sys/bus/usb/devices"));
    for (const QString& entry : bus.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        // The entries are links; resolved, they give the place in the device tree that volumes
        // refer to as well.
        const QString path = QFileInfo(bus.filePath(entry)).canonicalFilePath();
        if (!QFile::exists(path + QStringLiteral("/idVendor"))) continue; // a function of a device
        // The kernel writes these in hexadecimal without a prefix, but busnum and devnum in
        // decimal.
        const auto number = [&](const char* name) { return read(path, name).toUInt(nullptr, 16); };
        const auto text = [&](const char* name) { return QString::fromUtf8(read(path, name)); };
        devices += {
            .id = read(path, "busnum").toULongLong() * 1000 + read(path, "devnum").toULongLong(),
            .vendor = quint16(number("idVendor")),
            .product = quint16(number("idProduct")),
            .deviceClass = quint8(number("bDeviceClass")),
            .name = text("product"),
            .manufacturer = text("manufacturer"),
            .serial = text("serial"),
            .path = path,
        };
    }
    return devices;
}

// The disk, and what it is plugged into: /sys/devices/…/usb1/1-4/1-4:1.0/…/block/sdb/sdb1
static QString blockDevice(const QString& root, const QString& source) {
    // Names under /dev/mapper are links: only their target, such as dm-0, is a name that
    // /sys/class/block knows.
    const QString real = QFileInfo(root + source).canonicalFilePath();
    const QString name = QFileInfo(real.isEmpty() ? source : real).fileName();
    const QString path = QFileInfo(root + QStringLiteral("/sys/class/block/") + name).canonicalFilePath();
    // An encrypted disk is a virtual one on top of the real one.
    const QStringList below = QDir(path + QStringLiteral("/slaves")).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    // For dm-0 on top of sdb1 this starts again with /dev/sdb1, until nothing lies below.
    return below.isEmpty() ? path : blockDevice(root, QStringLiteral("/dev/") + below.first());
}

QList<ExternalVolume> ExternalVolume::all(const QString& root) {
    QList<ExternalVolume> volumes;
    const std::unique_ptr<FILE, decltype(&endmntent)> mounts(
        setmntent(QFile::encodeName(root + QStringLiteral("/proc/self/mounts")).constData(), "r"), &endmntent);
    if (!mounts) return {};

    QSet<QString> seen; // one disk may be mounted in several places
    mntent entry;
    char buffer[8192];
    while (getmntent_r(mounts.get(), &entry, buffer, sizeof buffer)) {
        const QString source = QFile::decodeName(entry.mnt_fsname);
        if (!source.startsWith(QStringLiteral("/dev/"))) continue; // no disk, or one in the network
        const QString device = blockDevice(root, source);
        // Partitions have paths of their own, so sdb1 and sdb2 are two volumes; of several mounts
        // of one, the first counts.
        if (device.isEmpty() || seen.contains(device)) continue;

        ExternalVolume volume{.mountPath = QFile::decodeName(entry.mnt_dir)};
        bool removable = false;
        // Climbs from the partition over disk and ports, and ends once the path has left
        // /sys/devices/.
        for (QString path = device; path.contains(QStringLiteral("/sys/devices/")); path = QFileInfo(path).path()) {
            const QByteArray flag = read(path, "removable"); // disks say 1, ports and devices a word
            const bool usb = QFile::exists(path + QStringLiteral("/idVendor"));
            removable |= flag == "1" || flag == "removable" || (usb && flag != "fixed");
            // The first one met is nearest to the disk; hubs further up don't replace it.
            if (usb && volume.usbDevice.isEmpty()) volume.usbDevice = path;
        }
        if (!removable) continue;
        seen += device;
        volume.name = QStorageInfo(volume.mountPath).name();
        // Without a label, a volume mounted at /media/STICK is called STICK.
        if (volume.name.isEmpty()) volume.name = QFileInfo(volume.mountPath).fileName();
        volumes += volume;
    }
    return volumes;
}

} // namespace Platform
