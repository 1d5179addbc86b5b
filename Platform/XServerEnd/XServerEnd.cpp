#include "Platform/XServerEnd/XServerEnd.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Tasks.h"
#include <X11/ICE/ICElib.h>
#include <atomic>
#include <dlfcn.h>
#include <fcntl.h>
#include <mutex>
#include <sys/eventfd.h>
#include <xcb/xcb.h>

struct _XDisplay;

static std::atomic_bool outlivesXServer = false;
static std::once_flag hasGone;
static std::function<void()> onGone;

static bool outlivesItNow() {
    if (!outlivesXServer) return false;
    std::call_once(hasGone, [] { Platform::onMainThread(onGone); });
    return true;
}

// These stand before the libraries' own functions of the same names. A request to a server that has gone returns at
// once, without a reply.
extern "C" {

// Asked by whoever would end the program.
int xcb_connection_has_error(xcb_connection_t* connection) {
    static const auto original =
        reinterpret_cast<decltype(&xcb_connection_has_error)>(::dlsym(RTLD_NEXT, "xcb_connection_has_error"));
    const int error = original(connection);
    const bool neverWorked = ::xcb_get_file_descriptor(connection) < 0; // another server, that isn't there
    return error != 0 && !neverWorked && outlivesItNow() ? 0 : error;
}

// Xlib ends the program with this, and otherwise takes no more requests.
int _XIOError(_XDisplay* display) {
    static const auto original = reinterpret_cast<decltype(&_XIOError)>(::dlsym(RTLD_NEXT, "_XIOError"));
    return outlivesItNow() ? 0 : original(display);
}

// Xlib asks for leave to send. Without it the requests stay in its buffer, and the program crashes when that is full.
int xcb_take_socket(xcb_connection_t* connection, void (*giveBack)(void*), void* closure, int flags, quint64* sent) {
    static const auto original = reinterpret_cast<decltype(&xcb_take_socket)>(::dlsym(RTLD_NEXT, "xcb_take_socket"));
    if (original(connection, giveBack, closure, flags, sent)) return 1;
    static std::atomic<quint64> number = 0; // of the last request: Xlib insists that it grows
    *sent = number += quint64(1) << 40;
    return outlivesItNow();
}

} // extern "C"

// Qt would read from it for ever.
static void silence(IceConn connection) {
    const Platform::Descriptor silent(::eventfd(0, EFD_CLOEXEC));
    ::dup3(silent.get(), ::IceConnectionNumber(connection), O_CLOEXEC);
}

void Platform::outliveXServer(std::function<void()> gone) {
    onGone = std::move(gone);
    outlivesXServer = true;
    ::IceSetIOErrorHandler(silence);
}
