#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoKit/Texts/VexoText.h"

VMStudioGuests::VMStudioGuests(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    auto& bridge = guestDropBridge;
    bridge.onAgentPresenceChanged = [this](const QUuid& id, bool connected) {
        if (connected)
            connectedGuestToolsVMIDs.insert(id);
        else
            connectedGuestToolsVMIDs.remove(id);
    };
    bridge.onFileReceivedFromGuest = [this](const QUuid& id, const QString& path) { fileReceived(id, path); };
    bridge.sharesClipboard = [this](const QUuid& id) { return sharesClipboard(id); };
    bridge.onGuestClipboardReceived = [this](const QUuid& id, const QString& text) {
        if (sharesClipboard(id)) m_clipboard.putFromGuest(text);
    };

    // An agent that was installed in an earlier run calls as soon as its guest is up.
    on(studio.events.machineWillStart, [this](const VMMachineSpec& machine) {
        guestDropBridge.startIfNeeded();
        guestDropBridge.token(machine.id, machine.name);
    });
    on(studio.events.machineChanged, [this](const VMMachineSpec& before, const VMMachineSpec& now) {
        if (before.name != now.name && facts(this->studio.status(now.id).state).isActive)
            guestDropBridge.token(now.id, now.name);
    });
    on(studio.events.guestHasAddress, [this](const QUuid& id, const QString&) {
        // What a burner grows is thrown away with it.
        if (this->studio.pendingAutoGrowPartitionVMIDs.contains(id) && !this->studio.status(id).isBurnerSession)
            Platform::spawn(growPartitionOnceReachable(id));
    });
    on(studio.events.machineCameToRest, [this](const QUuid& id, const VMRuntimeStatus&) {
        guestDropBridge.forgetAgent(id);
        connectedGuestToolsVMIDs.remove(id);
        if (this->studio.runningCount() == 0) guestDropBridge.stop();
    });
    on(studio.events.polled, [this] {
        if (guestDropBridge.isListening()) exchangeWithAgents();
    });
    on(studio.events.quitting, [this] { guestDropBridge.stop(); });
    followMachinesInSSHConfig();
}

void VMStudioGuests::exchangeWithAgents() {
    connectedGuestToolsVMIDs.setAll(guestDropBridge.connectedVMIDs());
    const QSet<QUuid> agents = connectedGuestToolsVMIDs.all();
    if (!std::ranges::any_of(agents, [this](const QUuid& id) { return sharesClipboard(id); })) return;
    if (const auto text = m_clipboard.takeNewText()) guestDropBridge.updateHostClipboard(*text);
}

void VMStudioGuests::fileReceived(const QUuid& id, const QString& path) {
    lastReceivedFileByVM.set(id, path);
    const auto machine = studio.machine(id);
    const QString name = machine ? machine->name : "VM";
    const QString file = QFileInfo(path).fileName(), folder = QFileInfo(path).dir().dirName();
    studio.tell(vexoText("Received '" + file + "' from '" + name + "' → ~/Downloads/" + folder + "/",
                         "'" + name + "' makinesinden '" + file + "' alındı → ~/Downloads/" + folder + "/"));
    studio.desktop.notify("VexoVM · " + name, vexoText("Received '" + file + "' into Mac Downloads.",
                                                       "'" + file + "' Mac İndirilenler klasörüne alındı."));
}

bool VMStudioGuests::sharesClipboard(const QUuid& id) const {
    const auto machine = studio.machine(id);
    return machine && machine->enableClipboardSync;
}
