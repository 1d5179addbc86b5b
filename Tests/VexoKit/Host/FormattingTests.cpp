/*
 * Checks the texts made from byte counts, rates, durations and CSV fields, then the SHA-256 of
 * files. The first test is one table of finished calls beside the text each must give. The second
 * writes a ten-byte file and compares its hashes with those of bytes put together by hand.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Host/VexoChecksum.h"
#include <gtest/gtest.h>

namespace {

TEST(ByteFormatter, Texts) {
    using namespace VexoByteFormatter;
    // The unit is chosen before rounding, so 999'999 stays in KB and shows 1000.0. Durations are
    // rounded first and split afterwards: 3'599.5 becomes 3600 seconds and gains an hour.
    const std::pair<QString, const char*> cases[] = {
        {format(-5), "0 B"},
        {format(999), "999 B"},
        {format(1'000), "1.0 KB"},
        {format(1'250), "1.2 KB"}, // a tie goes to the even digit
        {format(999'999), "1000.0 KB"},
        {format(1'500'000), "1.5 MB"},
        {format(2'000'000'000), "2.00 GB"},
        {format(10'000'000'000'000), "10.00 TB"},
        {formatRate(999.5), "1000 B/s"},
        {formatRate(1'000), "1.0 KB/s"},
        {formatRate(-3), "0 B/s"},
        {formatRate(qQNaN()), "0 B/s"},
        {formatRate(2.5e9), "2.50 GB/s"},
        {formatRate(qInf()), "inf GB/s"},
        {formatDuration(-2), "00:00"},
        {formatDuration(59.5), "01:00"},
        {formatDuration(3'599.4), "59:59"},
        {formatDuration(3'599.5), "1:00:00"},
        {formatDuration(100'000), "27:46:40"},
        {csvSafeField({}), "\"\""},
        {csvSafeField(QStringLiteral("=A(\"1\")")), "\"'=A(\"\"1\"\")\""},
        {csvSafeField(QStringLiteral("-5")), "\"'-5\""},
        {csvSafeField(QStringLiteral("a,b")), "\"a,b\""},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, QString::fromUtf8(expected));
    EXPECT_EQ(savingsPercent(200, 50), 75);
    EXPECT_EQ(savingsPercent(0, 10), 0);
    EXPECT_EQ(savingsPercent(100, 150), -50);
}

TEST(Checksum, WholeFilesAndSamples) {
    using Platform::Security::Sha256;
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("file"));
    Platform::Files::replace(path, "0123456789");
    // The second argument must not change the hash: 1 and the default give the same.
    EXPECT_EQ(VexoChecksum::sha256(path, 1), Sha256::hex("0123456789"));
    EXPECT_EQ(VexoChecksum::sha256(path), Sha256::hex("0123456789"));
    // The file's length, 10, as eight bytes with the lowest first. The explicit 8 is needed
    // because a QByteArray made without it would end at the first zero.
    const QByteArray size("\x0a\0\0\0\0\0\0\0", 8);
    // A sample of 4 takes "0123" from the start and "6789" from the end; one larger than the file
    // takes the content once.
    EXPECT_EQ(VexoChecksum::partialFingerprint(path, 4), Sha256::hex(size + "01236789"));
    EXPECT_EQ(VexoChecksum::partialFingerprint(path, 1 << 20), Sha256::hex(size + "0123456789"));
    EXPECT_THROW(VexoChecksum::sha256(path + u'x'), Platform::Files::Error);
    EXPECT_THROW(VexoChecksum::sha256(folder.path()), Platform::Files::Error);
}

} // namespace
