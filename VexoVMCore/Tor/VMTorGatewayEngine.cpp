/*
 * Runs Tor as a child process and turns its log into a published status. start() makes a Run and
 * spawns follow(), which waits for the previous process to go, then has runToItsEnd() write the
 * torrc, launch Tor and await its exit. Meanwhile the log arrives on the main thread in
 * consumeTorLogChunk(), whose first progress lets start() return. m_run names the current run:
 * code that resumes after a wait compares its own run with it and leaves the status alone when
 * they differ.
 */
#include "VexoVMCore/Tor/VMTorGatewayEngine.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Tor/TorControlPort.h"
#include "VexoVMCore/Tor/TorDnsPort.h"
#include "VexoVMCore/Tor/TorLogReader.h"
#include "VexoVMCore/Tor/VMTorGatewayError.h"
#include <QTcpServer>
#include <csignal>

namespace Files = Platform::Files;

struct VMTorGatewayEngine::Run {
    Run() {
        launched.start();
        over.start();
    }
    std::optional<Platform::ChildProcess> process;
    TorLogReader log;
    // The first progress line sets listens. It decides whether a later end counts as a failed
    // launch or as an unexpected end.
    bool listens = false, askedForCountries = false;
    std::optional<QString> firstProblem; // since its last progress: the cause, of which further ones follow
    // Set before launched finishes through follow(), because start() looks at it right after that.
    // It stays empty for a run that was stopped or replaced, so start() then returns without an
    // error.
    std::optional<QString> launchFailure;
    // The first finishes at the first progress or at the end of follow(), whichever is earlier,
    // the second only at the end of follow().
    QPromise<void> launched, over; // for better or worse
    std::stop_source stopped;
};

VMTorGatewayEngine::~VMTorGatewayEngine() {
    endTasks();
    // stop() publishes, and nobody should be called back from a half-destroyed engine.
    onStatusChange = nullptr;
    stop();
}

QString VMTorGatewayEngine::defaultStorageRootURL() { return Files::applicationSupport() + "/PellandOn/VexoVM/Tor"; }

void VMTorGatewayEngine::publish() {
    if (onStatusChange) onStatusChange(m_status);
}

QCoro::Task<> VMTorGatewayEngine::start(TorConfiguration configuration) {
    const VMTorBridgeMode mode = configuration.bridgeMode;
    // Whatever can be missing is checked before stop(), so a refused start leaves the running Tor
    // as it was.
    const auto program = TorPrograms::locateTorBinary(), transport = TorPrograms::locatePluggableTransport(mode);
    if (!program) throw VMTorGatewayError::torBinaryMissing();
    if (mode != VMTorBridgeMode::none && TorConfiguration::sanitizeBridgeLines(configuration.bridgeLines).isEmpty())
        throw VMTorGatewayError::bridgeLinesRequired();
    if (TorPrograms::needsTransport(mode) && !transport) throw VMTorGatewayError::bridgeTransportMissing(mode);

    stop();
    const RunPtr run = m_run = std::make_shared<Run>();
    m_status = {.isRunning = true,
                .ports = configuration.ports,
                .exitCountry = TorConfiguration::sanitizeCountryCode(configuration.exitCountry),
                .bridgeMode = mode,
                .lastNotice = "Starting Tor circuit…"};
    publish();
    // Each run gets the future of the one before it and leaves its own in m_lastRun. Three quick
    // starts thus form a chain, and no two processes compete for the ports and the data folder.
    Platform::spawn(follow(run, std::exchange(m_lastRun, run->over.future()), *program, configuration, transport));
    co_await run->launched.future();
    if (run->launchFailure) throw VMTorGatewayError::launchFailed(*run->launchFailure);
}

QCoro::Task<> VMTorGatewayEngine::follow(RunPtr run, QFuture<void> earlierRun, QString program,
                                         TorConfiguration configuration, std::optional<QString> transport) {
    // Runs on every way out, after launchFailure is set, so neither start() nor the next run waits
    // for ever.
    const auto finish = qScopeGuard([run] {
        run->launched.finish();
        run->over.finish();
    });
    co_await earlierRun; // it holds the ports and the folder until then
    QString why;
    try {
        why = co_await runToItsEnd(run, program, configuration, transport);
    } catch (const std::exception& error) {
        why = Platform::errorText(error);
    }
    // A run that was stopped or replaced ends here silently: its end was wanted, and the status
    // belongs to another by now.
    if (run != m_run) co_return;
    // Set before stop(), which publishes it along with the stopped state and doesn't clear it.
    m_status.lastError = why;
    stop();
    if (!run->listens)
        run->launchFailure = why;
    else if (onUnexpectedEnd)
        onUnexpectedEnd(why);
}

// Tor says itself why it can't have one when none is free.
static TorPorts freePorts(TorPorts wanted, quint16 dns) {
    // Ports given out already are remembered, because each probe closes its server at once and the
    // port would look free again. With 9150 busy, socks gets 9151, and control, which wanted 9151,
    // moves on to 9152.
    QList<quint16> taken;
    const auto next = [&](quint16 first) {
        for (int port = first; port <= std::min(first + TorPorts::tried, 65535); ++port)
            if (!taken.contains(port) && QTcpServer().listen(QHostAddress::LocalHost, quint16(port)))
                return taken.emplaceBack(quint16(port));
        return first;
    };
    const quint16 socks = next(wanted.socks), httpTunnel = next(wanted.httpTunnel), control = next(wanted.control);
    return {.socks = socks, .httpTunnel = httpTunnel, .dns = dns, .control = control};
}

// Returns why it ended.
QCoro::Task<QString> VMTorGatewayEngine::runToItsEnd(RunPtr run, QString program, TorConfiguration configuration,
                                                     std::optional<QString> transport) {
    // It may have been stopped while it waited for the earlier run.
    if (run != m_run) co_return {};
    // A local of this coroutine, so it lives until Tor has exited.
    const TorDnsPort dnsPort(configuration.ports.dns);
    // The ports really taken go into both the torrc and the status, since askControlPort() and
    // probeExitIP() read them from there.
    m_status.ports = configuration.ports = freePorts(configuration.ports, dnsPort.port());
    publish();
    const QString torrcFile = m_root + "/torrc",
                  torrc = configuration.renderTorrc({dataFolder(), cookieFile(), dnsPort.torAddress(), transport});
    co_await Platform::inBackground([root = m_root, data = dataFolder(), torrcFile, torrc] {
        Files::makePrivateFolder(root);
        Files::makePrivateFolder(data);
        OwnFiles::replace(torrcFile, torrc.toUtf8(), Files::privateFile); // bridges are secrets
    });
    // stop() finds no process to end before the emplace below. Without this check a run stopped
    // during the file work would still launch Tor, and nothing would end it.
    if (run != m_run) co_return {};

    // The process keeps this callback and the run owns the process, so a shared pointer here would
    // keep both alive in a circle. The chunk is handled on the main thread, where alive and the
    // current run are checked before the engine is touched.
    const auto read = [this, alive = lifetime(), weakRun = std::weak_ptr(run)](const QByteArray& chunk) {
        Platform::onMainThread([=, this] {
            if (const RunPtr run = weakRun.lock(); alive && run && run == m_run) consumeTorLogChunk(run, chunk);
        });
    };
    run->process.emplace(Platform::ChildProcess::Options{.program = program,
                                                         .arguments = {"-f", torrcFile},
                                                         .output = {read},
                                                         .error = {read},
                                                         .signalWhenApplicationEnds = SIGKILL});
    const Platform::ChildProcess::Exit exit = co_await run->process->exit();
    // Where it had ended before it was awaited, its last words are still in the main thread's queue.
    const auto logIsRead = std::make_shared<Platform::Wakeup>();
    // Queued behind those chunks, this wakes the coroutine after they have been consumed, so
    // firstProblem is complete when the text below is built.
    Platform::onMainThread([logIsRead] { logIsRead->wake(); });
    co_await *logIsRead;
    const QString end =
        exit.signal ? vexoText("Tor was ended by signal {0}", "Tor, {0} sinyaliyle sonlandırıldı", {exit.signal})
                    : vexoText("Tor exited with code {0}", "Tor {0} koduyla sonlandı", {exit.code});
    // The result reads like "Tor exited with code 1. Tor can't listen on port 9150: …".
    co_return run->firstProblem ? end + ". " + *run->firstProblem : end;
}

void VMTorGatewayEngine::consumeTorLogChunk(const RunPtr& run, const QByteArray& chunk) {
    for (const TorLogReader::News& news : run->log.read(chunk)) {
        if (news.problem) {
            m_status.lastError = news.problem;
            // The status shows the latest problem, while the run keeps the first one for the
            // message at its end.
            if (!run->firstProblem) run->firstProblem = news.problem;
        } else {
            // newsIn() fills either the problem or the percentage, so the percentage is there in
            // this branch. Progress shows that the earlier problem was overcome, but lastError
            // stays visible until 100%.
            run->firstProblem.reset();
            m_status.bootstrapPercent = *news.percent;
            m_status.isBootstrapped = *news.percent >= 100;
            m_status.lastNotice = QString("Tor Bootstrapped %1%").arg(*news.percent);
            if (m_status.isBootstrapped) m_status.lastError.reset();
            run->listens = true;
            run->launched.finish();
            // Before, it is busy reading its files and doesn't answer.
            if (*news.percent > 0 && !m_status.exitCountry.isEmpty() && !std::exchange(run->askedForCountries, true))
                Platform::spawn(warnIfCountriesAreUnknown(run));
        }
        publish();
    }
}

// Without its table of countries Tor finds no exit in any, and waits for ever without a word.
QCoro::Task<> VMTorGatewayEngine::warnIfCountriesAreUnknown(RunPtr run) {
    try {
        // An answer ending in "=0" means the table is absent; any other leaves the status alone.
        const QString answer = co_await askControlPort("GETINFO ip-to-country/ipv4-available");
        if (run != m_run || !answer.endsWith(u"=0")) co_return;
        m_status.lastError = vexoText("Tor can't choose an exit country without its GeoIP file. Install it once with: ",
                                      "Tor, GeoIP dosyası olmadan çıkış ülkesi seçemez. Bir kez şununla kurun: ") +
                             TorPrograms::installHint();
        publish();
    } catch (const VMTorGatewayError&) {
        run->askedForCountries = false; // again at its next step
    }
}

void VMTorGatewayEngine::stop() {
    // Cleared first, so that whatever the old run still reports is ignored. A second call finds
    // nothing and publishes nothing.
    const RunPtr run = std::exchange(m_run, nullptr);
    if (!run) return;
    // Reaches a probeExitIP() under way through the token it was given.
    run->stopped.request_stop();
    // The process may need a while to end; the next start() waits for that through m_lastRun. The
    // error, the ports and the country stay in the status.
    if (run->process) run->process->stop();
    m_status.isRunning = m_status.isBootstrapped = false;
    m_status.bootstrapPercent = 0;
    m_status.verifiedExitIP = m_status.lastNotice = std::nullopt;
    publish();
}

QCoro::Task<QString> VMTorGatewayEngine::askControlPort(QByteArray command) {
    if (!m_run) throw VMTorGatewayError::notRunning();
    // The port and the cookie's path are read here, on the main thread, before the work moves to
    // the background.
    co_return co_await Platform::inBackground(askTorControlPort, m_status.ports.control, cookieFile(), command);
}

QCoro::Task<> VMTorGatewayEngine::requestNewIdentity() {
    const RunPtr run = m_run;
    co_await askControlPort("SIGNAL NEWNYM");
    // Tor may have been stopped or replaced during the request, and the notice would then describe
    // the wrong one.
    if (run != m_run) co_return;
    m_status.lastNotice = "Requested fresh Tor circuit (NEWNYM)…";
    publish();
}

QCoro::Task<TorExitCheck> VMTorGatewayEngine::probeExitIP() {
    const RunPtr run = m_run;
    if (!run || !run->listens) co_return {}; // whoever has the port now isn't ours
    const TorExitCheck check =
        co_await Platform::inBackground(TorExitCheck::through, m_status.ports.socks, run->stopped.get_token());
    if (run != m_run) co_return {};
    // An answer through Tor proves more than the log does, so it completes the bootstrap even if
    // 100% was not read yet. The address is dereferenced below, so confirmsTor() must imply that
    // there is one.
    if (check.confirmsTor()) {
        m_status.verifiedExitIP = check.ip;
        m_status.isBootstrapped = true;
        m_status.bootstrapPercent = 100;
        m_status.lastNotice = "Tor Exit IP verified: " + *check.ip;
        m_status.lastError.reset();
        publish();
    }
    co_return check;
}
