#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/SocketPair.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Guests/DroppedFiles.h"
#include "VexoVMCore/Guests/FolderTar.h"
#include "VexoVMCore/Guests/GuestFiles.h"
#include "VexoVMCore/Guests/SSHCommand.h"
#include "VexoVMCore/Machines/VMGuestRecipe.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QDirIterator>
#include <QElapsedTimer>
#include <QRegularExpression>
#include <csignal>

namespace VMGuestSSHExecEngine {

using namespace Qt::StringLiterals;

static bool isSafe(const QString& part) {
    return !part.startsWith(u'-') && std::ranges::none_of(part, [](QChar c) {
        return c.isSpace() || c.category() == QChar::Other_Control || c.category() == QChar::Other_Format;
    });
}

static bool isPlain(const QString& part) {
    static const QRegularExpression word(uR"(\A[\p{L}\p{N}_][\p{L}\p{M}\p{N}_.@+\\-]*\z)"_s);
    return word.match(part).hasMatch();
}

static Target validated(const QString& host, const QString& username, bool (*accepts)(const QString&)) {
    Target target{host.trimmed(), username.trimmed()};
    if (target.user.isEmpty()) target.user = u"ubuntu"_s;
    if (target.host.isEmpty() || !accepts(target.host)) throw VMGuestExecError::invalidTarget(host);
    if (!accepts(target.user)) throw VMGuestExecError::invalidTarget(username);
    return target;
}

Target validateSSHTarget(const QString& host, const QString& username) { return validated(host, username, isSafe); }
Target validatePlainTarget(const QString& host, const QString& username) { return validated(host, username, isPlain); }

static QString keptText(const VexoProcessResult& result) {
    if (!result.stdoutWasCut) return result.stdoutString();
    return vexoText("[… only the last {0} KB of the output are kept]", "[… çıktının yalnızca son {0} KB'ı saklanır]",
                    {keptOutput / 1024}) +
           u'\n' + result.stdoutString();
}

static VexoProcessResult runLine(const SSHCommand::Line& line, const VexoProcessRunner::Options& options = {}) {
    return VexoProcessRunner::run(line.program, line.arguments, options);
}

// Which the guest would let in, if only it could be opened: no agent holds it, and ssh was told never to ask.
static QString lockedKey(const SSHCommand::Login& login) {
    static const QRegularExpression accepted(uR"(Server accepts key: ([^-\s]\S*))"_s);
    return accepted.match(runLine(SSHCommand::probe(login)).stderrString()).captured(1);
}

// ssh doesn't say that the password, which it was told never to ask for, is of no use here. This asks the guest again.
static QString explainedError(const VexoProcessResult& result, const SSHCommand::Login& login) {
    const QString said = result.stderrString();
    if (result.exitCode != noConnection || !said.contains(login.address() + u": Permission denied ("_s)) return said;
    if (const QString key = lockedKey(login); !key.isEmpty()) {
        if (said.contains(u"\"%1\": bad permissions"_s.arg(key))) // sticks know no others
            return said + vexoText("The guest knows your key, but ssh uses none that others can read. Run `{0}`.",
                                   "Misafir anahtarınızı tanıyor, ancak ssh başkalarının okuyabildiği bir anahtarı "
                                   "kullanmaz. `{0}` çalıştırın.",
                                   {u"chmod 600 "_s + shellQuoted(key)});
        const QString command = u"ssh-add "_s + shellQuoted(key);
        return said + vexoText("The guest knows your key, which has a passphrase. Run `{0}` where VexoVM was started.",
                               "Misafir anahtarınızı tanıyor, ancak anahtarın parolası var. VexoVM'in başlatıldığı "
                               "yerde `{0}` çalıştırın.",
                               {command});
    }
    if (said.contains(u": Permission denied (publickey)"_s)) // as cloud images do
        return said + vexoText("The guest lets in only keys that it knows, and yours isn't one. 'Build & Attach "
                               "Cloud-Init ISO' gives it yours at its next start.",
                               "Misafir yalnızca tanıdığı anahtarları kabul ediyor, sizinki bunlardan biri değil. "
                               "'Cloud-Init ISO Üret & Bağla', bir sonraki açılışında ona sizinkini verir.");
    const QString command = SSHCommand::giveKey(login);
    return said +
           vexoText("VexoVM logs in with your SSH key only. Give it to the guest: {0} (if your account there "
                    "has another name, enter that as 'SSH User' in 'Network & Shares' first)",
                    "VexoVM yalnızca SSH anahtarınızla oturum açar. Onu misafire verin: {0} (oradaki hesabınızın "
                    "adı başkaysa önce onu 'Ağ & Klasörler' içinde 'SSH User' olarak girin)",
                    {command});
}

QCoro::Task<VMGuestExecResult> runCommand(Platform::GuestNetwork::Endpoint endpoint, VMMachineSpec machine,
                                          QString command, VexoProcessRunner::Options options) {
    const SSHCommand::Login login{validateSSHTarget(endpoint.host, machine.sshUsername), endpoint.port, endpoint.card};
    const auto line = machine.guestOS == VMGuestOS::windows ? SSHCommand::run : SSHCommand::runScript;
    QElapsedTimer timer;
    timer.start();
    options.keptStdout = keptOutput;
    const auto [result, complaint] = co_await Platform::inBackground([=] {
        const VexoProcessResult result = runLine(line(login, command), options);
        return std::pair(result, explainedError(result, login));
    });
    co_return VMGuestExecResult{.id = QUuid::createUuid(),
                                .command = command,
                                .exitCode = result.exitCode,
                                .standardOutput = keptText(result),
                                .standardError = complaint,
                                .durationSeconds = double(timer.elapsed()) / 1000,
                                .executedAt = QDateTime::currentDateTimeUtc(),
                                .wasStopped = options.interruption.stop_requested() && result.exitCode != 0};
}

// Nothing where no folder will do.
struct WritableShare {
    QString hostPath, nameInGuest;
};
static std::optional<WritableShare> writableShare(const VMMachineSpec& spec) {
    if (spec.seesFolderAsDisk()) return {};
    const QList<VMSharedFolder>& folders = spec.sharedFolders;
    for (qsizetype i = 0; i < folders.size(); ++i)
        if (!folders[i].readOnly && Platform::isThere(folders[i].hostPath) && QFileInfo(folders[i].hostPath).isDir())
            return WritableShare{folders[i].hostPath, namesInGuest(folders)[i]};
    return {};
}

bool hasWritableShare(const VMMachineSpec& spec) { return writableShare(spec).has_value(); }

static std::optional<QString> copyToSharedFolder(const QStringList& paths, const VMMachineSpec& spec) {
    const auto share = writableShare(spec);
    if (!share) return {};
    for (const QString& path : paths) DroppedFiles::copyInto({share->hostPath, u"VexoVM-Inbox"_s}, path);
    const QString dropped =
        vexoText("Dropped {0} item(s) → /mnt/VexoShare/{1}/VexoVM-Inbox/",
                 "{0} öğe bırakıldı → /mnt/VexoShare/{1}/VexoVM-Inbox/", {paths.size(), share->nameInGuest});
    if (spec.guestOS != VMGuestOS::linux) return dropped;
    const QString mount = mountSharedFoldersCommand();
    return dropped + vexoText(" (if the guest hasn't mounted it: {0})", " (misafir onu bağlamadıysa: {0})", {mount});
}

// The items in a folder of ours, no two of one name and none of a name that is taken.
static QStringList gathered(const QStringList& paths, const DroppedFiles::Workplace& workplace,
                            const QStringList& taken) {
    QStringList items;
    for (const QString& path : paths) items << QDir(path).dirName();
    items = DroppedFiles::freeNames(items, taken);
    for (qsizetype i = 0; i < paths.size(); ++i) {
        items[i] = workplace.path(items[i]);
        DroppedFiles::copy(paths[i], items[i], FileTree::Content::linked);
    }
    return items;
}

static void requireTransferred(qint32 exitCode, const QString& problem) {
    if (exitCode == 0) return;
    throw VMGuestExecError::transferFailed(VexoProcessError::nonZeroExit(exitCode, problem).text());
}

// scp follows links, so those stay behind that lead out of what is sent. Returns how many.
static QCoro::Task<int> copyWithSCP(QStringList paths, SSHCommand::Login login, QString folder, QStringList taken) {
    co_return co_await Platform::inBackground([=] {
        const DroppedFiles::Workplace workplace;
        const QStringList items = gathered(paths, workplace, taken);
        const int leftOut = workplace.removeLinksOut();
        const auto result = runLine(SSHCommand::copy(login, items, folder));
        requireTransferred(result.exitCode, result.stderrString());
        return leftOut;
    });
}

// What is in a folder of the user's home, which is made if need be. It takes no shell, whose language may be any.
static QCoro::Task<QStringList> namesInGuestFolder(SSHCommand::Login login, QString folder) {
    const VexoProcessRunner::Options run{.environment = {{"LC_ALL", "C.UTF-8"}}, // else it spells out foreign letters
                                         .input = u"@-mkdir %1\n@cd %1\n@ls -1a\n"_s.arg(folder).toUtf8(),
                                         .keptStdout = 16 << 20};
    const auto result = co_await Platform::inBackground([=] { return runLine(SSHCommand::fileCommands(login), run); });
    requireTransferred(result.exitCode, result.stderrString());
    if (result.stdoutWasCut)
        throw VMGuestExecError::transferFailed(
            vexoText("{0} holds too many items.", "{0} içinde çok fazla öğe var.", {folder}));
    co_return result.stdoutString().split(u'\n');
}

struct Sent {
    QString folder;
    int linksLeftOut = 0;
};

// Unpacking replaces what it finds: so it fills a new folder beside the items' places, which the script that comes last
// gives them. The downloads may lie on another drive than the home, and have room where that has none. An earlier copy
// that was cut off can go, but may still wait there for more, and then clears up: so each has a folder of its own.
static QString unpacking(const QString& files) {
    qint64 size = 0;
    QDirIterator all(files, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (all.hasNext()) size += all.nextFileInfo().size();
    return renderGuestFile(u"begin-copy.sh"_s, {{"kilobytes", QString::number(size >> 10)}});
}

// One stream, which the guest unpacks: scp would wait for it several times a file. Nothing where there is no tar, as in
// the smallest installations of some distributions.
static QCoro::Task<std::optional<Sent>> copyAsStream(QStringList paths, SSHCommand::Login login) {
    co_return co_await Platform::inBackground([=]() -> std::optional<Sent> {
        const DroppedFiles::Workplace workplace;
        gathered(paths, workplace, {});
        Sent sent{.linksLeftOut = workplace.removeLinksOut()};
        const SSHCommand::Line line = SSHCommand::runScript(login, unpacking(workplace.path({})));
        Platform::SocketPair sockets;
        VexoProcessResult result;
        const auto keepIn = [](QByteArray& said) {
            return [&said](const QByteArray& text) { said = (said + text).right(1 << 15); };
        };
        const Platform::ChildProcess guest({.program = line.program,
                                            .arguments = line.arguments,
                                            .input = sockets.theirs.get(),
                                            .output = {.handler = keepIn(result.stdout)},
                                            .error = {.handler = keepIn(result.stderr)},
                                            .signalWhenApplicationEnds = SIGTERM});
        sockets.theirs.close();
        try {
            FolderTar::send(workplace.path({}), u"finish-copy.sh"_s, renderGuestFile(u"finish-copy.sh"_s).toUtf8(),
                            sockets.ours.get());
        } catch (const FolderTar::ReceiverLeft&) { // its exit code and its complaint say more
        }
        sockets.ours.close();
        result.exitCode = guest.exit().result().code;
        if (result.exitCode == 127) return {};
        requireTransferred(result.exitCode, explainedError(result, login));
        sent.folder = result.stdoutString().trimmed().section(u'\n', -1); // after what a login says
        return sent;
    });
}

QCoro::Task<QString> transferFilesToGuest(QStringList paths, VMMachineSpec spec, std::optional<QString> guestIP) {
    if (paths.isEmpty()) co_return vexoText("No files to transfer.", "Aktarılacak dosya yok.");
    if (const auto shared = co_await Platform::inBackground(copyToSharedFolder, paths, spec)) co_return *shared;
    if (!guestIP || guestIP->isEmpty()) throw VMGuestExecError::guestIPUnavailable();
    const Target target = validatePlainTarget(*guestIP, spec.sshUsername);
    const auto endpoint = co_await Platform::GuestNetwork::reach(spec.id, target.host, sshPort);
    const SSHCommand::Login login{{endpoint.host, target.user}, endpoint.port, endpoint.card};
    std::optional<Sent> sent;
    if (spec.guestOS != VMGuestOS::windows) sent = co_await copyAsStream(paths, login); // Windows has no such shell
    if (!sent) {
        const QString folder = u"Downloads/"_s;
        sent = {folder, co_await copyWithSCP(paths, login, folder, co_await namesInGuestFolder(login, folder))};
    }
    const QString text =
        vexoText("SCP transferred {0} item(s) → {1}@{2}:{3}", "SCP ile {0} öğe aktarıldı → {1}@{2}:{3}",
                 {paths.size(), target.user, target.host, sent->folder});
    if (sent->linksLeftOut == 0) co_return text;
    co_return text + vexoText(" (without {0} link(s) that lead elsewhere)",
                              " (başka yere götüren {0} bağlantı gönderilmedi)", {sent->linksLeftOut});
}

} // namespace VMGuestSSHExecEngine
