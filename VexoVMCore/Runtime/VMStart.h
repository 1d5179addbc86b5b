#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QStringList>
#include <chrono>
#include <functional>
#include <optional>

struct VMStartOptions {
    bool burner = false; // on a copy that is thrown away afterwards
    bool headless = false;
    bool restoreHibernationIfPresent = true;                          // else a saved memory is given up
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
    explicit operator bool() const { return wasForcedOff || !whyNotHibernated.isEmpty(); }
};

// A guest can't go on from its saved memory. That is kept: whoever started it may try again where the reason may pass,
// or give it up.
struct VMMemoryNotRestored : Platform::Error {
    VMMemoryNotRestored(const QString& text, bool mayPass) : Error(text), mayPass(mayPass) {}
    const bool mayPass;
};

// What a person should know of a guest that has come up.
struct VMStartOutcome {
    Platform::Acceleration acceleration = Platform::Acceleration::none;
    bool goesOnEmulated = false; // as its memory was saved, though the host's processor could run it now
    bool hasResumed = false;     // from its saved memory
    bool mustMountSharesAgain = false;
    QStringList missingDisks;
    bool lacksBridge = false;                                   // it was to have one, and got another or none
    QStringList refusedFolders;                                 // why the guest doesn't see them, for each
    QString whyFoldersAreMissing(const QString& machine) const; // empty when it sees them all
};
