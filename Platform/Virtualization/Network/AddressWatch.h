#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QByteArray>
#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace Platform {

// Learns a guest's own address from the packets on its card, as QEMU records them.
class AddressWatch {
public:
    // `found` hears of every packet that shows it.
    AddressWatch(const QString& macAddress, std::function<void(const QString& address)> found);

    int writingEnd() const { return m_write.get(); } // for the process that records

private:
    void read();
    QString examine(QByteArrayView frame) const; // the guest's address, if it shows

    const QByteArray m_macAddress;
    std::function<void(const QString&)> m_found;
    QString m_network; // of the latest address, as in "192.168.64"
    Descriptor m_read, m_write;
    std::unique_ptr<QSocketNotifier> m_readable;
    QByteArray m_bytes;
    bool m_headerRead = false;
};

} // namespace Platform
