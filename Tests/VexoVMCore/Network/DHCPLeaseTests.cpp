#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Network/DHCPLeaseParser.h"
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

namespace {

TEST(DHCPLeases, BlocksBecomeEntries) {
    const auto entries =
        DHCPLeaseParser::parse(u"ip_address=1.1.1.1\n}\n{\r\n\tname=my guest\n IP_Address = 10.0.0.2 \n"
                               "\thw_address=1,5A:94:ef:e4:c:ee\n\tlease=0x65a\n\tother\n}\n"
                               "{\nip_address=10.0.0.3\n}\n{\nhw_address=x:y\nip_address=10.0.0.4\n}"_s);
    const QList<DHCPLeaseEntry> expected{{u"my guest"_s, u"10.0.0.2"_s, u"5a:94:ef:e4:0c:ee"_s, u"0x65a"_s},
                                         {{}, u"10.0.0.4"_s, u"x:y"_s, {}}};
    EXPECT_EQ(entries, expected);
}

TEST(DHCPLeases, NeighboursAreThoseThatAnswered) {
    const auto neighbours = DHCPLeaseParser::parseARPTable(
        u"IP address       HW type     Flags       HW address            Mask     Device\n"
        "10.0.0.5         0x1         0x2         02:FC:00:00:00:05     *        eth0\n"
        "10.0.0.6         0x1         0x0         00:00:00:00:00:00     *        eth0\n"_s);
    EXPECT_EQ(neighbours, (QMap<QString, QString>{{u"02:fc:00:00:00:05"_s, u"10.0.0.5"_s}}));
}

TEST(DHCPLeases, TheNewestLeaseCountsAndChangesAreSeen) {
    const QString path = Platform::Files::temporary() + u"/leases"_s;
    const QString mac = u"52:54:0A:00:00:01"_s;
    const auto block = [](int ip) { return u"{\nip_address=10.0.0.%1\nhw_address=1,52:54:a:0:0:1\n}\n"_s.arg(ip); };
    EXPECT_EQ(DHCPLeaseParser::lookupGuestIP(mac, path), std::nullopt);
    Platform::Files::replace(path, (block(2) + block(3)).toUtf8());
    EXPECT_EQ(DHCPLeaseParser::lookupGuestIP(mac, path), u"10.0.0.3"_s);
    Platform::Files::replace(path, (block(3) + block(4)).toUtf8());
    const QUuid known = QUuid::createUuid();
    EXPECT_EQ(
        DHCPLeaseParser::resolveGuestIPsBatch({{known, mac}, {QUuid::createUuid(), u"52:54:0:0:0:9"_s, true}}, path),
        (QMap<QUuid, QString>{{known, u"10.0.0.4"_s}}));
}

} // namespace
