#pragma once
#include <QString>
#include <optional>

// What a new machine still lacks. Its record keeps that until it is there, and the machine doesn't boot before.
struct VMPendingSetup {
    QString diskImage;            // to be imported as its disk
    QString downloadURL;          // of that image, or else of its installer's disc, while it isn't there
    bool seed = false;            // for its first boot
    bool boot = false;            // once all the rest is there
    std::optional<bool> headless; // as that boot was ordered; absent: as the machine's record says
    bool unattended = false;      // it was ordered by somebody who can't be asked
    bool isOver() const { return diskImage.isEmpty() && downloadURL.isEmpty() && !seed; }
    bool operator==(const VMPendingSetup&) const = default;

    static void fields(auto& f) {
        f.field("diskImage", &VMPendingSetup::diskImage);
        f.field("downloadURL", &VMPendingSetup::downloadURL);
        f.field("seed", &VMPendingSetup::seed);
        f.field("boot", &VMPendingSetup::boot);
        f.field("headless", &VMPendingSetup::headless);
        f.field("unattended", &VMPendingSetup::unattended);
    }
};
