#pragma once
#include <QString>
#include <optional>

// A USB device of the host, or an external drive that belongs to none.
struct HostUSBDeviceInfo {
    QString id;
    QString name, vendorName;
    quint16 vendorID = 0, productID = 0;
    std::optional<QString> serialNumber;
    quint8 usbClass = 0;
    std::optional<QString> mountedVolumePath;
    bool operator==(const HostUSBDeviceInfo&) const = default;

    QString vidPidHex() const; // 05ac:12a8
    QString categoryLabel() const;
};
