#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Provisioning/DiscImage.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include <QRegularExpression>
#include <QStringEncoder>
#include <QTimeZone>
#include <QXmlStreamWriter>
#include <unicode/timezone.h>

using namespace Qt::StringLiterals;

namespace {

using Config = VMWindowsUnattendConfig;

// An element with a text or with children. One that has neither is left out, with whatever holds nothing else.
struct Answer {
    Answer() = default;
    Answer(const char* name, QString text) : name(QString::fromLatin1(name)), text(std::move(text)) {}
    Answer(const char* name, QList<Answer> all) : name(QString::fromLatin1(name)), children(std::move(all)) {
        children.removeIf([](const Answer& child) { return child.text.isEmpty() && child.children.isEmpty(); });
    }
    Answer with(const char* attribute, const QString& value) const {
        Answer answer = *this;
        answer.attributes.append(QString::fromLatin1(attribute), value);
        return answer;
    }
    Answer asListItem() const { return with("wcm:action", u"add"_s); }
    Answer when(bool isWanted) const { return isWanted ? *this : Answer(); }

    void write(QXmlStreamWriter& xml) const {
        xml.writeStartElement(name);
        xml.writeAttributes(attributes);
        if (!text.isEmpty()) xml.writeCharacters(text);
        for (const Answer& child : children) child.write(xml);
        xml.writeEndElement();
    }

    QString name, text;
    QXmlStreamAttributes attributes;
    QList<Answer> children;
};
using Answers = QList<Answer>;

// Setup takes the components of its own architecture and ignores the others.
Answer setupPass(const QString& pass, const Answers& components) {
    Answers all;
    for (const QString& architecture : {u"amd64"_s, u"arm64"_s})
        for (const Answer& component : components)
            all << Answer("component", component.children)
                       .with("name", component.name)
                       .with("processorArchitecture", architecture)
                       .with("publicKeyToken", u"31bf3856ad364e35"_s)
                       .with("language", u"neutral"_s)
                       .with("versionScope", u"nonSxS"_s);
    return Answer("settings", all).with("pass", pass);
}

Answer commandAnswers(const QStringList& lines) {
    Answers commands;
    for (const QString& line : lines)
        commands << Answer("RunSynchronousCommand",
                           Answers{{"Order", QString::number(commands.size() + 1)}, {"Path", line}})
                        .asListItem();
    return {"RunSynchronous", commands};
}

QString setNumber(const QString& key, const QString& name, int number) {
    return uR"(reg add "HKLM\%1" /v %2 /t REG_DWORD /d %3 /f)"_s.arg(key, name).arg(number);
}

// Setup asks for what isn't filled in. It says nothing of the language that Windows speaks: a disc has just its own.
Answers regionAnswers(const Config& config) {
    return {{"InputLocale", config.inputLocale}, {"SystemLocale", config.locale}, {"UserLocale", config.locale}};
}

// The form in which Windows' own tools write it: hidden from a glance, no more.
Answer passwordAnswer(const Config& config) {
    const QByteArray hidden = QStringEncoder(QStringEncoder::Utf16LE).encode(QString(config.password + u"Password"_s));
    return {"Password", Answers{{"Value", QString::fromLatin1(hidden.toBase64())}, {"PlainText", u"false"_s}}};
}

Answer installerPass(const Config& config) {
    QStringList commands;
    if (config.bypassTPMAndSecureBoot)
        for (const char* check : {"BypassTPMCheck", "BypassSecureBootCheck", "BypassRAMCheck", "BypassCPUCheck"})
            commands << setNumber(uR"(SYSTEM\Setup\LabConfig)"_s, QString::fromLatin1(check), 1);
    // Setup stops at an answer file without a key. This one is none: it has Setup ask, and offer all editions.
    const Answers anyKey{{"Key", u"00000-00000-00000-00000-00000"_s}, {"WillShowUI", u"Always"_s}};
    const Answer user{"UserData", Answers{{"ProductKey", anyKey}, {"AcceptEula", u"true"_s}}};
    return setupPass(u"windowsPE"_s, {{"Microsoft-Windows-International-Core-WinPE", regionAnswers(config)},
                                      {"Microsoft-Windows-Setup", Answers{commandAnswers(commands), user}}});
}

Answer specializePass(const Config& config) {
    QStringList commands{u"net accounts /maxpwage:unlimited"_s}; // else the password expires after six weeks
    if (config.bypassMicrosoftAccountOOBE)
        commands << setNumber(uR"(SOFTWARE\Microsoft\Windows\CurrentVersion\OOBE)"_s, u"BypassNRO"_s, 1);
    if (config.disableTelemetry)
        commands << setNumber(uR"(SOFTWARE\Policies\Microsoft\Windows\DataCollection)"_s, u"AllowTelemetry"_s, 0);
    if (config.enableRemoteDesktop) // the firewall's rules for it, by the name that they have in every language
        commands << setNumber(uR"(SYSTEM\CurrentControlSet\Control\Terminal Server)"_s, u"fDenyTSConnections"_s, 0)
                 << uR"(netsh advfirewall firewall set rule group="@FirewallAPI.dll,-28752" new enable=yes)"_s;
    return setupPass(u"specialize"_s,
                     {{"Microsoft-Windows-Shell-Setup", Answers{{"ComputerName", config.computerName}}},
                      {"Microsoft-Windows-Deployment", Answers{commandAnswers(commands)}}});
}

// The key lies on the disc as a file, so no command line holds it. The administrators go by their number: their name
// depends on the language.
constexpr auto enableSSHScript = R"ps(Add-WindowsCapability -Online -Name OpenSSH.Server~~~~0.0.1.0
Set-Service sshd -StartupType Automatic
Start-Service sshd
New-NetFirewallRule -Name VexoVM-SSH -DisplayName 'OpenSSH Server' -Direction Inbound -Protocol TCP -LocalPort 22 -Action Allow
$key = Join-Path $PSScriptRoot 'authorized_keys'
if (Test-Path $key) {
    $keys = Join-Path $env:ProgramData 'ssh\administrators_authorized_keys'
    [IO.File]::WriteAllBytes($keys, [IO.File]::ReadAllBytes($key))
    icacls $keys /inheritance:r /grant '*S-1-5-32-544:F' /grant '*S-1-5-18:F'
}
)ps";

// The machine's clock shows this computer's time. Qt knows many zones by their old names alone, as Asia/Calcutta.
QString timeZone() {
    const QString here = QString::fromLatin1(QTimeZone::systemTimeZoneId());
    icu::UnicodeString name;
    UErrorCode status = U_ZERO_ERROR;
    icu::TimeZone::getWindowsID({here.utf16(), int32_t(here.size())}, name, status);
    return QString::fromUtf16(name.getBuffer(), name.length());
}

Answer firstLogonPass(const Config& config) {
    const Answer account =
        Answer("LocalAccount",
               Answers{{"Name", config.username}, {"Group", u"Administrators"_s}, passwordAnswer(config)})
            .asListItem();
    const Answer enableSSH =
        Answer("SynchronousCommand",
               Answers{{"Order", u"1"_s},
                       {"CommandLine", uR"ps(powershell -NoProfile -ExecutionPolicy Bypass -Command "& ((Get-Volume )ps"
                                       uR"ps(-FileSystemLabel OEMDRV)[0].DriveLetter + ':\enable-ssh.ps1')")ps"_s}})
            .asListItem();
    const Answers shell{
        {"OOBE", Answers{Answer("HideOnlineAccountScreens", u"true"_s).when(config.bypassMicrosoftAccountOOBE),
                         {"HideWirelessSetupInOOBE", u"true"_s},
                         Answer("ProtectYourPC", u"3"_s).when(config.disableTelemetry)}},
        {"UserAccounts", Answers{{"LocalAccounts", Answers{account}}}},
        // Once, for the commands that run at the first logon.
        Answer("AutoLogon", Answers{{"Enabled", u"true"_s},
                                    {"LogonCount", u"1"_s},
                                    {"Username", config.username},
                                    passwordAnswer(config)})
            .when(config.enableOpenSSHServer),
        Answer("FirstLogonCommands", Answers{enableSSH}).when(config.enableOpenSSHServer),
        {"TimeZone", timeZone()}};
    return setupPass(u"oobeSystem"_s, {{"Microsoft-Windows-International-Core", regionAnswers(config)},
                                       {"Microsoft-Windows-Shell-Setup", shell}});
}

} // namespace

void WindowsUnattendSeedBuilder::check(const Config& config) {
    static const QRegularExpression computer(uR"(\A(?!\d+\z)[A-Za-z0-9-]{1,15}\z)"_s);
    static const QRegularExpression user(uR"(\A(?![. ]+\z)[^"/\\\[\]:;|=,+*?<>@%\x00-\x1f]{1,20}\z)"_s);
    if (!computer.match(config.computerName).hasMatch())
        throw Platform::Error(
            vexoText("'{0}' isn't a computer name that Windows accepts: up to 15 letters, digits and hyphens.",
                     "'{0}', Windows'un kabul ettiği bir bilgisayar adı değil: en fazla 15 harf, rakam ve kısa çizgi.",
                     {config.computerName}));
    if (!user.match(config.username).hasMatch())
        throw Platform::Error(vexoText("'{0}' isn't a user name that Windows accepts.",
                                       "'{0}', Windows'un kabul ettiği bir kullanıcı adı değil.", {config.username}));
}

Config WindowsUnattendSeedBuilder::firstBootConfig(const VMMachineSpec& machine, Config preset, const QString& password,
                                                   const QString& sshPublicKey) {
    preset.username = FirstBoot::user(machine);
    preset.password = password;
    if (!sshPublicKey.isEmpty()) preset.sshAuthorizedPublicKey = sshPublicKey;
    return preset;
}

QByteArray WindowsUnattendSeedBuilder::answerFile(const Config& config) {
    check(config);
    QByteArray file;
    QXmlStreamWriter xml(&file);
    xml.setAutoFormatting(true);
    xml.writeStartDocument();
    Answer("unattend", Answers{installerPass(config), specializePass(config), firstLogonPass(config)})
        .with("xmlns", u"urn:schemas-microsoft-com:unattend"_s)
        .with("xmlns:wcm", u"http://schemas.microsoft.com/WMIConfig/2002/State"_s)
        .write(xml);
    xml.writeEndDocument();
    if (xml.hasError())
        throw Platform::Error(vexoText("The options hold a character that an answer file can't.",
                                       "Seçenekler, yanıt dosyasının alamayacağı bir karakter içeriyor."));
    return file;
}

QString WindowsUnattendSeedBuilder::buildUnattendISO(const Config& config, const QString& outputPath) {
    QList<DiscFile> files{{u"autounattend.xml"_s, answerFile(config)}};
    if (config.enableOpenSSHServer) {
        files.append({u"enable-ssh.ps1"_s, enableSSHScript});
        if (config.sshAuthorizedPublicKey)
            files.append({u"authorized_keys"_s, config.sshAuthorizedPublicKey->trimmed().toUtf8() + '\n'});
    }
    writeDiscImage(outputPath, u"OEMDRV"_s, files);
    return outputPath;
}
