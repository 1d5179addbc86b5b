#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QStringList>
#include <functional>
#include <optional>

struct VMStartOptions {
    bool burner = false; // on a copy that is thrown away afterwards
    bool headless = false;
    bool restoreHibernationIfPresent = true;
    std::function<void(qint64 done, qint64 total)> copyProgress = {}; // of a burner's disks; on the working thread
};

// What a person should know of a guest that has come up.
struct VMStartOutcome {
    Platform::Acceleration acceleration = Platform::Acceleration::none;
    bool goesOnEmulated = false;          // as its memory was saved, though the host's processor could run it now
    std::optional<QString> whyBootedCold; // its saved memory couldn't be restored
    bool mustMountSharesAgain = false;
    QStringList missingDisks;
    QStringList refusedFolders; // too large for the disk as which the guest sees them
};
