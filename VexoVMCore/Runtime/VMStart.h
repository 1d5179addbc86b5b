#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QStringList>
#include <chrono>
#include <functional>
#include <optional>

struct VMStartOptions {
    bool burner = false; // on a copy that is thrown away afterwards
    bool headless = false;
    bool restoreHibernationIfPresent = true; // else a saved memory is given up
    bool mayExhaustHost = false;             // takes more memory than is left, for which other programs may have to end
    std::function<void(qint64 done, qint64 total)> copyProgress = {}; // of a burner's disks; on the working thread
};

// How a machine ends with the application.
struct VMTermination {
    bool hibernateFirst = false;
    std::chrono::milliseconds grace = std::chrono::seconds(30); // for a guest to shut down
    std::function<bool()> isWaitedFor = {};                     // asked after it: whether the guest may take longer
};

// What that has cost a guest.
struct VMTerminationLoss {
    QString whyNotHibernated; // its memory was to be saved, and is lost
    bool wasForcedOff = false;
    bool hadSharedFilesOpen = false; // when it was hibernated, which cut them off
    explicit operator bool() const { return wasForcedOff || hadSharedFilesOpen || !whyNotHibernated.isEmpty(); }
};

// Hibernating a guest would cut them off.
struct VMSharedFilesOpen : Platform::Error {
    using Error::Error;
};

// A guest can't go on from its saved memory. That is kept: whoever started it may try again where the reason may pass,
// or give it up. Where only the host's memory is short, it can be resumed all the same.
struct VMMemoryNotRestored : Platform::Error {
    enum class Because { unfit, unfitHere, passing, hostLacksMemory }; // another computer may suit it
    VMMemoryNotRestored(const QString& text, const QString& why, Because reason)
        : Error(text + u' ' + why)
        , why(why)
        , reason(reason) {}
    const QString why;
    const Because reason;
};

// What a person should know of a guest that has come up.
struct VMStartOutcome {
    Platform::Acceleration acceleration = Platform::Acceleration::none;
    bool goesOnEmulated = false; // as its memory was saved, though the host's processor could run it now
    bool hasResumed = false;     // from its saved memory
    bool endsShutdown = false;   // in which its memory was saved: it is about to be off again
    QStringList missingDisks;
    bool lacksBridge = false;                                   // it was to have one, and got another or none
    QString allowBridges;                                       // the command that lets QEMU use them, if that is why
    QStringList refusedFolders;                                 // why the guest doesn't see them, for each
    QString whyFoldersAreMissing(const QString& machine) const; // empty when it sees them all
};
