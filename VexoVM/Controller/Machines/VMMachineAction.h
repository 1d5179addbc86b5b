#pragma once
#include "VexoVM/Controller/Shared/Operation.h"

class VMStudioViewModel;

// Something that can be done to one machine: when it is available and what it runs. Every front end takes it from here
// and gives it its own words.
//
//   const auto hibernate = studio.action(VMMachineAction::hibernate, id);
//   when(hibernate.isAvailable(), [&] { return Button(title, hibernate); })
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
    Operation run() const;    // one that isn't available fails with the reason
    void operator()() const;  // as a person's request

private:
    VMStudioViewModel* m_studio;
    Kind m_kind;
    QUuid m_id;
};
