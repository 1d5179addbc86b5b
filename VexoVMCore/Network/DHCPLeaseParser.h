#pragma once
#include <QList>
#include <QMap>
#include <QString>
#include <QUuid>
#include <optional>

struct DHCPLeaseEntry {
    std::optional<QString> name;
    QString ipAddress, macAddress;
    std::optional<QString> leaseExpiryHex;
    bool operator==(const DHCPLeaseEntry&) const = default;
};

// Finds guests' addresses by their MAC addresses: in the file of leases, else among the host's neighbours. Any thread
// may ask. What can't be read holds no answer.
namespace DHCPLeaseParser {

// Blocks of lines "key=value" between "{" and "}", the newest last.
QList<DHCPLeaseEntry> parse(const QString& contents);
// Six groups of two lower-case digits; anything else only in lower case.
QString normalizeMAC(const QString& address);
// The kernel's table of IPv4 neighbours, as /proc/net/arp shows it: IPv4 addresses by normalized MAC addresses.
QMap<QString, QString> parseARPTable(const QString& contents);

std::optional<QString> lookupGuestIP(const QString& macAddress, const QString& leasesPath);

struct Target {
    QUuid vmID;
    QString macAddress;
    bool allowARPFallback = false;
};
// Holds only the machines that were found. The file is read anew only when it has changed.
QMap<QUuid, QString> resolveGuestIPsBatch(const QList<Target>& targets, const QString& leasesPath);

} // namespace DHCPLeaseParser
