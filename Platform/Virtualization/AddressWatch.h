#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QByteArray>
#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace Platform {

// Learns a guest's own address from the first packets on its card, as QEMU records them.
class AddressWatch {
public:
    AddressWatch(const QString& macAddress, std::function<void(const QString& address)> found);

    int writingEnd() const { return m_write.get(); } // for the process that records
    void closeWritingEnd() { m_write.close(); }
    // The guest lost this one to another and still sends from it until it has asked for a new one.
    void ignore(const QString& address) { m_ignored = address; }

private:
    void read();
    QString examine(QByteArrayView frame) const; // the guest's address, if it shows

    const QByteArray m_macAddress;
    std::function<void(const QString&)> m_found;
    QString m_ignored;
    Descriptor m_read, m_write;
    std::unique_ptr<QSocketNotifier> m_readable;
    QByteArray m_bytes;
    bool m_headerRead = false;
};

} // namespace Platform
