#include "Platform/Virtualization/SecureBoot.h"
#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace Platform;
using namespace Qt::StringLiterals;

class SecureBootOf : public testing::TestWithParam<GuestArchitecture> {};
INSTANTIATE_TEST_SUITE_P(Firmware, SecureBootOf,
                         testing::Values(GuestArchitecture::aarch64, GuestArchitecture::x86_64));

TEST_P(SecureBootOf, ChangesNothingElseOfTheFirmware) {
    const QTemporaryDir folder;
    const QString store = folder.filePath(u"variables"_s);
    const auto contents = [&] {
        QFile file(store);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    SecureBoot::disable(store);
    EXPECT_FALSE(SecureBoot::isEnabled(store) || QFile::exists(store));

    SecureBoot::enroll(store, GetParam());
    EXPECT_TRUE(SecureBoot::isEnabled(store));
    EXPECT_EQ(contents().size(), GetParam() == GuestArchitecture::aarch64 ? 64 << 20 : 528 << 10);

    // The guest's own boot entry.
    QByteArray booted = contents();
    const QByteArray entry("B\0o\0o\0t\0"
                           "0\0"
                           "0\0"
                           "0\0"
                           "2\0",
                           16),
        own = QByteArray(entry).replace('2', '7');
    ASSERT_TRUE(booted.contains(entry));
    QFile file(store);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(booted.replace(entry, own)) == booted.size());
    file.close();

    SecureBoot::disable(store);
    EXPECT_FALSE(SecureBoot::isEnabled(store));
    EXPECT_TRUE(contents().contains(own));
    SecureBoot::enroll(store, GetParam());
    EXPECT_TRUE(SecureBoot::isEnabled(store));
    EXPECT_TRUE(contents().contains(own));
    EXPECT_FALSE(contents().contains(entry));
}
