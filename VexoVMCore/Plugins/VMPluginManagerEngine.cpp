/*
 * Keeps plug-ins as folders with a manifest each, joins them with the states of one JSON file, and
 * runs at most one daemon for an identifier. Every change of a state reads the whole file, alters
 * one entry and writes it back. A daemon's command passes SafeCommand::of() before
 * startHostDaemon() takes it. From then on follow() waits for its end, takes it out of m_daemons
 * and reports it, and stopHostDaemon() relies on that.
 */
#include "VexoVMCore/Plugins/VMPluginManagerEngine.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Guests/MaskSecrets.h"
#include "VexoVMCore/Plugins/VMPluginPackage.h"
#include <QDeadlineTimer>
#include <QDir>
#include <QMutex>
#include <QTcpSocket>
#include <csignal>

QString VMPluginManagerEngine::defaultPluginsRootURL() {
    return Platform::Files::applicationSupport() + "/PellandOn/VexoVM/Plugins";
}

// ------------------------------------------------------------------------------------------------ files
VMPluginManagerEngine::States VMPluginManagerEngine::readStates() {
    // Cleared first, so that a missing file leaves nothing of an earlier read for the next write.
    m_document = {};
    if (!Platform::hasFile(stateFile())) return {};
    try {
        return m_document.read<States>(OwnFiles::read(stateFile()));
    } catch (const Json::Error&) {
        // The damaged file is moved away before empty states are returned, or the next
        // writeStates() would replace it. Any error other than Json::Error leaves it in place and
        // goes to the caller, so updateState() then ends without writing.
        const QString when = QString::number(QDateTime::currentMSecsSinceEpoch());
        Platform::Files::moveOver(stateFile(), stateFile() + ".damaged-" + when);
        if (onStateFileProblem)
            onStateFileProblem(vexoText("The plugins' settings were damaged and are kept as {0}.damaged-{1}.",
                                        "Eklenti ayarları hasarlıydı ve {0}.damaged-{1} olarak saklandı.",
                                        {stateFile(), when}));
        return {};
    }
}

void VMPluginManagerEngine::writeStates(const States& states) {
    Platform::Files::makeFolder(pluginsRootURL);
    OwnFiles::replace(stateFile(), m_document.write(states), Platform::Files::privateFile);
}

QList<VMInstalledPlugin> VMPluginManagerEngine::installed() const {
    QList<VMInstalledPlugin> plugins;
    for (const QFileInfo& folder : QDir(pluginsRootURL).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) try {
            plugins.append({readPluginPackage(folder.filePath()), {}, folder.filePath()});
        } catch (const Platform::Error&) {
        }
    // Two folders that claim one identifier would share their secrets: it is that one's which has it for a name.
    const QList<VMInstalledPlugin> all = plugins;
    // Counted in a copy, as the list shrinks meanwhile. Of the folders "a" and "a-old" that both
    // claim the identifier "a", "a" stays; if neither had that name, both would be dropped.
    plugins.removeIf([&](const VMInstalledPlugin& plugin) {
        const auto hasItsID = [&](const VMInstalledPlugin& other) { return other.manifest.id == plugin.manifest.id; };
        return QFileInfo(plugin.manifestDirectoryPath).fileName() != plugin.manifest.id &&
               std::ranges::count_if(all, hasItsID) > 1;
    });
    return plugins;
}

// A plug-in may lie in a folder with another name than its identifier, so the manifests are asked
// first. This reads all of them on each call.
QString VMPluginManagerEngine::folderOf(const QString& id) const {
    for (const VMInstalledPlugin& plugin : installed())
        if (plugin.manifest.id == id) return plugin.manifestDirectoryPath;
    return Platform::Files::child(pluginsRootURL, id);
}

// When the states can't be read, that is told and the plug-ins are still listed. One without a
// state gets the defaults: enabled, without autostart.
QList<VMInstalledPlugin> VMPluginManagerEngine::loadInstalledPlugins() {
    States states;
    try {
        Platform::Files::makeFolder(pluginsRootURL);
        states = readStates();
    } catch (const Platform::Error& error) {
        if (onStateFileProblem) onStateFileProblem(error.text());
    }
    QList<VMInstalledPlugin> plugins = installed();
    for (VMInstalledPlugin& plugin : plugins) plugin.state = states.value(plugin.manifest.id);
    std::ranges::stable_sort(plugins, {},
                             [](const VMInstalledPlugin& plugin) { return plugin.manifest.name.toLower(); });
    return plugins;
}

void VMPluginManagerEngine::install(const VMPluginManifest& manifest) {
    // The identifier becomes part of a path below, so it has to pass before folderOf() sees it.
    manifest.check();
    const QString folder = folderOf(manifest.id), file = folder + "/plugin.json";
    const QByteArray bytes = Json::write(manifest);
    mustBeReadable(file, bytes); // it may be longer than the one that it comes from
    Platform::Files::makeFolder(folder);
    OwnFiles::replace(file, bytes);
}

void VMPluginManagerEngine::followCatalog() {
    for (const VMInstalledPlugin& plugin : loadInstalledPlugins()) {
        const auto current = VMPluginCatalog::find(plugin.manifest.id);
        if (!current) continue;
        const QString digest = plugin.manifest.digest(), currentDigest = current->digest();
        if (digest != currentDigest) {
            // The copy matches neither the version it was marked with nor a known unmarked one, so
            // somebody has edited it and it stays. A copy of version A marked A becomes B when the
            // catalogue has B.
            if (digest != plugin.state.catalogDigest && !VMPluginCatalog::unmarkedDigests().contains(digest)) continue;
            install(*current);
        }
        // Also reached by a copy that equals the catalogue's but lacks the mark. If the mark could
        // not be written after an install, the next run therefore sets it.
        if (plugin.state.catalogDigest != currentDigest)
            updateState(current->id, [&](VMInstalledPluginState& state) { state.catalogDigest = currentDigest; });
    }
}

void VMPluginManagerEngine::remove(const QString& id) {
    // A folder that doesn't exist counts as removed, so a state that was left behind can still be
    // cleared.
    const QString folder = folderOf(id);
    // A link may lead to the folder in which somebody develops the plug-in.
    if (!(QFileInfo(folder).isSymLink() ? QFile::remove(folder) : QDir(folder).removeRecursively()))
        throw Platform::Files::Error(folder, vexoText("It could not be removed.", "Kaldırılamadı."));
    States states = readStates();
    if (states.remove(id)) writeStates(states);
}

void VMPluginManagerEngine::updateState(const QString& id, const std::function<void(VMInstalledPluginState&)>& change) {
    States states = readStates();
    // An identifier without an entry gets a default state here. If the change throws, nothing is
    // written.
    change(states[id]);
    writeStates(states);
}

// ------------------------------------------------------------------------------------------------ daemons
struct VMPluginManagerEngine::Daemon {
    QStringList secrets;
    bool wasAskedToEnd = false;
    QMutex mutex;
    QByteArray output; // its end
    // Declared last, so it is destroyed first, while the output and the mutex that its callbacks
    // use still exist.
    std::unique_ptr<Platform::ChildProcess> process;

    void heard(const QByteArray& bytes) {
        const QMutexLocker lock(&mutex);
        // At most the last 65536 bytes stay, however much a daemon writes.
        output = (output + bytes).right(1 << 16);
    }
    // Empty when the exit was ok or asked for. Secrets are masked before the text is cut to its
    // last 300 characters; the other way round, the cut could split a secret and leave a part that
    // no longer matches.
    QString problem(const Platform::ChildProcess::Exit& exit) {
        if (exit.ok() || wasAskedToEnd) return {};
        const QMutexLocker lock(&mutex);
        return vexoText("The daemon ended with code {0}. ", "Servis {0} koduyla sona erdi. ", {exit.code}) +
               maskSecrets(QString::fromUtf8(output), secrets).trimmed().right(300);
    }
};

// The arguments are taken by value, because this coroutine outlives the call that spawned it. The
// daemon leaves m_daemons before the callback runs, so whoever is told may start it again.
QCoro::Task<> VMPluginManagerEngine::follow(QString id, std::shared_ptr<Daemon> daemon) {
    const auto exit = co_await daemon->process->exit();
    m_daemons.remove(id);
    if (onRuntimeStatusChanged) onRuntimeStatusChanged(id, {.problem = daemon->problem(exit)});
}

static void mustNotBeGuests(const QStringList& words) {
    for (const QString& word : words) {
        // "--config=/srv/a.conf" gives "/srv/a.conf". A word without a slash stays whole and is
        // passed over.
        const QString path = word.mid(word.indexOf(u'/')); // also of --option=/path
        if (path.startsWith(u'/') && Platform::GuestGround::guestsCanChange(path))
            throw Platform::Error(
                vexoText("Guests can change {0}. Choose a file for this computer outside of what they share.",
                         "Misafirler {0} dosyasını değiştirebilir. Bu bilgisayar için, onlarla paylaşılan klasörlerin "
                         "dışında bir dosya seçin.",
                         {path}));
    }
}

QCoro::Task<VMPluginManagerEngine::SafeCommand> VMPluginManagerEngine::SafeCommand::of(VMPluginHostCommand command,
                                                                                       QStringList login) {
    QStringList words = QStringList{command.program} + command.arguments + command.environment.values();
    // Words of the login are spared by exact match only; a path that merely contains one is still
    // checked.
    words.removeIf([&](const QString& word) { return login.contains(word); });
    co_await Platform::inBackground(mustNotBeGuests, words);
    co_return SafeCommand(command);
}

QCoro::Task<> VMPluginManagerEngine::startHostDaemon(QString id, SafeCommand safe, QStringList secretsToMask,
                                                     QList<quint16> ports) {
    const VMPluginHostCommand& command = safe.m_command;
    if (m_daemons.contains(id)) throw Platform::Error(vexoText("It is running already.", "Zaten çalışıyor."));
    const auto daemon = std::make_shared<Daemon>();
    daemon->secrets = secretsToMask;
    // A plain pointer: a shared one would make the daemon own a process whose callbacks own the
    // daemon, and neither would ever be freed.
    const auto heard = [daemon = daemon.get()](const QByteArray& bytes) { daemon->heard(bytes); };
    // A killed studio signals its own children only. timeout, here without a limit, hands that on to all of theirs.
    const QStringList supervised = QStringList{"--kill-after=3", "0", command.program} + command.arguments;
    // timeout looks the program up and hands on its exit code, so a program that doesn't exist
    // shows as an early exit with code 127.
    daemon->process =
        std::make_unique<Platform::ChildProcess>(Platform::ChildProcess::Options{.program = "/usr/bin/timeout",
                                                                                 .arguments = supervised,
                                                                                 .workingDirectory = folderOf(id),
                                                                                 .environment = command.environment,
                                                                                 .output = {heard},
                                                                                 .error = {heard},
                                                                                 .signalWhenApplicationEnds = SIGTERM});
    // Entered and reported as running before follow() is spawned. A daemon that ended at once
    // would otherwise stay in the table, or be reported as ended first.
    m_daemons.insert(id, daemon);
    if (onRuntimeStatusChanged) onRuntimeStatusChanged(id, {.isRunning = true});
    Platform::spawn(follow(id, daemon));
    // A wrong argument or a taken port shows by then. Others log in to a guest, or fail to, before they listen.
    co_await QCoro::sleepFor(std::chrono::milliseconds(600));
    // One limit for all the ports together. A daemon that still runs when it expires counts as
    // started, even if a port hasn't answered.
    const QDeadlineTimer latest(std::chrono::seconds(30));
    for (const quint16 port : ports)
        while (daemon->process->isRunning() && !latest.hasExpired() &&
               !co_await Platform::inBackground(isPortOnline, port))
            co_await QCoro::sleepFor(std::chrono::milliseconds(200));
    if (daemon->process->isRunning()) co_return;
    // An early exit that was ok or asked for has no problem text, and the call then returns
    // normally.
    if (const QString problem = daemon->problem(co_await daemon->process->exit()); !problem.isEmpty())
        throw Platform::Error(problem);
}

QCoro::Task<bool> VMPluginManagerEngine::stopHostDaemon(QString id) {
    const auto daemon = m_daemons.value(id);
    if (!daemon) co_return false;
    // Set before the stop, so that follow() finds no problem to report.
    daemon->wasAskedToEnd = true;
    daemon->process->stop();
    co_await daemon->process->exit();
    // Compares the daemon and not just the identifier, since a new one may have started under it
    // by now. After this wait, startHostDaemon() no longer refuses because of the old one.
    const auto isTold = [&] { return m_daemons.value(id) != daemon; };
    co_await Platform::until(*this, Platform::withoutLimit, isTold);
    co_return true;
}

void VMPluginManagerEngine::stopAllHostDaemons() {
    // All are asked to stop before any is waited for, so that their endings overlap.
    for (const auto& daemon : std::as_const(m_daemons)) {
        daemon->wasAskedToEnd = true;
        daemon->process->stop(std::chrono::seconds(1));
    }
    for (const auto& daemon : std::as_const(m_daemons)) daemon->process->exit().waitForFinished();
}

bool VMPluginManagerEngine::isPortOnline(quint16 port) {
    constexpr int toConnect = 180, toHangUp = 1500; // an emulated guest that is busy takes its time to refuse
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, port);
    if (!socket.waitForConnected(toConnect)) return false;
    // A service that greets answers at once. One that waits for its client to speak costs the full
    // 1500 ms and counts because it is still connected, which is why callers on the main thread
    // use a background task.
    return socket.waitForReadyRead(toHangUp) || socket.state() == QAbstractSocket::ConnectedState;
}
