// Files on their way into a guest, by the best way that it offers.
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/Tools/VMWindowsGuestToolsISOBuilder.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "VexoVMCore/Network/MachineNetwork.h"

using namespace std::chrono_literals;

Operation VMStudioGuests::sendFilesPanel(QUuid id) {
    const QString name = studio.requireMachine(id).name;
    const QStringList paths = co_await studio.work().attended(studio.desktop.chooseFiles(
        {.prompt = vexoText("Send to {0}", "{0} İçine Gönder", {name}), .folders = true, .multiple = true}));
    co_return co_await transferDroppedFilesToGuest(id, paths);
}

// Every way counts what it was given as sent.
static void requireDroppedFiles(const QStringList& paths) {
    for (const QString& path : paths)
        if (!Platform::isThere(path)) throw Platform::Files::Error(path, Platform::systemError(ENOENT));
}

static QString sendingText(const VMMachineSpec& machine) {
    return vexoText("Sending files to '{0}'…", "Dosyalar '{0}' makinesine gönderiliyor…", {machine.name});
}

Operation VMStudioGuests::transferDroppedFilesToGuest(QUuid id, QStringList paths) {
    if (paths.isEmpty()) throw Declined();
    co_await Platform::inBackground(requireDroppedFiles, paths);
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto progress = studio.work().showProgress(sendingText(machine), id);
    if (guestDropBridge.isAgentConnected(id)) co_return co_await dropThroughAgent(machine, paths);

    const bool isWindows = machine.guestOS == VMGuestOS::windows;
    Outcome sent;
    Platform::Failure onDisc;
    if (isWindows && machine.enableUSBController && studio.action(VMMachineAction::hotPlugISO, id).isAvailable()) {
        onDisc = co_await Platform::Failure::of(dropOnDisc(machine, paths), &sent);
        if (!onDisc) co_return sent;
        studio.logger.error("VEXODROP hot-plug USB fallback triggered: " + onDisc.text(), "general");
    }
    const Platform::Failure failure = co_await Platform::Failure::of(dropWithoutAgent(machine, paths), &sent);
    if (!failure) co_return sent;
    // Without a network that leads here, the disc was the only way, and VexoTools would fetch nothing either.
    if (!studio.status(id).isLive() || !MachineNetwork::hostAddress(machine))
        throw Platform::Error((onDisc ? onDisc : failure).text());
    if (isWindows) studio.logger.warn("Files don't get into '" + machine.name + "': " + failure.text(), "general");
    const QString reason =
        isWindows ? vexoText("Click 'VexoTools' to install Windows Guest Tools (1 double-click) for direct "
                             "Host ↔ Windows drag & drop.",
                             "Doğrudan Ana Makine ↔ Windows sürükle-bırak için 'VexoTools' düğmesine tıklayıp "
                             "Windows içine tek tıkla Guest Tools kurun.")
                  : failure.text();
    // A browser in the guest can still fetch them.
    const auto items = co_await guestDropBridge.enqueueFiles(paths, id, agentFor(machine).vmName);
    Platform::spawn(waitForGuest(machine, items, 0s));
    throw Declined(reason, true); // nobody has it yet, as the line of the waiting says
}

Operation VMStudioGuests::dropWithoutAgent(VMMachineSpec machine, QStringList paths) {
    const QUuid id = machine.id;
    if (co_await Platform::inBackground(VMGuestSSHExecEngine::hasWritableShare, machine))
        co_return {co_await VMGuestSSHExecEngine::transferFilesToGuest(paths, machine, {})};
    if (machine.guestOS != VMGuestOS::windows) co_await answersWithin(id, patienceFor(id));
    // Names are looked up before they are taken: of two transfers at once, one would replace what the other brought.
    co_await Platform::until(*this, Platform::withoutLimit, [&] { return !m_receivingVMIDs.contains(id); });
    m_receivingVMIDs.insert(id);
    const auto ended = atExit([this, id] { m_receivingVMIDs.remove(id); });
    co_return {co_await VMGuestSSHExecEngine::transferFilesToGuest(paths, machine, studio.status(id).guestIPAddress)};
}

QString VMStudioGuests::waitingText(const VMMachineSpec& machine, qsizetype itemCount) const {
    return vexoText("{0} item(s) wait for '{1}' to fetch them with VexoTools or the Browser Drop Portal.",
                    "{0} öğe, '{1}' VexoTools veya Tarayıcı Drop Portal ile alana kadar bekliyor.",
                    {itemCount, machine.name});
}

qsizetype VMStudioGuests::countWaiting(const QUuid& id, const QList<VMDroppedItemRecord>& items) const {
    const auto pending = guestDropBridge.pendingItems(id);
    return std::ranges::count_if(items, [&](const VMDroppedItemRecord& item) { return pending.contains(item); });
}

// Quitting throws away what the guest hasn't fetched by then. So it is work under way, of which people hear before, and
// which they can cancel. VexoTools may be at it for as long as `fetching`.
QCoro::Task<> VMStudioGuests::waitForGuest(VMMachineSpec machine, QList<VMDroppedItemRecord> items,
                                           std::chrono::seconds fetching) {
    const auto progress = studio.work().showProgress(sendingText(machine), machine.id);
    const std::stop_token stop = progress.diskWork().stop;
    const auto isOver = [&] { return countWaiting(machine.id, items) == 0 || stop.stop_requested(); };
    const auto isOff = [&] { return !facts(studio.status(machine.id).state).isActive; };
    co_await Platform::until(*this, fetching, [&] { return isOver() || isOff(); });
    if (!isOver()) progress.leaveToGuest(waitingText(machine, countWaiting(machine.id, items)));
    co_await Platform::until(*this, Platform::withoutLimit, isOver);
    guestDropBridge.withdraw(machine.id, items);
}

// What was seen lately may be a browser, or an agent that has ended since: only an acknowledged item has arrived.
Operation VMStudioGuests::dropThroughAgent(VMMachineSpec machine, QStringList paths) {
    constexpr qint64 slowBytesPerSecond = 2 << 20;
    const auto items = co_await guestDropBridge.enqueueFiles(paths, machine.id, agentFor(machine).vmName);
    qint64 bytes = 0;
    for (const VMDroppedItemRecord& item : items) {
        bytes += item.sizeBytes;
        m_awaitedItems.insert(item.id, {});
    }
    const auto forgotten = atExit([this, items] {
        for (const VMDroppedItemRecord& item : items) m_awaitedItems.remove(item.id);
    });
    const std::chrono::seconds slowest(20 + bytes / slowBytesPerSecond), limit = std::min(slowest, 120s);
    const QString& name = machine.name;
    const bool haveAllGone =
        co_await Platform::until(*this, limit, [&] { return countWaiting(machine.id, items) == 0; });
    for (const VMDroppedItemRecord& item : items)
        if (const QString problem = m_awaitedItems.value(item.id); !problem.isEmpty()) throw Platform::Error(problem);
    if (haveAllGone) {
        co_return {vexoText("Sent {0} item(s) directly to '{1}' Desktop via VexoTools!",
                            "{0} öğe VexoTools ile doğrudan '{1}' Masaüstüne gönderildi!", {items.size(), name})};
    }
    Platform::spawn(waitForGuest(machine, items, slowest - limit));
    throw Declined(waitingText(machine, countWaiting(machine.id, items)));
}

QString VMStudioGuests::dropDisc(const VMMachineSpec& machine) { return machine.bundlePath + "/VexoDrop.iso"; }

Operation VMStudioGuests::dropOnDisc(VMMachineSpec machine, QStringList paths) {
    const QString disc = dropDisc(machine), count = QString::number(paths.size());
    co_await Platform::inBackground(VMWindowsGuestToolsISOBuilder::buildInstantDropUSBISO, paths, agentFor(machine),
                                    disc);
    co_await studio.engine(machine.id).attachHotPlugISO(machine.id, disc, VMEngine::Disc::ours);
    co_return {
        vexoText("Mounted VEXODROP USB drive in Windows with {0} item(s) — open it in Explorer (double-click "
                 "VexoTools/Install-VexoTools.bat once for direct Desktop drops!).",
                 "{0} öğe Windows'ta VEXODROP sanal USB sürücüsü olarak takıldı — Dosya Gezgini'nden açın (doğrudan "
                 "Masaüstüne bırakma için VexoTools/Install-VexoTools.bat dosyasını bir kez çalıştırın!).",
                 {count})};
}
