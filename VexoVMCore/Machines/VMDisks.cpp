#include "VexoVMCore/Machines/VMDisks.h"
#include <QHostAddress>
#include <QUrl>

bool VMNetworkBlockDisk::isServedByItsHost() const {
    QString host = QUrl(nbdURL.trimmed()).host();
    // "localhost." is the same name; with its dot, the last section below would be empty.
    if (host.endsWith(u'.')) host.chop(1);
    const QHostAddress address(host);
    return address.isLoopback() || address.isEqual(QHostAddress::AnyIPv4) || address == QHostAddress::AnyIPv6 ||
           host.section(u'.', -1) == u"localhost";
}

bool VMNetworkBlockDisk::isSameAs(const VMNetworkBlockDisk& other) const {
    const QUrl one(nbdURL.trimmed()), another(other.nbdURL.trimmed());
    const bool isHere = isServedByItsHost();
    return isHere == other.isServedByItsHost() && (isHere || one.host() == another.host()) &&
           one.port(defaultPort) == another.port(defaultPort) && one.path().mid(1) == another.path().mid(1);
}
