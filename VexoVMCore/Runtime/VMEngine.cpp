/*
 * Keeps one session for each machine that starts or runs, and passes calls for a machine on to it.
 * start() enters a session in the map and lets it live as a task of its own, and the session
 * reports back through its listener, whose end callback takes it out again. Most calls go through
 * guestOf and so reach only a guest that is up, while stopping by force, the console and port
 * forwards also reach one that is still starting. Sessions can end during any wait, so the map is
 * asked again afterwards.
 */
#include "VexoVMCore/Runtime/VMEngine.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Network/DHCPLeaseParser.h"
#include "VexoVMCore/Runtime/QEMUEngineError.h"
#include "VexoVMCore/Runtime/VMSession.h"

using namespace Platform;

VMEngine::~VMEngine() {
    for (const Session& session : std::as_const(m_sessions)) {
        // The callbacks hold a pointer to this engine, so they go first. Without the end callback,
        // nothing removes a session from the map during this loop either.
        session->listener = {};
        spawn(session->forceOff());
    }
}

VMEngine::Session VMEngine::guestOf(const QUuid& vmID) const {
    const Session found = session(vmID);
    return found && found->isUp() ? found : nullptr;
}

QCoro::Task<VMStartOutcome> VMEngine::start(VMMachineSpec machine, StartOptions options) {
    const QUuid id = machine.id;
    // Nothing is awaited between this look and the insertion below, so two calls can't both make a
    // session for one machine. The second waits for the first one's start, or is refused if it
    // differs about the burner.
    if (const Session earlier = session(id)) {
        if (earlier->options.burner != options.burner) throw VMMachineBusy(VMMachineClaim::Use::running);
        co_return {.acceleration = (co_await earlier->started()).acceleration}; // the rest is news only once
    }
    const Session session = makeSession(machine, options);
    session->listener = {.status =
                             [this, id](const VMRuntimeStatus& status) {
                                 if (onStatusChange) onStatusChange(id, status);
                             },
                         .serialOutput =
                             [this, id](const QString& text) {
                                 if (onSerialOutput) onSerialOutput(id, text);
                             },
                         .address =
                             [this, id](const QString& address) {
                                 // Looked up by id: a shared pointer captured here would make the
                                 // session own itself through its listener.
                                 forwardPorts(*m_sessions.value(id));
                                 if (onGuestAddress) onGuestAddress(id, address);
                             },
                         .reset =
                             [this, id] {
                                 if (onGuestReset) onGuestReset(id);
                             },
                         .mountsLost =
                             [this, id] {
                                 if (onMountsLost) onMountsLost(id);
                             },
                         .end =
                             [this, id] {
                                 // The forwards end with the run, before the session is forgotten
                                 // and isRunning turns false.
                                 m_forwards.stopAll(id);
                                 m_sessions.remove(id);
                             }};
    // Entered before it begins to live, as the address callback expects to find it in the map.
    m_sessions.insert(id, session);
    spawn(session->live());
    co_return co_await session->started();
}

QCoro::Task<> VMEngine::pause(QUuid vmID) {
    if (const Session guest = guestOf(vmID)) co_await guest->pause();
}

QCoro::Task<> VMEngine::pauseForMemory(QUuid vmID) {
    const Session guest = guestOf(vmID);
    if (!guest) co_return;
    guest->hostLacksMemory = true;
    // Resets the mark on failure too. It is set before pausing, so that it holds for the whole of
    // the pause request.
    const auto paused = qScopeGuard([guest] { guest->hostLacksMemory = false; });
    co_await guest->pause();
}

QCoro::Task<> VMEngine::resume(QUuid vmID) {
    if (const Session guest = guestOf(vmID)) co_await guest->resume();
}

QCoro::Task<> VMEngine::requestGracefulShutdown(QUuid vmID) {
    if (const Session guest = guestOf(vmID)) co_await guest->shutDown(shutdownPatience);
}

QCoro::Task<> VMEngine::forceStop(QUuid vmID) {
    // Not guestOf, since a machine whose guest isn't up yet must be stoppable too.
    if (const Session found = session(vmID)) co_await found->forceOff();
}

bool VMEngine::isForcedOff(const QUuid& vmID) const {
    const Session found = session(vmID);
    return found && found->isStopAsked();
}

QCoro::Task<QMap<QUuid, VMTerminationLoss>> VMEngine::stopAllForTermination(bool hibernateFirst,
                                                                            std::function<bool()> isWaitedFor) {
    const VMTermination how{hibernateFirst, shutdownGrace, isWaitedFor};
    if (hibernateFirst) co_await promiseRoom();
    // The tasks begin as they are made, so all machines are ending before the first is awaited:
    // three guests that each use up the grace take about one grace together, not three. values()
    // is a copy, which keeps the loop valid when a session leaves the map.
    std::map<QUuid, QCoro::Task<VMTerminationLoss>> ends;
    for (const Session& session : m_sessions.values())
        ends.emplace(session->specSnapshot.id, session->endForTermination(how));
    QMap<QUuid, VMTerminationLoss> lost;
    // Only losses that test true are entered, so an empty map means that nothing was lost.
    for (auto& [id, end] : ends)
        if (const VMTerminationLoss loss = co_await end) lost.insert(id, loss);
    co_return lost;
}

std::optional<VMMachineClaim> VMEngine::claim(const QUuid& vmID) const {
    const Session guest = guestOf(vmID);
    return guest ? guest->claim() : std::nullopt;
}

QCoro::Task<VMSnapshot> VMEngine::snapshotRunning(VMMachineSpec machine, QString name, QString notes) {
    using namespace DiskAndAPFSSnapshotEngine;
    const Session guest = guestOf(machine.id);
    if (!guest || guest->options.burner)
        throw Error(vexoText("The machine doesn't run on its own disk.", "Makine kendi diskinde çalışmıyor."));
    const auto [snapshot, room] = co_await inBackground(beginLiveSnapshot, *guest->claim(), machine, name, notes);
    // Takes its values as parameters, which a coroutine keeps in its own frame. Captures would
    // stay in the lambda object instead.
    const auto complete = [](Session guest, VMSnapshot snapshot, VMMachineSpec machine) -> QCoro::Task<> {
        const QString copy = machine.snapshotFilePath(snapshot.diskCloneFilename);
        // Without a clone the disk's contents are still to come, and the running session copies
        // them. Either way the file is synced before the caller gets a snapshot to record.
        if (!snapshot.usedAPFSClone) co_await guest->copyDisk(copy);
        co_await inBackground(syncFile, copy);
    };
    // The cleanup has to be awaited, which a catch block doesn't allow, so the failure is kept,
    // the files are deleted, and then it is thrown on.
    if (const Failure failure = co_await Failure::of(complete(guest, snapshot, machine))) {
        co_await inBackground(deleteSnapshotFiles, snapshot, machine);
        failure.rethrow();
    }
    co_return snapshot;
}

void VMEngine::syncPortForwards(const VMMachineSpec& machine) {
    const Session found = session(machine.id);
    if (!found) return;
    // The session has its own copy of the rules, as specSnapshot isn't updated here. While the
    // guest has no address this is all that happens, and the address callback forwards the ports
    // later.
    found->portForwards = machine.portForwards;
    found->networkConditionProfile = machine.networkConditionProfile;
    forwardPorts(*found);
}

void VMEngine::forwardPorts(const VMSession& session) {
    if (const auto& address = session.resolvedGuestIP())
        m_forwards.syncRules(session.specSnapshot.id, *address, session.portForwards, session.networkConditionProfile);
}

QCoro::Task<QHash<QUuid, QString>> VMEngine::refreshGuestIPAddresses(QList<VMMachineSpec> machines) {
    for (const VMMachineSpec& machine : machines) syncPortForwards(machine);
    QList<DHCPLeaseParser::Target> targets;
    // The last field is true for a bridged card and for a guest without a known address.
    for (const Session& session : std::as_const(m_sessions))
        if (const auto card = session->isUp() ? session->networkCard() : std::nullopt)
            targets.append({session->specSnapshot.id, card->usedMACAddress(),
                            !card->bridge.isEmpty() || !session->resolvedGuestIP()});
    if (targets.isEmpty()) co_return {};
    const QMap<QUuid, QString> found =
        co_await inBackground(DHCPLeaseParser::resolveGuestIPsBatch, targets, GuestNetwork::leasesFile());
    QHash<QUuid, QString> addresses;
    for (const auto& [id, address] : found.asKeyValueRange()) {
        // Asked again, as the guest may have ended while the leases were read.
        const Session guest = guestOf(id);
        if (!guest) continue;
        guest->suggestAddress(address);
        // What the session now holds, which needn't be the address just suggested.
        addresses.insert(id, *guest->resolvedGuestIP());
    }
    co_return addresses;
}

// Null both for a machine without a session and for a session without a console, so the callers
// below need one check only.
static VMSerialConsoleBridge* consoleOf(const std::shared_ptr<VMSession>& session) {
    return session ? session->serialBridge() : nullptr;
}

QString VMEngine::serialOutput(const QUuid& vmID) const {
    const auto* console = consoleOf(session(vmID));
    return console ? console->currentOutput() : QString();
}

bool VMEngine::sendSerialLine(const QUuid& vmID, const QString& line) {
    auto* console = consoleOf(session(vmID));
    if (console) console->sendLine(line);
    return console != nullptr;
}

bool VMEngine::sendSerialCtrlC(const QUuid& vmID) {
    auto* console = consoleOf(session(vmID));
    if (console) console->sendCtrlC();
    return console != nullptr;
}

void VMEngine::clearSerialOutput(const QUuid& vmID) {
    if (auto* console = consoleOf(session(vmID))) console->clearOutput();
}

// The co_await is never reached, but it makes this a coroutine. Without it the error would leave
// the call itself and not the task.
template<class T = void> static QCoro::Task<T> refuse() {
    throw QEMUEngineError::unsupported();
    co_await std::suspend_never(); // a task, so that whoever awaits it gets the refusal
}

// An engine with the ability overrides the operation. These stay for one without it.
QCoro::Task<> VMEngine::hibernate(QUuid, bool) { return refuse(); }
QCoro::Task<> VMEngine::attachHotPlugISO(QUuid, QString, Disc) { return refuse(); }
QCoro::Task<> VMEngine::detachHotPlugISO(QUuid) { return refuse(); }
QCoro::Task<qint64> VMEngine::setLiveMemoryBalloon(QUuid, qint64) { return refuse<qint64>(); }
QCoro::Task<int> VMEngine::hotSyncSharedFolders(VMMachineSpec) { return refuse<int>(); }
QCoro::Task<QString> VMEngine::reconfigureLiveDisplay(QUuid, qint64, qint64, bool) { return refuse<QString>(); }
