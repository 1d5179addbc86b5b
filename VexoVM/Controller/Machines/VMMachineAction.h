#pragma once
#include "VexoVM/Controller/Shared/Operation.h"

class VMStudioViewModel;

// Something that can be done to one machine: when it is available, what it runs, how it is called and drawn. Every
// front end takes it from here; one with more room, or less, calls it by words of its own.
//
//   const auto hibernate = studio.action(VMMachineAction::hibernate, id);
//   when(hibernate.isAvailable(), [&] { return VMActionButton(hibernate); })
class VMMachineAction {
public:
    enum Kind {
        start,
        startHeadless,
        startBurner,
        openConsole,
        togglePause,
        hibernate,
        shutDown,
        close, // hibernates or shuts down, as the settings or the person say
        forceStop,
        giveUpShutdown, // asks first
        quickSnapshot,
        liveSnapshot,
        discardMemory, // asks first
        mountISO,
        hotPlugISO,
        sendFiles,
        copyDropPortal,
        openReceivedFiles,
        installGuestTools,
        openSSH,
        openSFTP,
        openVSCode,
        openCursor,
        openRemoteDesktop,
        connectADB,
        rename,
        clone,
        revealBundle,
        remove, // asks first
    };
    VMMachineAction(VMStudioViewModel& studio, Kind kind, QUuid id) : m_studio(&studio), m_kind(kind), m_id(id) {}

    bool isAvailable() const; // a view that asks depends on the answer
    QString title() const;    // as in a machine's menu
    QString symbol() const;
    Operation run() const;   // one that isn't available fails with the reason
    void operator()() const; // as a person's request

private:
    VMStudioViewModel* m_studio;
    Kind m_kind;
    QUuid m_id;
};
