#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/HotKeys/VexoHotkeyDescriptor.h"
#include <QAbstractNativeEventFilter>
#include <functional>
#include <map>
#include <optional>

// Keys that reach the program while another one is in front. Only an X11 session lets a program ask for them.
class VexoGlobalHotkeyManager : QAbstractNativeEventFilter {
public:
    VexoGlobalHotkeyManager();
    ~VexoGlobalHotkeyManager() override { unregisterAll(); }

    // A number to give the combination back with. Nothing when the desktop refuses, which it also does while another
    // program holds the combination. The action runs on the main thread, in a later turn of its event loop.
    std::optional<quint32> registerHotkey(const VexoHotkeyDescriptor& descriptor, std::function<void()> action);
    void unregister(quint32 id);
    void unregisterAll();

private:
    struct Grab {
        quint8 key;
        quint16 modifiers;
        std::function<void()> action;
    };
    bool nativeEventFilter(const QByteArray& type, void* message, qintptr* result) override;
    std::map<quint32, Grab> m_grabs;
    quint32 m_nextID = 1;
    Platform::Lifetime m_lifetime;
};
