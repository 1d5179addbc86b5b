/*
 * Tells whether a window could open and which process has the keyboard focus. Each question to the
 * X server opens a connection of its own, which closes when its owner goes out of scope.
 */
#include "Platform/Desktop/Display.h"
#include "Platform/Desktop/CompositorConnection.h"
#include <memory>
#include <xcb/xcb.h>

using XServer = std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)>;

static XServer connectToXServer() {
    XServer server(xcb_connect(nullptr, nullptr), xcb_disconnect);
    // A failed xcb_connect returns an object in an error state, not null, so it still has to be
    // disconnected: the local owner does that.
    return xcb_connection_has_error(server.get()) == 0 ? std::move(server) : XServer(nullptr, xcb_disconnect);
}

bool Platform::hasDisplay() { return CompositorConnection::isPossible() || connectToXServer(); }

std::optional<qint64> Platform::programWithKeyboard() {
    const XServer server = connectToXServer();
    if (!server) return {};
    xcb_connection_t* const x = server.get();
    const auto held = [](auto* reply) {
        return std::unique_ptr<std::remove_pointer_t<decltype(reply)>, decltype(&free)>(reply, free);
    };
    constexpr QByteArrayView name = "_NET_WM_PID";
    const auto focus = held(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
    const auto atom =
        held(xcb_intern_atom_reply(x, xcb_intern_atom(x, true, quint16(name.size()), name.data()), nullptr));
    if (!focus || !atom) return {};
    const auto program = held(xcb_get_property_reply(
        x, xcb_get_property(x, false, focus->focus, atom->atom, XCB_ATOM_CARDINAL, 0, 1), nullptr));
    // The length counts bytes: one 32-bit number makes 4, and a window without the property gives
    // 0.
    if (!program || xcb_get_property_value_length(program.get()) != 4) return {};
    return *static_cast<const quint32*>(xcb_get_property_value(program.get()));
}
