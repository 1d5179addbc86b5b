#include "VexoVMCore/Guests/SSHCommand.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Network/GuestOrigin.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Guests/GuestFiles.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
namespace Files = Platform::Files;

namespace SSHCommand {

static const QString ssh = u"/usr/bin/ssh"_s;

static QStringList destination(const Login& login) {
    return {"-p", QString::number(login.port), "--", login.address()};
}

// ssh reads no configuration, but is told who the user is by theirs, and which old algorithms they put up with.
static QStringList unattended(const Login& login) {
    static const QSet<QString> taken{"identityfile",         "identityagent",     "identitiesonly",
                                     "certificatefile",      "pkcs11provider",    "securitykeyprovider",
                                     "gssapiauthentication", "ciphers",           "macs",
                                     "kexalgorithms",        "hostkeyalgorithms", "pubkeyacceptedalgorithms"};
    QStringList options{"-F", "none",
                        "-o", "BatchMode=yes",
                        "-o", "ConnectTimeout=15",
                        "-o", "ServerAliveInterval=3",       // a guest that was reset says so only when spoken to,
                        "-o", "ServerAliveCountMax=1000000", // and a paused one may be silent for long
                        "-o", "StrictHostKeyChecking=accept-new",
                        "-o", "UserKnownHostsFile=/dev/null",
                        "-o", "LogLevel=ERROR",
                        "-o", "SendEnv=LANG LC_*"};
    // The way into a guest is an address of this computer: what the user has told ssh about localhost holds there too.
    QStringList question{"-G"};
    if (login.target.host == QLatin1StringView(Platform::GuestOrigin::entrance))
        question += {"-o", "HostName=127.0.0.1", "-o", "CanonicalizeHostname=always"};
    const auto settings = VexoProcessRunner::run(ssh, question + destination(login), {.keptStdout = 1 << 20});
    for (const QString& line : settings.stdoutString().split(u'\n'))
        if (const QString key = line.section(u' ', 0, 0); taken.contains(key))
            options << "-o" << key + u"=\""_s + line.section(u' ', 1) + u'"';
    return login.card.isEmpty() ? options : options + QStringList{"-o", u"KnownHostsCommand="_s + check(login.card)};
}

// In the language of today, and of the newest version. Without room for that the last one does.
static QString checkingScript() {
    const QString path = Files::applicationSupport() + u"/PellandOn/VexoVM/GuestLogins/is-it-the-guest.sh"_s;
    const QString refusal =
        vexoText("The guest may have led this login on to another computer, so it was stopped. If you trust what "
                 "answers there, run this and log in again:",
                 "Misafir bu oturumu başka bir bilgisayara yönlendirmiş olabilir; bu yüzden durduruldu. Orada yanıt "
                 "verene güveniyorsanız bunu çalıştırıp yeniden oturum açın:");
    const QByteArray script = renderGuestFile(u"is-it-the-guest.sh"_s, {{"refusal", shellQuoted(refusal)}}).toUtf8();
    if (OwnFiles::contents(path) == script) return path;
    Platform::survives([&] {
        Files::makeFolder(QFileInfo(path).path());
        OwnFiles::replace(path, script);
    });
    return path;
}

QString check(const QString& card) {
    static const QRegularExpression special(uR"(([\\"]))"_s);
    const QString script = checkingScript().replace(special, uR"(\\1)"_s).replace(u'%', u"%%"_s);
    // The script may be gone, or be on another computer that has the same configuration.
    return uR"(/bin/bash -c '[ ! -e "$0" ] || . "$0"' "%1" %I %K %2 %h %r %p %n %H %t)"_s.arg(script, card);
}

Line run(const Login& login, const QString& command) {
    return {ssh, unattended(login) + destination(login) << command};
}

Line copy(const Login& login, const QStringList& items, const QString& folder) {
    return {u"/usr/bin/scp"_s, QStringList{"-r"} + unattended(login) +
                                   QStringList{"-P", QString::number(login.port), "--"} + items +
                                   QStringList{login.address() + u':' + folder}};
}

// A guest can list files without end, and sftp keeps them all before it prints the first.
Line fileCommands(const Login& login) {
    return {u"/usr/bin/prlimit"_s,
            QStringList{"--as=500000000", "/usr/bin/sftp"} + unattended(login) +
                QStringList{"-b", "-", "-P", QString::number(login.port), "--", login.address()}};
}

// A guest that has refused a login may take this one and say nothing.
Line probe(Login login) {
    login.card.clear(); // it does nothing, wherever it is led
    return {u"/usr/bin/timeout"_s, QStringList{"30", ssh, "-v"} + unattended(login) + destination(login) << "exit 0"};
}

QStringList forwarding(const Login& login) { return unattended(login) + destination(login); }

QString shell(const QString& alias) { return u"ssh "_s + alias; }

static QString typed(const QString& program, const QString& portOption, const Login& login) {
    const bool isUsual = login.port == VMGuestSSHExecEngine::sshPort;
    return program + (isUsual ? QString() : u" %1 %2"_s.arg(portOption).arg(login.port)) + u' ' +
           shellQuoted(login.address());
}

QString shell(const Login& login) { return typed(u"ssh"_s, u"-p"_s, login); }
QString fileTransfer(const Login& login) { return typed(u"sftp"_s, u"-P"_s, login); }
QString giveKey(const Login& login) { return typed(u"ssh-copy-id"_s, u"-p"_s, login); }

} // namespace SSHCommand
