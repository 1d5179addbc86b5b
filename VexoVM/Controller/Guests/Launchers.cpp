// Hands a guest to another program of the host, or its command line to the user where there is no such program.
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Suite/VexoSuiteApp.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/SSHCommand.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <QMimeDatabase>

using namespace Qt::StringLiterals;
using Platform::GuestNetwork::Endpoint;

namespace {

QString hostAndPort(const Endpoint& endpoint) { return endpoint.host + u':' + QString::number(endpoint.port); }
QString inAddress(const QString& text) { return QString::fromLatin1(QUrl::toPercentEncoding(text)); }

QUrl suiteLink(VexoSuiteApp app, const QString& verb, const SSHCommand::Login& login) {
    const bool hasUsualPort = login.port == VMGuestSSHExecEngine::sshPort;
    return QUrl(app.slug() + "://" + verb + "?host=" + inAddress(login.target.host) +
                "&user=" + inAddress(login.target.user) + (hasUsualPort ? QString() : u"&port=%1"_s.arg(login.port)));
}

// Nothing where it isn't installed.
std::optional<VexoProcessResult> runADB(const QString& target, std::stop_token quitting) {
    const QString home = Platform::Files::home();
    const auto adb = VexoBinaryLocator::locate(
        "adb", {home + "/Android/Sdk/platform-tools", home + "/Library/Android/sdk/platform-tools"});
    if (!adb) return {};
    return VexoProcessRunner::run(*adb, {"connect", target}, {.cancellation = quitting});
}

} // namespace

QCoro::Task<Endpoint> VMStudioGuests::reachSSH(QUuid id) {
    const auto endpoint = co_await byAddress(id, VMGuestSSHExecEngine::sshPort);
    if (!endpoint) throw Platform::Error(vexoText("Guest IP not discovered yet.", "Misafir IP henüz alınmadı."));
    co_return *endpoint;
}

// A rule of the user's comes first: its port stays the same from run to run, and clients remember what they opened.
QCoro::Task<std::optional<Endpoint>> VMStudioGuests::reachService(VMMachineSpec machine, quint16 guestPort) {
    if (const auto forward = byForward(machine, guestPort)) co_return forward;
    co_return co_await byAddress(machine.id, guestPort);
}

Operation VMStudioGuests::openSSHInSuiteTerminal(QUuid id) {
    const Endpoint endpoint = co_await reachSSH(id);
    const SSHCommand::Login login{
        VMGuestSSHExecEngine::validateSSHTarget(endpoint.host, studio.requireMachine(id).sshUsername), endpoint.port};
    const QString command = SSHCommand::shell(login);
    studio.desktop.setClipboardText(command);
    if (studio.desktop.open(suiteLink(VexoSuiteApp::vexoTerminal, "connect", login))) co_return {};
    co_return {vexoText("Copied SSH command: {0}", "SSH komutu panoya kopyalandı: {0}", {command})};
}

Operation VMStudioGuests::openSFTPInSuiteFileTransfer(QUuid id) {
    const Endpoint endpoint = co_await reachSSH(id);
    const SSHCommand::Login login{
        VMGuestSSHExecEngine::validatePlainTarget(endpoint.host, studio.requireMachine(id).sshUsername), endpoint.port};
    if (studio.desktop.open(suiteLink(VexoSuiteApp::vexoTransfer, "sftp", login))) co_return {};
    studio.desktop.setClipboardText(SSHCommand::fileTransfer(login));
    co_return {vexoText("Copied SFTP command to clipboard.", "SFTP komutu panoya kopyalandı.")};
}

// The editor finds the guest by its alias: without an entry for it, it would open on nothing.
Operation VMStudioGuests::openInVSCode(QUuid id, bool useCursor) {
    const Endpoint endpoint = co_await requireSSHEndpoint(id);
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString user = VMGuestSSHExecEngine::validatePlainTarget(endpoint.host, machine.sshUsername).user;
    co_await writeSSHConfig();
    const QString alias = sshAlias(id), name = machine.name;
    const QString folder = user == u"root" ? "/root" : "/home/" + user;
    const QUrl link(QString(useCursor ? "cursor" : "vscode") + "://vscode-remote/ssh-remote+" + inAddress(alias) +
                    QString::fromLatin1(QUrl::toPercentEncoding(folder, "/")));
    if (studio.desktop.open(link))
        co_return {.text = useCursor ? vexoText("Opening '{0}' ({1}) in Cursor Remote-SSH…",
                                                "'{0}' ({1}) Cursor Remote-SSH ile açılıyor…", {name, alias})
                                     : vexoText("Opening '{0}' ({1}) in VS Code Remote-SSH…",
                                                "'{0}' ({1}) VS Code Remote-SSH ile açılıyor…", {name, alias}),
                   .goesOn = true};
    studio.desktop.setClipboardText((useCursor ? "cursor --remote " : "code --remote ") +
                                    shellQuoted("ssh-remote+" + alias) + u' ' + shellQuoted(folder));
    co_return {useCursor ? vexoText("Cursor URI not registered — copied CLI command to clipboard.",
                                    "Cursor bulunamadı — terminal komutu panoya kopyalandı.")
                         : vexoText("VS Code URI not registered — copied CLI command to clipboard.",
                                    "VS Code bulunamadı — terminal komutu panoya kopyalandı.")};
}

Operation VMStudioGuests::launchWindowsRDP(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto endpoint = co_await reachService(machine, 3389);
    if (!endpoint)
        throw Platform::Error(vexoText(
            "Start the Windows VM first (or enable the Windows RDP 3390→3389 port forward) before launching RDP.",
            "RDP başlatmadan önce Windows VM'i çalıştırın (veya Windows RDP 3390→3389 port yönlendirmesini "
            "etkinleştirin)."));
    const QString file = machine.bundlePath + "/connect.rdp", place = hostAndPort(*endpoint), name = machine.name;
    const QString content = VMSecurityVaultEngine::buildWindowsRDPFileContent(
        {endpoint->host, endpoint->port, machine.sshUsername, machine.displayWidth, machine.displayHeight});
    co_await Platform::inBackground(OwnFiles::replace, file, content.toUtf8(), Platform::Files::sharedFile);
    // Until a client has registered its kind, the file is plain text and would open in an editor.
    const bool isKnown = QMimeDatabase().mimeTypeForFile(file).name() != u"text/plain";
    if (isKnown && studio.desktop.open(QUrl::fromLocalFile(file)))
        co_return {vexoText("Launched Remote Desktop (.rdp) for '{0}' at {1}.",
                            "'{0}' için Uzak Masaüstü (.rdp) {1} adresinde açıldı.", {name, place})};
    studio.desktop.reveal(file);
    co_return {vexoText("Generated connect.rdp ({0}) — open with a remote-desktop client.",
                        "connect.rdp ({0}) oluşturuldu — bir uzak masaüstü istemcisiyle açabilirsiniz.",
                        {"rdp://" + place})}; // which can be typed where no file is taken
}

Operation VMStudioGuests::connectAndroidADB(QUuid id) {
    constexpr quint16 adbPort = 5555;
    const auto endpoint = co_await reachService(studio.requireMachine(id), adbPort);
    const QString target = hostAndPort(endpoint.value_or(Endpoint{"127.0.0.1", adbPort}));
    const QString command = "adb connect " + target;
    studio.desktop.setClipboardText(command);
    const auto result = co_await Platform::inBackground(runADB, target, studio.work().quitting());
    if (!result)
        co_return {vexoText(
            "Copied `adb connect {0}` to clipboard (install Android platform-tools for 1-click connect).",
            "`adb connect {0}` panoya kopyalandı (tek tık bağlantı için Android platform-tools kurabilirsiniz).",
            {target})};
    const QString output = result->stdoutString().trimmed();
    if (result->exitCode == 0 && output.contains(u"connected to"))
        co_return {"ADB: " + output}; // refused, it exits with 0 too
    const QString reason = output.isEmpty() ? result->stderrString().trimmed() : output;
    throw Platform::Error(vexoText("`adb connect {0}` didn't connect (copied to clipboard).",
                                   "`adb connect {0}` bağlanamadı (panoya da kopyalandı).", {target}) +
                          (reason.isEmpty() ? QString() : " ADB: " + reason));
}
