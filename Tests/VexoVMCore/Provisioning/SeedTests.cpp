#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/Keyring.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/DiscImage.h"
#include "VexoVMCore/Provisioning/FirstBootPasswords.h"
#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"
#include <QXmlStreamReader>
#include <crypt.h>
#include <gtest/gtest.h>

namespace Files = Platform::Files;

namespace {

struct Disc : testing::Test {
    QString label() const { return runCommand("/sbin/blkid", {"-p", "-s", "LABEL", "-o", "value", path}).output; }
    // Where another program has unpacked the file.
    QString unpacked(const QString& name) const {
        const QString copy = copies.filePath(QUuid::createUuid().toString());
        const auto result = runCommand("xorriso", {"-osirrox", "on", "-indev", path, "-extract", u'/' + name, copy});
        EXPECT_TRUE(result.ok) << qPrintable(result.error);
        return copy;
    }
    QByteArray read(const QString& name) const { return Files::read(unpacked(name)); }

    const QTemporaryDir folder, copies;
    const QString path = folder.filePath("seed.iso");
};

// The texts of an answer file by their place, as in "arm64/oobeSystem/OOBE/ProtectYourPC".
QMultiMap<QString, QString> answersIn(const QByteArray& file) {
    QMultiMap<QString, QString> answers;
    QStringList place;
    QString pass;
    QXmlStreamReader xml(file);
    while (!xml.atEnd()) {
        xml.readNext();
        if (xml.isStartElement()) {
            if (xml.name() == u"settings") pass = xml.attributes().value("pass").toString();
            const QString architecture = xml.attributes().value("processorArchitecture").toString();
            place << (architecture.isEmpty() ? xml.name().toString() : architecture + u'/' + pass);
        }
        if (xml.isEndElement()) place.removeLast();
        if (xml.isCharacters() && !xml.isWhitespace()) answers.insert(place.mid(2).join(u'/'), xml.text().toString());
    }
    EXPECT_FALSE(xml.hasError()) << qPrintable(xml.errorString());
    return answers;
}

} // namespace

TEST_F(Disc, HoldsLongNamesFoldersAndProgramsForItsOwnerOnly) {
    const QString odd = "-Ölçüm = a\\b, and a name that is a good deal longer than sixty-four characters.tar.gz";
    Files::makeFolder(copies.filePath("a=b"));
    Files::replace(copies.filePath("a=b/" + odd), "of the host");
    writeDiscImage(path, "Tools",
                   {{"linux/install.sh", "#!/bin/sh", true},
                    {.name = odd, .hostPath = copies.filePath("a=b/" + odd)},
                    {.name = "folder", .hostPath = copies.filePath("a=b")}});
    EXPECT_EQ(label(), "Tools");
    EXPECT_TRUE(QFileInfo(unpacked("linux/install.sh")).isExecutable());
    EXPECT_EQ(read(odd), "of the host");
    EXPECT_EQ(read("folder/" + odd), "of the host");
    EXPECT_TRUE(runCommand("isoinfo", {"-J", "-f", "-i", path}).output.contains("/linux/install.sh"));
    EXPECT_EQ(runCommand("stat", {"-c", "%a", path}).output, "600");
}

TEST_F(Disc, StaysAsItWasWhenTheNextOneFails) {
    writeDiscImage(path, "Old", {{"a", "old"}});
    const QList<DiscFile> failing[] = {
        {{"../a", "x"}}, {{.name = "a", .hostPath = "/nowhere"}}, {{"a", "x"}, {"a", "y"}}};
    for (const auto& files : failing) EXPECT_THROW(writeDiscImage(path, "New", files), Platform::Error);
    EXPECT_EQ(read("a"), "old");
    EXPECT_EQ(QDir(QFileInfo(path).path()).entryList(QDir::Files | QDir::Hidden), QStringList{"seed.iso"});
}

TEST_F(Disc, ForCloudInitIsANewInstanceEachTimeAndHoldsNoPassword) {
    const VMCloudInitConfig config{.hostname = "box", .username = "dev", .password = "s3cret: #'\""};
    const QUuid id = QUuid::createUuid();
    CloudInitSeedBuilder::buildSeedISO(id, config, path);
    const QByteArray first = read("meta-data"), data = read("user-data");
    EXPECT_EQ(label(), "cidata");
    ASSERT_TRUE(data.startsWith("#cloud-config\n"));
    const QJsonObject user = QJsonDocument::fromJson(data.mid(14))["user"].toObject();
    const QByteArray hash = user["hashed_passwd"].toString().toLatin1();
    EXPECT_EQ(hash, ::crypt(config.password.toUtf8().constData(), hash.constData()));
    EXPECT_FALSE(Files::read(path).contains("s3cret"));

    CloudInitSeedBuilder::buildSeedISO(id, config, path);
    EXPECT_NE(QJsonDocument::fromJson(read("meta-data"))["instance-id"], QJsonDocument::fromJson(first)["instance-id"]);
}

TEST(CloudInit, RefusesOptionsThatLeaveNoLogin) {
    const VMCloudInitConfig configs[] = {
        {.username = "dev"},
        {.password = "x"},
        {.username = "two words", .password = "x"},
        {.username = "-o", .password = "x"},
        {.username = "dev", .sshAuthorizedKey = "-----BEGIN OPENSSH PRIVATE KEY-----"}};
    for (const auto& config : configs) EXPECT_THROW(CloudInitSeedBuilder::userData(config), Platform::Error);
}

TEST(CloudInit, NamesTheHostAfterTheMachine) {
    const std::pair<QString, QString> names[] = {{"Web Server 01", "web-server-01"},
                                                 {"Über", "ber"},
                                                 {"İzmir", "izmir"},
                                                 {"Ubuntu 24.04 (x86_64)", "ubuntu-24-04--x86-64"},
                                                 {QString(62, u'a') + " long", QString(62, u'a')},
                                                 {"東京", "vexovm-linux"},
                                                 {"", "vexovm-linux"}};
    for (const auto& [name, hostname] : names)
        EXPECT_EQ(CloudInitSeedBuilder::firstBootConfig({.name = name}, {}, {}).hostname, hostname);
}

TEST(CloudInit, FindsTheUsersKeyInTheOrderOfItsKinds) {
    const QString folder = Files::home() + "/.ssh";
    EXPECT_EQ(CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey(), "");
    Files::makeFolder(folder);
    for (const QByteArray kind : {"ecdsa", "rsa", "ed25519"}) {
        Files::replace(folder + "/id_" + QString::fromLatin1(kind) + ".pub", kind + " key\n");
        EXPECT_EQ(CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey().toLatin1(), kind + " key");
    }
    QDir(folder).removeRecursively();
}

TEST_F(Disc, ForWindowsAnswersForBothArchitecturesAndNamesNoDisk) {
    const auto config = WindowsUnattendSeedBuilder::firstBootConfig(
        {.sshUsername = "R&D"}, VMWindowsUnattendConfig::turkishPreset(), "</Value>ş", "ssh-ed25519 AAAA '; calc");
    WindowsUnattendSeedBuilder::buildUnattendISO(config, path);
    EXPECT_EQ(label(), "OEMDRV");
    const QByteArray file = read("autounattend.xml");
    const auto answers = answersIn(file);
    for (const QString architecture : {"amd64", "arm64"}) {
        const QString account = architecture + "/oobeSystem/UserAccounts/LocalAccounts/LocalAccount/";
        EXPECT_EQ(answers.value(account + "Name"), "R&D");
        const QByteArray password = QByteArray::fromBase64(answers.value(account + "Password/Value").toLatin1());
        EXPECT_EQ(QString(QStringDecoder(QStringDecoder::Utf16LE).decode(password)), "</Value>şPassword");
        EXPECT_EQ(answers.value(architecture + "/windowsPE/InputLocale"), "tr-TR");
    }
    for (const char* word : {"Disk", "InstallTo", "calc"}) EXPECT_FALSE(file.contains(word)) << word;
    EXPECT_EQ(read("authorized_keys"), "ssh-ed25519 AAAA '; calc\n");
}

// In the places that Microsoft's reference names. Setup ends with an error where one of them is missing, or is empty.
TEST(WindowsAnswers, SayWhatSetupInsistsOnInEveryLanguageAndEdition) {
    const auto answers = answersIn(WindowsUnattendSeedBuilder::answerFile({.password = "x"}));
    const std::pair<const char*, const char*> demanded[] = {
        {"windowsPE/UserData/ProductKey/Key", "00000-00000-00000-00000-00000"},
        {"windowsPE/UserData/ProductKey/WillShowUI", "Always"},
        {"windowsPE/UserData/AcceptEula", "true"},
        {"specialize/ComputerName", "VEXOVM-WIN11"},
        {"oobeSystem/UserAccounts/LocalAccounts/LocalAccount/Name", "Admin"},
        {"oobeSystem/UserAccounts/LocalAccounts/LocalAccount/Group", "Administrators"},
        {"oobeSystem/AutoLogon/Username", "Admin"}};
    for (const QString architecture : {"amd64/", "arm64/"})
        for (const auto& [place, value] : demanded) EXPECT_EQ(answers.value(architecture + place), value) << place;
    for (const QString& place : answers.keys())
        EXPECT_FALSE(place.contains("Locale") || place.contains("Language")) << "Setup asks, and knows its disc";
}

TEST(WindowsAnswers, NameThisComputersTimeZoneAsWindowsDoes) {
    const std::pair<const char*, const char*> zones[] = {{"Europe/Berlin", "W. Europe Standard Time"},
                                                         {"Europe/Kyiv", "FLE Standard Time"},
                                                         {"Asia/Kolkata", "India Standard Time"},
                                                         {"America/Argentina/Buenos_Aires", "Argentina Standard Time"}};
    for (const auto& [zone, name] : zones) {
        qputenv("TZ", zone);
        const auto answers = answersIn(WindowsUnattendSeedBuilder::answerFile({.password = "x"}));
        EXPECT_EQ(answers.value("amd64/oobeSystem/TimeZone"), name) << zone;
    }
    qunsetenv("TZ");
}

TEST(WindowsAnswers, HoldWhatIsSwitchedOnAndNamesThatSetupAccepts) {
    using Config = VMWindowsUnattendConfig;
    const std::pair<bool Config::*, const char*> options[] = {
        {&Config::bypassTPMAndSecureBoot, "BypassTPMCheck"},
        {&Config::bypassMicrosoftAccountOOBE, "HideOnlineAccount"},
        {&Config::enableRemoteDesktop, "fDenyTSConnections"},
        {&Config::enableOpenSSHServer, "enable-ssh.ps1"},
        {&Config::disableTelemetry, "AllowTelemetry"}};
    for (const auto& off : options) {
        Config config;
        config.*off.first = false;
        for (const auto& [option, word] : options)
            EXPECT_EQ(WindowsUnattendSeedBuilder::answerFile(config).contains(word), option != off.first) << word;
    }
    for (const Config& config : {Config{.computerName = "SIXTEEN-LETTERS-"}, Config{.computerName = "11"},
                                 Config{.username = "a\\b"}, Config{.username = ""}})
        EXPECT_THROW(WindowsUnattendSeedBuilder::answerFile(config), Platform::Error);
    EXPECT_EQ(WindowsUnattendSeedBuilder::firstBootConfig(
                  {.guestOS = VMGuestOS::windows, .sshUsername = "Administrator"}, {}, {}, {})
                  .username,
              "Admin");
}

TEST(FirstBootPasswords, AreMadeOnceAndKeptInTheKeyring) {
    Keyring keyring;
    EXPECT_FALSE(FirstBootPasswords::load().whyNotKept) << "no guest has them";
    const auto withoutKeyring = FirstBootPasswords::loadAndKeep();
    EXPECT_TRUE(withoutKeyring.whyNotKept);
    EXPECT_EQ(FirstBootPasswords::load(), withoutKeyring);

    keyring.start();
    EXPECT_FALSE(FirstBootPasswords::load().areKept);
    EXPECT_FALSE(FirstBootPasswords::load().areKept) << "looking has saved them";
    const auto made = FirstBootPasswords::loadAndKeep();
    EXPECT_TRUE(made.areKept && !made.whyNotKept);
    EXPECT_EQ(made.windowsGuests, withoutKeyring.windowsGuests) << "guests may have it already";
    EXPECT_EQ(FirstBootPasswords::load(), made);
    const FirstBootPasswords chosen{"one", "two"};
    chosen.save();
    EXPECT_EQ(FirstBootPasswords::load(), chosen);

    QProcess::execute("secret-tool", {"lock"});
    const auto locked = FirstBootPasswords::loadAndKeep();
    EXPECT_TRUE(locked.whyNotKept);
    EXPECT_EQ(locked.linuxGuests, "") << "never one that the keyring doesn't have";
}
