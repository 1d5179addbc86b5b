/*
 * Grabs key combinations from the X server and runs an action when one is pressed.
 * registerHotkey() turns a descriptor into an X key code and mask, asks for it on every screen,
 * and files it in m_grabs under a number; nativeEventFilter() finds the pressed combination there
 * and queues its action. unregister() undoes both the grab and the entry. Where connection() gives
 * none, registration returns nothing.
 */
#include "VexoKit/HotKeys/VexoGlobalHotkeyManager.h"
#include "Platform/Foundation/Tasks.h"
#include <QGuiApplication>
#include <cstdlib>
#include <xcb/xcb.h>

namespace {

constexpr quint16 relevant = XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1 | XCB_MOD_MASK_4;
// Caps Lock and Num Lock count as modifiers of their own: the combination is asked for with and without them.
constexpr quint16 locks[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};

// None in a Wayland session: its X server would grant the keys, but sees them only while an X11 window has the focus.
xcb_connection_t* connection() {
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") ? x11->connection() : nullptr;
}

// Makes four calls for each screen: Ctrl, mask 0x4, is passed on as 0x4, 0x6, 0x14 and 0x16.
void forEachGrab(xcb_connection_t* x, quint16 modifiers, auto&& act) {
    for (auto screens = xcb_setup_roots_iterator(xcb_get_setup(x)); screens.rem; xcb_screen_next(&screens))
        for (const quint16 lock : locks) act(screens.data->root, quint16(modifiers | lock));
}

void release(xcb_connection_t* x, quint8 key, quint16 modifiers) {
    forEachGrab(x, modifiers, [&](xcb_window_t root, quint16 mask) { xcb_ungrab_key(x, key, root, mask); });
    // xcb buffers requests: without the flush the keys would stay grabbed until something else
    // sends the buffer.
    xcb_flush(x);
}

// Command and shift together, 0x300, become Mod4 and Shift, 0x41.
quint16 mask(quint32 modifiers) {
    quint16 mask = 0;
    if (modifiers & VexoHotkeyDescriptor::shift) mask |= XCB_MOD_MASK_SHIFT;
    if (modifiers & VexoHotkeyDescriptor::control) mask |= XCB_MOD_MASK_CONTROL;
    if (modifiers & VexoHotkeyDescriptor::option) mask |= XCB_MOD_MASK_1;
    if (modifiers & VexoHotkeyDescriptor::command) mask |= XCB_MOD_MASK_4;
    return mask;
}

} // namespace

VexoGlobalHotkeyManager::VexoGlobalHotkeyManager() { qApp->installNativeEventFilter(this); }

std::optional<quint32> VexoGlobalHotkeyManager::registerHotkey(const VexoHotkeyDescriptor& descriptor,
                                                               std::function<void()> action) {
    const quint32 id = m_nextID++;
    auto* x = connection();
    // 247 + 8 is 255, the highest that fits in quint8; 248 would wrap round to 0, which X takes as
    // any key.
    if (!x || descriptor.keyCode > 247) return {};
    const auto key = quint8(descriptor.keyCode + 8); // X counts from there
    const quint16 modifiers = mask(descriptor.carbonModifiers);
    // X lets the same client grab a combination twice, so a duplicate has to be turned away here.
    for (const auto& [other, grab] : m_grabs)
        if (grab.key == key && grab.modifiers == modifiers) return {};

    // The requests are all queued before the first check, which saves waiting for the server after
    // each. The loop below goes on after a refusal, so that every cookie is checked and every
    // error freed.
    std::vector<xcb_void_cookie_t> requests;
    forEachGrab(x, modifiers, [&](xcb_window_t root, quint16 mask) {
        requests.push_back(xcb_grab_key_checked(x, true, root, mask, key, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
    });
    bool granted = true;
    for (const auto request : requests)
        if (auto* error = xcb_request_check(x, request)) {
            std::free(error);
            granted = false;
        }
    if (!granted) {
        release(x, key, modifiers); // another program may hold it with Caps Lock only
        return {};
    }
    m_grabs.emplace(id, Grab{key, modifiers, std::move(action)});
    return id;
}

void VexoGlobalHotkeyManager::unregister(quint32 id) {
    const auto found = m_grabs.find(id);
    if (found == m_grabs.end()) return;
    if (auto* x = connection()) release(x, found->second.key, found->second.modifiers);
    m_grabs.erase(found);
}

void VexoGlobalHotkeyManager::unregisterAll() {
    while (!m_grabs.empty()) unregister(m_grabs.begin()->first);
}

bool VexoGlobalHotkeyManager::nativeEventFilter(const QByteArray& type, void* message, qintptr*) {
    if (type != "xcb_generic_event_t") return false;
    const auto* event = static_cast<const xcb_generic_event_t*>(message);
    if ((event->response_type & 0x7f) != XCB_KEY_PRESS) return false;
    const auto* press = reinterpret_cast<const xcb_key_press_event_t*>(event);
    // Masking drops Caps Lock and Num Lock: a state of 0x16 becomes 0x4 and matches Ctrl alone.
    for (const auto& [id, grab] : m_grabs)
        if (grab.key == press->detail && grab.modifiers == (press->state & relevant)) {
            // Only the number is carried along and looked up anew, for the combination may be
            // given back before the queued action gets its turn.
            Platform::onMainThread([this, id, alive = m_lifetime.token()] {
                if (!alive) return;
                const auto found = m_grabs.find(id);
                if (found == m_grabs.end()) return;
                const auto action = found->second.action; // which may give its own combination back
                action();
            });
            return true;
        }
    return false;
}
