#pragma once
#include <QString>

// What a new machine still lacks. Its record keeps that until it is there, and the machine doesn't boot before.
struct VMPendingSetup {
    QString diskImage;   // to be imported as its disk
    QString downloadURL; // of that image, or else of its installer's disc, while it isn't there
    bool seed = false;   // for its first boot
    bool boot = false;   // once all the rest is there
    bool isOver() const { return diskImage.isEmpty() && downloadURL.isEmpty() && !seed; }
    bool operator==(const VMPendingSetup&) const = default;

    static void fields(auto& f) {
        f.field("diskImage", &VMPendingSetup::diskImage);
        f.field("downloadURL", &VMPendingSetup::downloadURL);
        f.field("seed", &VMPendingSetup::seed);
        f.field("boot", &VMPendingSetup::boot);
    }
};
