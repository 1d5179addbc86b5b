#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

namespace {

namespace Vault = VMSecurityVaultEngine;
using Kind = VMProVaultError::Kind;

template<class F> std::optional<Kind> refusal(F work) {
    try {
        work();
        return {};
    } catch (const VMProVaultError& error) {
        return error.kind;
    }
}

TEST(Vault, OpensWhatAnotherImplementationSealed) {
    const QByteArray sealed =
        QByteArray::fromHex("56564d31000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"
                            "000102030405060708090a0b36038296bd015d09126a30f785667b6bf1bfd191d7adc5");
    EXPECT_EQ(Vault::decryptData(sealed, QStringLiteral(" şifre ")), QByteArray("archive"));
}

TEST(Vault, NoticesEveryChange) {
    const QString password = QStringLiteral("  ");
    const QByteArray plain("some archive"), sealed = Vault::encryptData(plain, password);
    EXPECT_EQ(sealed.size(), plain.size() + 64);
    EXPECT_NE(sealed, Vault::encryptData(plain, password));
    EXPECT_EQ(Vault::decryptData(sealed, password), plain);
    const auto open = [](const QByteArray& bytes, const QString& password) {
        return refusal([&] { Vault::decryptData(bytes, password); });
    };
    for (qsizetype i : {4, 36, 48, int(sealed.size()) - 1}) {
        QByteArray changed = sealed;
        changed[i] = char(changed[i] ^ 1);
        EXPECT_EQ(open(changed, password), Kind::wrongPasswordOrCorrupted) << i;
    }
    EXPECT_EQ(open(sealed, QStringLiteral(" ")), Kind::wrongPasswordOrCorrupted);
    EXPECT_EQ(open(sealed, QString()), Kind::emptyPassword);
    EXPECT_EQ(open(sealed.first(64), password), Kind::invalidEncryptedArchive);
    EXPECT_EQ(open("vvm1" + sealed.mid(4), password), Kind::invalidEncryptedArchive);
}

TEST(Vault, BringsAMachineBackAndNothingOfADamagedFile) {
    const Machine machine;
    const QString file = machine.folder.filePath(QStringLiteral("Lab.vexovm.enc")), password = QStringLiteral("right");
    EXPECT_EQ(refusal([&] { Vault::exportEncryptedBundle(machine.claim(), machine.spec, file, {}); }),
              Kind::emptyPassword);
    Machine::write(file, 0, "an older one");
    Vault::exportEncryptedBundle(machine.claim(), machine.spec, file, password);
    EXPECT_EQ(QFile::permissions(file) & 0x77, 0);

    const auto before = Machine::contents(machine.folder.path());
    const QByteArray whole = Platform::Files::read(file);
    const auto import = [&](const QString& password) {
        return Vault::importEncryptedBundle(file, machine.root(), password).machine;
    };
    EXPECT_EQ(refusal([&] { import(QStringLiteral("wrong")); }), Kind::wrongPasswordOrCorrupted);
    EXPECT_EQ(Machine::contents(machine.folder.path()), before);
    for (qsizetype size : {qsizetype(0), qsizetype(64), whole.size() / 2, whole.size() - 1}) {
        Platform::Files::replace(file, whole.first(size));
        EXPECT_TRUE(refusal([&] { import(password); })) << size;
        QFile::remove(file);
        Platform::Files::replace(file, whole, Platform::Files::privateFile);
        EXPECT_EQ(Machine::contents(machine.folder.path()), before);
    }
    const auto imported = import(password);
    EXPECT_EQ(imported.name, QStringLiteral("Dev (Imported)"));
    EXPECT_EQ(Machine::contents(imported.bundlePath), Machine::contents(machine.spec.bundlePath));

    Vault::exportEncryptedBundle(machine.claim(), machine.spec, file, password + u'\n'); // pasted, in earlier versions
    EXPECT_FALSE(refusal([&] { import(password); }));
}

TEST(Vault, TellsOfAWrongPasswordBeforeItHasReadAll) {
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("Large.vexovm.enc"));
    Platform::Files::replace(file, Vault::encryptData(QByteArray(32 << 20, 'x'), QStringLiteral("right")));
    qint64 read = 0;
    const VMDiskWork work{.progress = [&](qint64 done, qint64) { read = done; }};
    EXPECT_EQ(refusal([&] { Vault::importEncryptedBundle(file, folder.path(), QStringLiteral("wrong"), work); }),
              Kind::wrongPasswordOrCorrupted);
    EXPECT_LT(read, 1 << 20);
}

TEST(HostServices, KeepABundleOutOfBackupsByTheStandardTag) {
    const Machine machine;
    const QString bundle = machine.spec.bundlePath;
    EXPECT_FALSE(Vault::isExcludedFromTimeMachine(bundle));
    EXPECT_TRUE(Vault::applyTimeMachineExclusion(bundle, true));
    EXPECT_TRUE(Platform::Files::read(bundle + QStringLiteral("/CACHEDIR.TAG"))
                    .startsWith("Signature: 8a477f597d28d172789f06886806bc55"));
    EXPECT_FALSE(Vault::applyTimeMachineExclusion(bundle, false));
    for (bool excluded : {true, false})
        EXPECT_THROW(Vault::applyTimeMachineExclusion(bundle + QStringLiteral("/none"), excluded),
                     Platform::Files::Error);
}

TEST(HostServices, ARemoteDesktopFileHoldsOnlyItsOwnSettings) {
    const QStringList lines =
        Vault::buildWindowsRDPFileContent({.host = QStringLiteral(" 10.0.0.5 "),
                                           .port = 3390,
                                           .username = QStringLiteral("me\nalternate shell:s:evil"),
                                           .displayWidth = 640})
            .split(u'\n');
    ASSERT_EQ(lines.size(), 13);
    EXPECT_EQ(lines[0], QStringLiteral("full address:s:10.0.0.5:3390"));
    EXPECT_EQ(lines[1], QStringLiteral("username:s:mealternate shell:s:evil"));
    EXPECT_EQ(lines[2], QStringLiteral("desktopwidth:i:800"));
    EXPECT_TRUE(Vault::buildWindowsRDPFileContent({}).contains(QStringLiteral("username:s:Administrator\n")));
}

TEST(HostServices, ReadTheInternalBattery) {
    const struct {
        QMap<QString, QByteArray> files;
        HostPowerTelemetry expected;
    } cases[] = {
        {{}, {false, 100, false, false}},
        {{{QStringLiteral("hid/type"), "Battery"},
          {QStringLiteral("hid/scope"), "Device"},
          {QStringLiteral("hid/capacity"), "5"}},
         {false, 100, false, false}},
        {{{QStringLiteral("BAT0/type"), "Battery\n"},
          {QStringLiteral("BAT0/status"), "Discharging\n"},
          {QStringLiteral("BAT0/energy_now"), "4321\n"},
          {QStringLiteral("BAT0/energy_full"), "5000\n"}},
         {true, 86, true, false}},
        {{{QStringLiteral("AC/type"), "Mains"},
          {QStringLiteral("AC/online"), "1"},
          {QStringLiteral("BAT0/type"), "Battery"},
          {QStringLiteral("BAT0/status"), "Charging"},
          {QStringLiteral("BAT0/charge_now"), "5100"},
          {QStringLiteral("BAT0/charge_full"), "5000"}},
         {true, 100, false, true}},
    };
    for (const auto& c : cases) {
        const QTemporaryDir folder;
        for (auto it = c.files.begin(); it != c.files.end(); ++it)
            Machine::write(folder.filePath(it.key()), 0, it.value());
        EXPECT_EQ(Vault::sampleHostPowerTelemetry(folder.path()), c.expected);
    }
}

} // namespace
