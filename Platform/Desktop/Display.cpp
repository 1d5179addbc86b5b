#include "Platform/Desktop/Display.h"
#include "Platform/Desktop/CompositorConnection.h"
#include <memory>
#include <xcb/xcb.h>

bool Platform::hasDisplay() {
    if (CompositorConnection::isPossible()) return true;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> server(xcb_connect(nullptr, nullptr),
                                                                              xcb_disconnect);
    return xcb_connection_has_error(server.get()) == 0;
}
