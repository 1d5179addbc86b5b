#include "VexoVMCore/Mobile/LanAddresses.h"
#include "VexoVMCore/Mobile/MobileNames.h"
#include "VexoVMCore/Mobile/MobilePairingPIN.h"
#include "VexoVMCore/Mobile/MobilePairingPayload.h"
#include <gtest/gtest.h>

TEST(MobilePIN, LocksForAMinuteAndExpiresAfterTen) {
    const QDateTime made = QDateTime::currentDateTimeUtc();
    auto pin = MobilePairingPIN::make(made);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(pin.refusal("1234567", made), PairError::invalidPin);
    EXPECT_EQ(pin.refusal(pin.digits(), made.addSecs(59)), PairError::locked);
    EXPECT_EQ(pin.refusal(" " + pin.digits() + "\n", made.addSecs(60)), std::nullopt);
    EXPECT_EQ(pin.refusal(pin.digits(), made.addSecs(600)), PairError::expired);
    EXPECT_EQ(MobilePairingPIN().refusal(""), PairError::expired);
}

TEST(MobilePIN, OneThatRenewsItselfGivesNoFreshGuesses) {
    QDateTime now = QDateTime::currentDateTimeUtc();
    auto pin = MobilePairingPIN::make(now);
    int guesses = 0;
    for (const QDateTime end = now.addDays(30); now < end; now = now.addSecs(60)) {
        if (!pin.isValid(now)) {
            auto next = MobilePairingPIN::make(now);
            next.rememberGuessesAt(pin);
            pin = next;
        }
        while (pin.refusal("no guess", now) == PairError::invalidPin) ++guesses;
    }
    EXPECT_LT(guesses, 300);
}

TEST(MobileLink, IsReadAsItWasWritten) {
    const MobilePairingPayload payload{1, "Ayşe & Co+ 100%1", "10.0.0.2", 49290, "001234"};
    EXPECT_EQ(payload.pairingURI(),
              "vexovm-pair://v1?host=10.0.0.2&port=49290&pin=001234&name=Ay%C5%9Fe%20%26%20Co%2B%20100%251");
    EXPECT_EQ(MobilePairingPayload::parse(payload.pairingURI()), payload);
    EXPECT_EQ(MobilePairingPayload::parse(" VEXOVM-PAIR://V2?host=a&HOST=b&port=+1&pin=%20123456&name=%20\n"),
              (MobilePairingPayload{2, "b", "b", 1, "123456"}));
    for (const char* query : {"host=&port=1&pin=123456", "host=a&port=0&pin=123456", "host=a&port=65536&pin=123456",
                              "host=a&port=%201&pin=123456", "host=a&port=1&pin=12345", "host=a&port=1&pin=12345a"})
        EXPECT_FALSE(MobilePairingPayload::parse(QString("vexovm-pair://v1?") + query)) << query;
    EXPECT_FALSE(MobilePairingPayload::parse("https://v1?host=a&port=1&pin=123456"));
}

TEST(MobileNames, NeverLeaveTheirFolderOrOutgrowIt) {
    const QList<std::pair<QString, QString>> names{{"../../etc/passwd", "passwd"},
                                                   {"a%2F..%5Cb.txt/", "b.txt"},
                                                   {"..", "mobile-drop.bin"},
                                                   {".\x01.", "mobile-drop.bin"},
                                                   {"", "mobile-drop.bin"},
                                                   {" a..b\n", "a_b"},
                                                   {"100%.txt", "100%.txt"},
                                                   {QString(200, u'a'), QString(180, u'a')},
                                                   {QString(200, u'ş'), QString(127, u'ş')}};
    for (const auto& [requested, kept] : names) EXPECT_EQ(sanitizeUploadedFilename(requested), kept);
    EXPECT_EQ(sanitizeDisplayName(" \t\x7f", "Mobile Device"), "Mobile Device");
    EXPECT_EQ(sanitizeDisplayName(QString(70, u'x'), {}).size(), 64);
}

TEST(LanAddresses, ThoseAPhoneReachesComeFirst) {
    EXPECT_EQ(rankedLANAddresses({{"docker0", "172.17.0.1"},
                                  {"tun0", "100.64.0.1"},
                                  {"enp3s0", "10.0.0.2"},
                                  {"eth1", "169.254.1.1"},
                                  {"wlp2s0", "192.168.1.5"},
                                  {"br0", "10.0.0.2"}}),
              (QStringList{"192.168.1.5", "10.0.0.2", "100.64.0.1", "172.17.0.1"}));
}
