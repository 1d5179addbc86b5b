/*
 * Turns the numbers of a USB device into short labels for people.
 */
#include "VexoVMCore/Host/HostUSBDeviceInfo.h"

QString HostUSBDeviceInfo::vidPidHex() const {
    // Lower-case hexadecimal, padded to four digits: 0x5ac becomes 05ac.
    return QStringLiteral("%1:%2").arg(vendorID, 4, 16, QChar(u'0')).arg(productID, 4, 16, QChar(u'0'));
}

QString HostUSBDeviceInfo::categoryLabel() const {
    switch (usbClass) {
    case 1: return QStringLiteral("Audio");
    case 2: return QStringLiteral("Comm / CDC");
    case 3: return QStringLiteral("HID / Input");
    case 6: return QStringLiteral("Camera / Imaging");
    case 7: return QStringLiteral("Printer");
    case 8: return QStringLiteral("Mass Storage");
    case 9: return QStringLiteral("USB Hub");
    case 11: return QStringLiteral("Smart Card");
    case 14: return QStringLiteral("Video");
    case 224: return QStringLiteral("Wireless");
    // Class 0, the default, lands here too, so a mounted volume is what tells a drive from other
    // devices.
    default: return mountedVolumePath ? QStringLiteral("Storage") : QStringLiteral("USB Device");
    }
}
