#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QVersionNumber>

namespace Platform {

struct HostProcessor {
    QString maker, model;
    QList<qint64> features; // of which guests know: words of bits in a fixed order
    static HostProcessor current();
    // What KVM adds for a PC's Windows, as QEMU names it. Without, that asks QEMU for the time and for all its timers.
    static QString windowsFeatures();

    static void fields(auto& f) {
        f.required("maker", &HostProcessor::maker);
        f.required("model", &HostProcessor::model);
        f.required("features", &HostProcessor::features);
    }
};

// What runs guests of one architecture here.
struct GuestHost {
    Acceleration acceleration = Acceleration::none;
    bool canNest = false; // machines within machines
    HostProcessor processor;
    QVersionNumber qemu;                                 // null where it isn't installed
    std::optional<qint64> memoryLeft;                    // bytes, for who is about to take some
    QString whyNoSockets;                                // empty where guests get a device for them
    static GuestHost of(GuestArchitecture architecture); // starts QEMU to ask it, so not on the main thread
};

} // namespace Platform
