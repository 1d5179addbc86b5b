#include "Platform/Virtualization/Firmware.h"
#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace Platform;
using namespace Qt::StringLiterals;

TEST(Firmware, secureBootIsSwitchedWithoutLosingOtherSettings) {
    QTemporaryDir folder;
    const QString store = folder.filePath(u"variables"_s);
    EXPECT_FALSE(Firmware::isSecureBootEnabled(store));
    Firmware::disableSecureBoot(store);
    EXPECT_FALSE(QFile::exists(store));

    Firmware::makeVariables(store, GuestArchitecture::aarch64);
    EXPECT_FALSE(Firmware::isSecureBootEnabled(store));
    Firmware::enrollSecureBoot(store);
    EXPECT_TRUE(Firmware::isSecureBootEnabled(store));

    // A setting of the machine's own, in place of one that the template has.
    QFile file(store);
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    const qint64 size = file.size();
    const qsizetype language = file.readAll().indexOf("eng\0"_ba);
    ASSERT_GT(language, 0);
    file.seek(language);
    file.write("tur");
    file.close();
    Firmware::disableSecureBoot(store);
    EXPECT_FALSE(Firmware::isSecureBootEnabled(store));
    Firmware::enrollSecureBoot(store);
    EXPECT_TRUE(Firmware::isSecureBootEnabled(store));
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_EQ(file.size(), size);
    EXPECT_EQ(file.readAll().count("tur\0"_ba), 1);
}
