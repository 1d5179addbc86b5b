#include "VexoVMCore/Network/DHCPLeaseParser.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include <QRegularExpression>
#include <mutex>
#include <sys/stat.h>

namespace DHCPLeaseParser {

namespace {

std::optional<QString> contentsOf(const QString& path) {
    try {
        return QString::fromUtf8(OwnFiles::read(path));
    } catch (const Platform::Files::Error&) {
        return {};
    }
}

// The leases of the file that was asked for last.
class LeaseCache {
public:
    QMap<QString, QString> addresses(const QString& path) {
        struct stat now {};
        if (::stat(QFile::encodeName(path).constData(), &now) != 0) return {};
        const std::lock_guard lock(m_lock);
        const auto isSame = [&](const struct stat& then) {
            return then.st_ino == now.st_ino && then.st_size == now.st_size &&
                   then.st_mtim.tv_sec == now.st_mtim.tv_sec && then.st_mtim.tv_nsec == now.st_mtim.tv_nsec;
        };
        if (path == m_path && isSame(m_state)) return m_addresses;
        const auto contents = contentsOf(path);
        if (!contents) return {};
        m_addresses.clear();
        for (const DHCPLeaseEntry& lease : parse(*contents)) m_addresses.insert(lease.macAddress, lease.ipAddress);
        m_path = path;
        m_state = now;
        return m_addresses;
    }

private:
    std::mutex m_lock;
    QString m_path;
    struct stat m_state {};
    QMap<QString, QString> m_addresses;
};

} // namespace

QList<DHCPLeaseEntry> parse(const QString& contents) {
    static const QRegularExpression lineEnd(QStringLiteral("[\\n\\x0b\\f\\r\\x{85}\\x{2028}\\x{2029}]"));
    QList<DHCPLeaseEntry> entries;
    std::optional<DHCPLeaseEntry> block;
    for (const QString& untrimmed : contents.split(lineEnd, Qt::SkipEmptyParts)) {
        const QString line = untrimmed.trimmed();
        if (line == QStringLiteral("{"))
            block.emplace();
        else if (line == QStringLiteral("}")) {
            if (block && !block->ipAddress.isEmpty() && !block->macAddress.isEmpty()) entries.append(*block);
            block.reset();
        } else if (const qsizetype equals = line.indexOf(u'='); block && equals >= 0) {
            const QString key = line.first(equals).trimmed().toLower(), value = line.sliced(equals + 1).trimmed();
            if (key == QStringLiteral("name"))
                block->name = value;
            else if (key == QStringLiteral("ip_address"))
                block->ipAddress = value;
            else if (key == QStringLiteral("hw_address"))
                block->macAddress = normalizeMAC(value.sliced(value.indexOf(u',') + 1)); // "1," before it: Ethernet
            else if (key == QStringLiteral("lease"))
                block->leaseExpiryHex = value;
        }
    }
    return entries;
}

QString normalizeMAC(const QString& address) {
    QStringList groups = address.trimmed().toLower().split(u':', Qt::SkipEmptyParts);
    if (groups.size() != 6) return address.toLower();
    for (QString& group : groups) group = group.rightJustified(2, u'0');
    return groups.join(u':');
}

QMap<QString, QString> parseARPTable(const QString& contents) {
    QMap<QString, QString> addresses;
    const QStringList lines = contents.split(u'\n', Qt::SkipEmptyParts);
    for (const QString& line : lines.mid(1)) { // after the heading
        const QStringList columns = line.simplified().split(u' ');
        const bool isComplete = columns.size() >= 4 && columns[2].toInt(nullptr, 0) & 2;
        if (isComplete) addresses.insert(normalizeMAC(columns[3]), columns[0]);
    }
    return addresses;
}

std::optional<QString> lookupGuestIP(const QString& macAddress, const QString& leasesPath) {
    const auto found = resolveGuestIPsBatch({{QUuid(), macAddress, true}}, leasesPath);
    return found.isEmpty() ? std::nullopt : std::optional(found.first());
}

QMap<QUuid, QString> resolveGuestIPsBatch(const QList<Target>& targets, const QString& leasesPath) {
    static LeaseCache cache;
    if (targets.isEmpty()) return {};
    const QMap<QString, QString> leases = cache.addresses(leasesPath);
    std::optional<QMap<QString, QString>> neighbours;
    QMap<QUuid, QString> found;
    for (const Target& target : targets) {
        const QString address = normalizeMAC(target.macAddress);
        QString ip = leases.value(address);
        if (ip.isEmpty() && target.allowARPFallback) {
            if (!neighbours)
                neighbours = parseARPTable(contentsOf(QStringLiteral("/proc/net/arp")).value_or(QString()));
            ip = neighbours->value(address);
        }
        if (!ip.isEmpty()) found.insert(target.vmID, ip);
    }
    return found;
}

} // namespace DHCPLeaseParser
