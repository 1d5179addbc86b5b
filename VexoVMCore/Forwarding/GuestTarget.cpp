#include "VexoVMCore/Forwarding/GuestTarget.h"
#include "Platform/Foundation/Tasks.h"
#include <QHostInfo>

using namespace Platform;

QCoro::Task<TcpRelay::Target> findGuestTarget(GuestReach reach, QUuid vmID, QString guestIP, quint16 port) {
    const GuestNetwork::Endpoint endpoint = co_await reach(vmID, guestIP, port);
    QHostAddress address;
    if (!address.setAddress(endpoint.host)) {
        const auto lookUp = [host = endpoint.host] { return QHostInfo::fromName(host); };
        const QHostInfo info = co_await inBackground(lookUp);
        if (info.addresses().isEmpty()) throw Error(info.errorString());
        address = info.addresses().constFirst();
    }
    co_return TcpRelay::Target{address, endpoint.port};
}
