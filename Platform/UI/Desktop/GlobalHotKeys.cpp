/*
 * Grabs key combinations from the X server on each root window and runs the action stored for them
 * when a press arrives. add() and the event filter must reduce a combination to the same pair of
 * key code and modifiers, or the lookup fails. Without an X11 connection add() refuses. The
 * application object has to exist from construction to destruction, since both ends ask it.
 */
#include "Platform/UI/Desktop/GlobalHotKeys.h"
#include "Platform/Foundation/Tasks.h"
#include <QGuiApplication>
#include <cstdlib>
#include <xcb/xcb.h>

namespace UI {
namespace {

// The modifiers that tell combinations apart; the filter drops all others from a press.
constexpr quint16 relevant = XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1 | XCB_MOD_MASK_4;
// Caps Lock and Num Lock count as modifiers of their own: the combination is asked for with and without them.
constexpr quint16 locks[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};

xcb_connection_t* connection() {
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

void forEachRoot(xcb_connection_t* x, auto&& act) {
    for (auto screens = xcb_setup_roots_iterator(xcb_get_setup(x)); screens.rem; xcb_screen_next(&screens))
        act(screens.data->root);
}

quint16 mask(Qt::KeyboardModifiers modifiers) {
    quint16 mask = 0;
    if (modifiers & Qt::ShiftModifier) mask |= XCB_MOD_MASK_SHIFT;
    if (modifiers & Qt::ControlModifier) mask |= XCB_MOD_MASK_CONTROL;
    if (modifiers & Qt::AltModifier) mask |= XCB_MOD_MASK_1;
    if (modifiers & Qt::MetaModifier) mask |= XCB_MOD_MASK_4;
    return mask;
}

} // namespace

GlobalHotKeys::GlobalHotKeys() { qApp->installNativeEventFilter(this); }

GlobalHotKeys::~GlobalHotKeys() {
    auto* x = connection();
    if (!x) return;
    for (auto it = m_actions.begin(); it != m_actions.end(); ++it)
        forEachRoot(x, [&](xcb_window_t root) {
            // X releases only the exact combination, so each lock variant that add() grabbed is
            // named again.
            for (const quint16 lock : locks) xcb_ungrab_key(x, it.key().first, root, it.key().second | lock);
        });
    xcb_flush(x);
}

bool GlobalHotKeys::add(int key, Qt::KeyboardModifiers modifiers, std::function<void()> action) {
    auto* x = connection();
    if (!x) return false;
    // KEY_A, 30 in the kernel's numbering, is 38 in X.
    const auto code = quint8(key + 8); // X counts from there
    const quint16 state = mask(modifiers);
    bool granted = true;
    forEachRoot(x, [&](xcb_window_t root) {
        for (const quint16 lock : locks) {
            // Checked, so that a refusal comes back here and not as an error among the events.
            // Each check waits for the server.
            const auto cookie =
                xcb_grab_key_checked(x, true, root, state | lock, code, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
            if (auto* error = xcb_request_check(x, cookie)) {
                std::free(error);
                granted = false;
            }
        }
    });
    // Adding the same combination again replaces its action.
    if (granted) m_actions.insert({code, state}, std::move(action));
    return granted;
}

bool GlobalHotKeys::nativeEventFilter(const QByteArray& type, void* message, qintptr*) {
    if (type != "xcb_generic_event_t") return false;
    const auto* event = static_cast<const xcb_generic_event_t*>(message);
    // The top bit only marks events sent by another client.
    if ((event->response_type & 0x7f) != XCB_KEY_PRESS) return false;
    const auto* press = reinterpret_cast<const xcb_key_press_event_t*>(event);
    // Ctrl with Num Lock on arrives as 0x14; the mask leaves 0x04, as add() stored it.
    const auto found = m_actions.constFind({press->detail, quint16(press->state & relevant)});
    if (found == m_actions.cend()) return false;
    Platform::onMainThread(*found);
    return true;
}

} // namespace UI
