#include "VexoVMCore/Mobile/LanAddresses.h"
#include <QNetworkInterface>

using namespace Qt::StringLiterals;

QStringList rankedLANAddresses(const QList<InterfaceAddress>& found) {
    static const QRegularExpression wiredOrWireless(u"^(en|eth|wl)"_s),
        ofContainers(u"^(docker|br-|veth|virbr|lxc|lxd|incus|cni|podman|flannel|cali|vmnet|vboxnet)"_s);
    QStringList first, others, last;
    for (const auto& [interface, address] : found) {
        if (address.startsWith(u"127.") || address.startsWith(u"169.254.")) continue;
        if (interface.contains(wiredOrWireless))
            first.prepend(address);
        else
            (interface.contains(ofContainers) ? last : others).append(address);
    }
    QStringList ranked = first + others + last;
    ranked.removeDuplicates();
    return ranked;
}

QStringList discoverLocalLANAddresses() {
    QList<InterfaceAddress> found;
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        if (!(interface.flags() & QNetworkInterface::IsUp) || interface.flags() & QNetworkInterface::IsLoopBack)
            continue;
        for (const QNetworkAddressEntry& entry : interface.addressEntries())
            if (entry.ip().protocol() == QAbstractSocket::IPv4Protocol)
                found.append({interface.name(), entry.ip().toString()});
    }
    return rankedLANAddresses(found);
}
