/*
 * Connects the agents in the guests and the studio's events with what the person sees, and decides
 * whose clipboard text may pass. The constructor sets the bridge's callbacks and follows the
 * events: a machine that is about to start gets the bridge going, and the last one to come to rest
 * stops it. Who has the keyboard, and the desktop's clipboard count when they left it, are the
 * state by which text is let through in either direction. Each poll offers the host's new text to
 * the agents and looks for guests without an address.
 */
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "Platform/Desktop/Display.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Network/GuestWall.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// A PC with a legacy BIOS has a window of QEMU's own: only the X server knows that somebody works there.
static void noticeWindowOfQEMU(VMStudioViewModel& studio) {
    // One deadline for all guests. A default QDeadlineTimer has already expired, so the first call
    // goes through, and later ones at most four times a second.
    static QDeadlineTimer next; // a guest can have it asked for without end
    if (!next.hasExpired()) return;
    next.setRemainingTime(250);
    const auto program = Platform::programWithKeyboard();
    const auto id = program ? Platform::GuestNetwork::machineAt(Platform::GuestWall::originOf(*program)) : std::nullopt;
    // Where the program with the keyboard belongs to no machine, the last guest keeps its claim to
    // the clipboard.
    if (!id) return;
    studio.guests().giveKeyboard(*id);
    // Must follow giveKeyboard(), which clears the count. With it set, putOnHost() takes this
    // guest's text only until something else is copied on the host.
    studio.guests().clipboardAtLeaving = studio.desktop.clipboardChangeCount(); // they may be gone a moment later
}

VMStudioGuests::VMStudioGuests(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    auto& bridge = guestDropBridge;
    // Keeps the set current between polls; exchangeWithAgents() replaces it as a whole with the
    // bridge's own list.
    bridge.onAgentPresenceChanged = [this](const QUuid& id, bool connected) {
        if (connected)
            connectedGuestToolsVMIDs.insert(id);
        else
            connectedGuestToolsVMIDs.remove(id);
    };
    bridge.onFileReceivedFromGuest = [this](const QUuid& id, const QString& path) { fileReceived(id, path); };
    bridge.onLeftovers = [this](const QString& folder) {
        this->studio.warn(vexoText("What guests sent earlier can't be removed, and takes up space: ",
                                   "Misafirlerin daha önce gönderdikleri silinemiyor ve yer kaplıyor: ") +
                          folder);
    };
    bridge.machineAt = Platform::GuestNetwork::machineAt;
    bridge.onForeignAgent = [this](const QUuid& id) { tellOfForeignAgent(id); };
    bridge.onUploadFailed = [this](const QUuid& id, const QString& file, const QString& reason) {
        tellWhatStays(id, file, reason);
    };
    bridge.onItemRefused = [this](const QUuid& id, const VMDroppedItemRecord& item, const QString& reason) {
        itemRefused(id, item, reason);
    };
    bridge.sharesClipboard = [this](const QUuid& id) {
        // Comes first, because it may change lastConsoleWithKeyboard, by which the next line
        // decides.
        noticeWindowOfQEMU(this->studio);
        return sharesClipboard(id);
    };
    bridge.onGuestClipboardReceived = [this](const QUuid& id, const QString& text) {
        return putOnHost(id, text, m_clipboard);
    };

    // An agent that was installed in an earlier run calls as soon as its guest is up.
    on(studio.events.machineWillStart, [this](const VMMachineSpec& machine, Asker) {
        guestDropBridge.startIfNeeded();
        guestDropBridge.token(machine.id, machine.name);
    });
    on(studio.events.machineChanged, [this](const VMMachineSpec& before, const VMMachineSpec& now) {
        // A machine at rest needs nothing here: its next start passes the new name on.
        if (before.name != now.name && facts(this->studio.status(now.id).state).isActive)
            guestDropBridge.token(now.id, now.name);
    });
    on(studio.events.guestHasAddress, [this](const QUuid& id, const QString&) {
        // What a burner grows is thrown away with it.
        const auto machine = this->studio.machine(id);
        if (machine && machine->pendingAutoGrowPartition && !this->studio.status(id).isBurnerSession)
            Platform::spawn(growPartitionOnceReachable(id));
    });
    on(studio.events.guestHasResumed, [this](const QUuid& id) { Platform::spawn(correctClock(id)); });
    on(studio.events.statusChanged, [this](const QUuid& id, const VMRuntimeStatus& before) {
        const VMRunState now = this->studio.status(id).state;
        // Compared with the state before, so that another status change within the same pause
        // doesn't move the moment at which the clock stopped.
        if (now == VMRunState::paused && before.state != now)
            m_stoodStillSince.insert(id, QDateTime::currentDateTimeUtc());
        if (now == VMRunState::running && before.state == VMRunState::paused) Platform::spawn(correctClock(id));
    });
    on(studio.events.machineCameToRest, [this](const QUuid& id, const VMRuntimeStatus&) {
        // What belongs to one run ends with it. Without this, a machine that has come to rest
        // would still count as the one with the keyboard, and a foreign agent wouldn't be told of
        // again in the next run.
        guestDropBridge.forgetAgent(id);
        connectedGuestToolsVMIDs.remove(id);
        m_foreignAgents.remove(id);
        m_trimmed.remove(id);
        if (lastConsoleWithKeyboard == id) lastConsoleWithKeyboard.reset();
        // The bridge serves all machines, so it stops only when none runs any more.
        if (this->studio.runningCount() == 0) guestDropBridge.stop();
        // It takes as much room as what was dropped, and the next guest doesn't see it.
        if (const auto machine = this->studio.machine(id))
            Platform::inBackground([disc = dropDisc(*machine)] { QFile::remove(disc); });
    });
    on(studio.events.polled, [this] {
        // The missing network is looked for even when the bridge doesn't listen, as it has nothing
        // to do with agents.
        if (guestDropBridge.isListening()) exchangeWithAgents();
        tellOfMissingNetwork();
        for (const VMEngine* engine : this->studio.engines)
            for (const QUuid& id : engine->activeVMIDs()) Platform::spawn(trimWhileIdle(id));
    });
    // What waits for a guest may be large, and nobody can fetch it once the machine or the studio is gone.
    on(studio.events.machineRemoved, [this](const VMMachineSpec& machine) {
        guestDropBridge.withdraw(machine.id, guestDropBridge.pendingItems(machine.id));
    });
    on(studio.events.quitting, [this] {
        guestDropBridge.stop();
        // Deleted right here and not in the background, which quitting doesn't wait for.
        for (const VMMachineSpec& machine : *this->studio.machines)
            for (const VMDroppedItemRecord& item : guestDropBridge.pendingItems(machine.id))
                QFile::remove(item.stagedPath);
    });
    followMachinesInSSHConfig();
}

void VMStudioGuests::tellOfForeignAgent(const QUuid& id) {
    const auto machine = studio.machine(id);
    // Told once in a run: the id stays in the set until the machine comes to rest.
    if (!machine || m_foreignAgents.contains(id)) return;
    m_foreignAgents.insert(id);
    studio.warn(vexoText("'{0}' has the VexoTools of the machine that it was copied from. Install VexoTools there "
                         "again to exchange files with it.",
                         "'{0}' kopyalandığı makinenin VexoTools'unu taşıyor. Dosya alışverişi için VexoTools'u orada "
                         "yeniden kurun.",
                         {machine->name}),
                id);
}

// A program in there may offer thousands: they are one line, and what is too large another. Of the reasons that the
// guest gives, the latest stands.
void VMStudioGuests::tellWhatStays(const QUuid& id, const QString& file, const QString& reason) {
    const auto machine = studio.machine(id);
    // An empty reason stands for the size limit. The two topics keep refusals for size and the
    // guest's own reasons on separate lines.
    const QString name = machine ? machine->name : "VM", topic = reason.isEmpty() ? "too large" : "stays";
    // With three told before under the same topic, the fourth file appears as "name (+3)". The
    // shift by 20 bits below turns bytes into MB.
    const int others = studio.news.timesTold(id, topic);
    const QString files = others ? file + " (+" + QString::number(others) + u')' : file;
    const QString text =
        reason.isEmpty()
            ? vexoText("'{0}' stays in '{1}': VexoTools carries up to {2} MB. Use a shared folder or SFTP.",
                       "'{0}' '{1}' içinde kalıyor: VexoTools en çok {2} MB taşır. Paylaşılan klasör ya da "
                       "SFTP kullanın.",
                       {files, name, VMGuestDropBridgeServer::largestUpload >> 20})
            : vexoText("'{0}' stays in '{1}': {2}", "'{0}' '{1}' içinde kalıyor: {2}", {files, name, reason});
    studio.warn({.text = text, .machine = id, .topic = topic});
}

void VMStudioGuests::itemRefused(const QUuid& id, const VMDroppedItemRecord& item, const QString& reason) {
    const QString problem = VMGuestExecError::transferFailed(item.name + ": " + reason).text();
    // Where a sender waits for this item, it finds the reason in its entry and can report it; a
    // warning here would tell it twice.
    if (const auto awaited = m_awaitedItems.find(item.id); awaited != m_awaitedItems.end())
        *awaited = problem;
    else
        studio.warn(problem, id);
}

void VMStudioGuests::exchangeWithAgents() {
    connectedGuestToolsVMIDs.setAll(guestDropBridge.connectedVMIDs());
    const QSet<QUuid> agents = connectedGuestToolsVMIDs.all();
    // The host's clipboard isn't read unless a connected guest may have its text.
    if (!std::ranges::any_of(agents, [this](const QUuid& id) { return sharesClipboard(id); })) return;
    if (const auto text = m_clipboard.takeNewText()) guestDropBridge.updateHostClipboard(*text);
}

// As people write it: "~/Downloads".
static QString pathFromHome(const QString& path) {
    const QString home = Platform::Files::home();
    // The slash keeps a neighbour apart: with the home /home/me, /home/me/Downloads becomes
    // ~/Downloads, while /home/me2/x stays whole.
    return path.startsWith(home + '/') ? '~' + path.mid(home.size()) : path;
}

void VMStudioGuests::fileReceived(const QUuid& id, const QString& path) {
    lastReceivedFileByVM.set(id, path);
    const auto machine = studio.machine(id);
    const QString name = machine ? machine->name : "VM";
    const QString file = QFileInfo(path).fileName(), folder = pathFromHome(QFileInfo(path).path()), topic = "received";
    // Counts the earlier ones, so this file is added: with two told before, the text says three
    // files, and names the folder of the latest.
    const int others = studio.news.timesTold(id, topic); // since somebody last looked
    const VMNews received{.kind = VMNews::success,
                          .text = others ? vexoText("Received {0} files from '{1}' → {2}/",
                                                    "'{1}' makinesinden {0} dosya alındı → {2}/",
                                                    {others + 1, name, folder})
                                         : vexoText("Received '{0}' from '{1}' → {2}/",
                                                    "'{1}' makinesinden '{0}' alındı → {2}/", {file, name, folder}),
                          .machine = id,
                          .topic = topic};
    // Asked before the news is added, since it would otherwise be compared with itself.
    if (studio.news.isNew(received))
        studio.desktop.notify("VexoVM · " + name,
                              vexoText("Received '{0}' into {1}/", "'{0}' alındı: {1}/", {file, folder}));
    studio.news.add(received);
}

// A guest that nobody looks at reads no text that is meant for another.
bool VMStudioGuests::sharesClipboard(const QUuid& id) const {
    const auto machine = studio.machine(id);
    if (!machine || !machine->enableClipboardSync) return false;
    // A guest in QEMU's own window, on a host without a display, can never be given the keyboard
    // by a person, so it shares without it. A headless guest doesn't fall under this: it shares
    // only while it is the last console with the keyboard.
    const bool isInOwnWindow = !studio.abilities(*machine).consoleWindow && !studio.status(id).isHeadless;
    const bool canBeSeen = !isInOwnWindow || !qEnvironmentVariableIsEmpty("DISPLAY"); // see QemuProcess::launch()
    return lastConsoleWithKeyboard == id || !canBeSeen;
}

void VMStudioGuests::giveKeyboard(const QUuid& console) {
    // Moving from one guest straight to another leaves the first two seconds to deliver what was
    // cut there. Coming back to the same console records nothing, and only clears the count below.
    if (clipboardAtLeaving && lastConsoleWithKeyboard && lastConsoleWithKeyboard != console)
        m_left = {*lastConsoleWithKeyboard, *clipboardAtLeaving, QDeadlineTimer(2000)};
    lastConsoleWithKeyboard = console;
    clipboardAtLeaving.reset();
}

// Who works on the host has left the guest, which could else put a command in the place of what they copied there.
bool VMStudioGuests::putOnHost(const QUuid& id, const QString& text, GuestClipboard& clipboard) {
    const auto machine = studio.machine(id);
    if (!machine || !machine->enableClipboardSync) return false;
    const int latest = studio.desktop.clipboardChangeCount();
    const bool isLeft = lastConsoleWithKeyboard == id && clipboardAtLeaving;
    // Its agent may look for a text that was cut there only once that is to be pasted in the next guest.
    const bool isOnItsWay = m_left.console == id && !m_left.isRecent.hasExpired() && m_left.clipboard == latest;
    // Two ways in: the guest shares the clipboard, or its text is on its way to the next guest.
    // For a guest that was left at count 7, a copy on the host makes it 8, and the guest's text is
    // refused.
    if ((!sharesClipboard(id) && !isOnItsWay) || (isLeft && clipboardAtLeaving != latest)) return false;
    clipboard.putFromGuest(text);
    // The guest's own text has moved the count, too. Taking the new one lets its next text pass,
    // until somebody copies on the host.
    if (isLeft) clipboardAtLeaving = studio.desktop.clipboardChangeCount();
    if (isOnItsWay) hasTextOfAnother.post();
    return true;
}

// Neither SSH nor a forward would answer, and nobody would know why.
void VMStudioGuests::tellOfMissingNetwork() {
    constexpr int patience = 5 * 60; // an emulated guest takes up to two minutes
    for (const VMMachineSpec& machine : *studio.machines) {
        const QUuid id = machine.id;
        const VMRuntimeStatus status = studio.status(id);
        // Skips guests that can't be expected to have an address: too young, isolated, or started
        // with an installer disc. For a start at 12:00:00, the poll at 12:04:59 passes over it and
        // the first from 12:05:00 on tells. The start is then remembered, so the same run isn't
        // told of twice, but a later one may be.
        if (status.state != VMRunState::running || status.guestIPAddress || !status.startedAt ||
            status.startedAt->secsTo(QDateTime::currentDateTime()) < patience ||
            m_withoutNetwork.value(id) == status.startedAt || machine.networkMode == VMNetworkMode::isolated ||
            !machine.isoInstallerPath.value_or(QString()).isEmpty())
            continue;
        m_withoutNetwork[id] = *status.startedAt;
        studio.warn(VMNews{
            .text =
                vexoText("'{0}' has no network address yet. If its system was installed elsewhere, it may look for a "
                         "card of another name: `ip link` in the guest shows this one's, and /etc/network/interfaces "
                         "or /etc/netplan the one that it looks for.",
                         "'{0}' henüz ağ adresi almadı. Sistemi başka yerde kurulduysa başka adlı bir ağ kartı arıyor "
                         "olabilir: misafirde `ip link` buradakinin, /etc/network/interfaces veya /etc/netplan ise "
                         "arananın adını gösterir.",
                         {machine.name}),
            .machine = id,
            .holds = [this, id] {
                // Read afresh each time, so the warning goes away by itself when an address
                // arrives or the guest is no longer live.
                const VMRuntimeStatus now = studio.status(id);
                return now.isLive() && !now.guestIPAddress;
            }});
    }
}
