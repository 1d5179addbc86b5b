#pragma once
#include <QList>
#include <QString>

namespace Platform {

struct UsbDevice {
    quint64 id = 0; // its own until it is unplugged
    quint16 vendor = 0, product = 0;
    quint8 deviceClass = 0;             // 0: each of its functions has one
    QString name, manufacturer, serial; // as the device tells them; may be empty
    QString path;                       // its place in the kernel's tree of devices

    // Everything on the host's USB, hubs included.
    static QList<UsbDevice> all(const QString& root = {});
};

// A mounted file system on a disk that can be taken away.
struct ExternalVolume {
    QString name, mountPath;
    QString usbDevice; // the path of the device that holds it; empty on another bus

    static QList<ExternalVolume> all(const QString& root = {});
};

} // namespace Platform
