/*
 * Builds a small /sys and /proc below a FakeHost's root and checks which USB devices and mounted
 * drives the probe lists from it. addDevice and addDisk lay out folders and links as the kernel
 * does; a disk belongs to a device because its path lies below the device's. The list is compared
 * by position, so both the choice of entries and their order count.
 */
#include "Tests/Support/FakeHost.h"
#include "VexoVMCore/Host/USBDeviceInventoryProbe.h"
#include <gtest/gtest.h>

namespace {

constexpr auto port = "/sys/devices/pci0000:00/0000:00:14.0/usb1/";

void addDevice(const FakeHost& host, const QString& place, const QMap<QString, QByteArray>& facts) {
    static int number = 1;
    const QString path = port + place;
    host.write(path + "/busnum", "1\n");
    // The counter is shared by all calls, so no two devices get the same number on bus 1.
    host.write(path + "/devnum", QByteArray::number(++number) + '\n');
    for (auto it = facts.begin(); it != facts.end(); ++it) host.write(path + '/' + it.key(), it.value() + '\n');
    host.link("/sys/bus/usb/devices/" + place, path);
    // Each device gets interface class 08, mass storage, even the webcam, so this alone tells no
    // drive from the rest.
    host.write(path + '/' + place + ":1.0/bInterfaceClass", "08\n");
    host.link("/sys/bus/usb/devices/" + place + ":1.0", path + '/' + place + ":1.0");
}

QString addDisk(const FakeHost& host, const QString& owner, const QString& disk, const QByteArray& removable) {
    const QString path = owner + "/host6/target6:0:0/6:0:0:0/block/" + disk;
    host.write(path + "/removable", removable + '\n');
    host.write(path + '/' + disk + "1/partition", "1\n");
    host.link("/sys/class/block/" + disk + '1', path + '/' + disk + '1');
    return path;
}

TEST(USBDevices, AreListedWithTheirDrives) {
    const FakeHost host;
    addDevice(
        host, "1-0",
        {{"idVendor", "1d6b"}, {"idProduct", "0002"}, {"bDeviceClass", "09"}, {"product", "xHCI Host Controller"}});
    addDevice(host, "1-1", {{"idVendor", "05ac"}, {"idProduct", "12a8"}, {"bDeviceClass", "00"}});
    addDevice(host, "1-2",
              {{"idVendor", "0951"},
               {"idProduct", "1666"},
               {"bDeviceClass", "00"},
               {"removable", "unknown"},
               {"product", " backup Drive "},
               {"manufacturer", "Kingston"},
               {"serial", "E0D55E"}});
    addDevice(host, "1-3", {{"idVendor", "0000"}, {"idProduct", "0000"}, {"bDeviceClass", "00"}});
    addDevice(host, "1-4",
              {{"idVendor", "046d"}, {"idProduct", "0825"}, {"bDeviceClass", "ef"}, {"product", "Webcam"}});
    // Three disks for three cases: sdx lies below device 1-2, sdy is fixed and on no USB port,
    // mmcx is removable but not on USB.
    addDisk(host, port + QString("1-2/1-2:1.0"), "sdx", "1");
    addDisk(host, "/sys/devices/pci0000:00/0000:00:17.0/ata1", "sdy", "0");
    addDisk(host, "/sys/devices/pci0000:00/0000:00:18.0/mmc0", "mmcx", "1");
    host.write("/sys/devices/virtual/block/dm-7/removable", "0\n"); // an encrypted partition of the stick
    host.link("/sys/class/block/dm-7", "/sys/devices/virtual/block/dm-7");
    // dm-7 leads back to the stick through its slave sdx2, which here leads to the same partition
    // folder as sdx1.
    host.link("/sys/devices/virtual/block/dm-7/slaves/sdx2", "/sys/class/block/sdx1");
    host.link("/sys/class/block/sdx2", "/sys/class/block/sdx1");

    // sdx1 is mounted twice, and the first mount is the one expected below; \040 is how the mount
    // table writes a space.
    host.write("/proc/self/mounts", "proc /proc proc rw 0 0\n"
                                    "/dev/sdy1 / ext4 rw 0 0\n"
                                    "/dev/sdx1 /media/me/MY\\040FILES vfat rw 0 0\n"
                                    "/dev/sdx1 /mnt/again vfat rw 0 0\n"
                                    "/dev/mmcx1 /media/me/Camera vfat rw 0 0\n"
                                    "nas:/films /media/films nfs rw 0 0\n");
    const auto list = USBDeviceInventoryProbe::listConnectedUSBDevices(host.root());
    // Left out are the hub (class 09), the device with ids 0000:0000, the fixed disk and the
    // network mount; the camera card makes the fourth entry without being a USB device.
    ASSERT_EQ(list.size(), 4);

    EXPECT_EQ(list[0].name, "backup Drive");
    EXPECT_EQ(list[0].vendorName, "Kingston");
    EXPECT_EQ(list[0].serialNumber, "E0D55E");
    EXPECT_EQ(list[0].mountedVolumePath, "/media/me/MY FILES");
    EXPECT_EQ(list[0].categoryLabel(), "Storage");
    // The id ends in vendor and product in decimal: 0x0951 is 2385, 0x1666 is 5734.
    EXPECT_TRUE(list[0].id.endsWith("-2385-5734")) << list[0].id.toStdString();

    EXPECT_EQ(list[1], (HostUSBDeviceInfo{.id = "vol-/media/me/Camera",
                                          .name = "Camera",
                                          .vendorName = "Mounted External Drive",
                                          .usbClass = 8,
                                          .mountedVolumePath = "/media/me/Camera"}));
    EXPECT_EQ(list[1].categoryLabel(), "Mass Storage");

    EXPECT_EQ(list[2].name, "USB Device (05ac:12a8)");
    EXPECT_EQ(list[2].vendorName, "Vendor 0x05ac");
    EXPECT_EQ(list[2].serialNumber, std::nullopt);
    EXPECT_EQ(list[3].name, "Webcam");

    // Replaces the whole mount table, so the stick's path can only come by way of dm-7.
    host.write("/proc/self/mounts", "/dev/dm-7 /media/me/Secret ext4 rw 0 0\n");
    EXPECT_EQ(USBDeviceInventoryProbe::listConnectedUSBDevices(host.root())[0].mountedVolumePath, "/media/me/Secret");
}

TEST(USBDevices, AHostWithoutUSBHasNone) {
    EXPECT_TRUE(USBDeviceInventoryProbe::listConnectedUSBDevices("/nowhere").isEmpty());
}

} // namespace
