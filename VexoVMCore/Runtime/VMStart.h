#pragma once
#include <QStringList>
#include <optional>

struct VMStartOptions {
    bool burner = false; // on a copy that is thrown away afterwards
    bool headless = false;
    bool restoreHibernationIfPresent = true;
};

// What a person should know of a guest that has come up.
struct VMStartOutcome {
    bool isAccelerated = false;           // else its processor is emulated
    std::optional<QString> whyBootedCold; // its saved memory couldn't be restored
    bool mustMountSharesAgain = false;
    QStringList missingDisks;
};
