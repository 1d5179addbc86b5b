/*
 * Writes a hand-made packet capture into an AddressWatch and expects it to report the addresses
 * from which its own guest's card sends ARP questions, in order.
 */
#include "Platform/Virtualization/Network/AddressWatch.h"
#include "Tests/Support/Eventually.h"
#include <gtest/gtest.h>
#include <unistd.h>

TEST(AddressWatch, FindsTheGuestsOwnAddresses) {
    QStringList found;
    Platform::AddressWatch watch("52:54:00:aa:00:01", [&](const QString& address) { found += address; });

    const auto record = [&](const QByteArray& bytes) {
        ASSERT_EQ(::write(watch.writingEnd(), bytes.constData(), size_t(bytes.size())), bytes.size());
    };
    const auto question = [](const QByteArray& card, const QByteArray& from) { // who has 192.168.64.1?
        const QByteArray sender = QByteArray::fromHex(card), address = QByteArray::fromHex(from);
        const QByteArray frame = QByteArray(6, '\xff') + sender + QByteArray::fromHex("08060001080006040001") + sender +
                                 address + QByteArray(6, '\0') + QByteArray::fromHex("c0a84001");
        // A frame has 42 bytes, so one byte and three zeros make its length as a little-endian
        // number of 32 bits. It comes twice, as captured and as original length, after 8 bytes of
        // time.
        const QByteArray length = QByteArray(1, char(frame.size())) + QByteArray(3, '\0');
        return QByteArray(8, '\0') + length + length + frame;
    };
    // The capture's file header, which comes once before all records.
    record(QByteArray(24, '\0'));
    record(question("525400aa0002", "c0a8401e")); // another guest
    record(question("525400aa0001", "7f000001")); // this host's own
    record(question("525400aa0001", "c0a84014"));
    const QByteArray last = question("525400aa0001", "c0a84015");
    // Cuts the record 4 bytes into its frame, after the 16 bytes of its header.
    record(last.first(20)); // in pieces
    record(last.sliced(20));
    EXPECT_TRUE(eventually([&] { return found.size() >= 2; }));
    // The two unwanted addresses were written first, so they would stand in this list if they had
    // been reported.
    EXPECT_EQ(found, (QStringList{"192.168.64.20", "192.168.64.21"}));
}
