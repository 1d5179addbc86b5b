#include "Platform/Desktop/XServerEnd.h"
#include "Platform/Foundation/Tasks.h"
#include <atomic>
#include <dlfcn.h>
#include <mutex>

struct xcb_connection_t;

static std::atomic_bool outlivesXServer = false;
static std::once_flag hasGone;
static std::function<void()> onGone;

// Stands before the library's own function of this name, which everybody asks who would end the program. A request to a
// server that has gone returns at once, without a reply.
extern "C" int xcb_connection_has_error(xcb_connection_t* connection) {
    static const auto original =
        reinterpret_cast<decltype(&xcb_connection_has_error)>(::dlsym(RTLD_NEXT, "xcb_connection_has_error"));
    const int error = original(connection);
    if (error == 0 || !outlivesXServer) return error;
    std::call_once(hasGone, [] { Platform::onMainThread(onGone); });
    return 0;
}

void Platform::outliveXServer(std::function<void()> gone) {
    onGone = std::move(gone);
    outlivesXServer = true;
}
