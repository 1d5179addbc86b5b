#pragma once
#include "Platform/Foundation/Json.h"

// A combination of keys.
struct VexoHotkeyDescriptor {
    enum Modifier : quint32 {
        command = 0x100,
        shift = 0x200,
        option = 0x800,
        control = 0x1000
    }; // Super, Shift, Alt, Ctrl
    static constexpr quint32 cmdShiftFlag = command | shift, cmdOptionFlag = command | option;

    quint32 keyCode = 0; // the key by its place, as <linux/input-event-codes.h> numbers it
    quint32 carbonModifiers = 0;
    bool operator==(const VexoHotkeyDescriptor&) const = default;

    static void fields(auto& f) {
        f.required("keyCode", &VexoHotkeyDescriptor::keyCode);
        f.required("carbonModifiers", &VexoHotkeyDescriptor::carbonModifiers);
    }
};
