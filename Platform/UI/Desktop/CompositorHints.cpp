/*
 * Speaks a few Wayland protocols by hand, with tables that tell libwayland how to pack their
 * messages. begin() goes through the compositor's registry once: take() binds what is offered, and
 * the proxies and outputs stay in variables that the other functions share. Where a proxy is null,
 * since the desktop lacks the protocol or isn't Wayland, its hint sends nothing. Modal windows are
 * noticed by an event filter on the application, and sizeOf() compares Qt's screens with the
 * outputs collected here.
 */
#include "Platform/UI/Desktop/CompositorHints.h"
#include "Platform/Desktop/DarkTitleBars.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QGuiApplication>
#include <QScreen>
#include <QWindow>
#include <algorithm>
#include <map>
#include <qpa/qplatformnativeinterface.h>
#include <wayland-client.h>

namespace UI::CompositorHints {

namespace {

// The protocols, as far as they are spoken here.
const wl_interface* noTypes[6] = {};

// A request is sent by its index in such a table, so the entries keep the protocol's order, and
// those that nobody sends hold their place: set_modal is 1 because set_dbus_properties stands
// before it. The types need one entry per argument, null for a plain value, and these six strings
// are why noTypes has six.
const wl_message gtkSurfaceRequests[] = {{"set_dbus_properties", "?s?s?s?s?s?s", noTypes}, {"set_modal", "", noTypes}};
const wl_interface gtkSurface{"gtk_surface1", 1, 2, gtkSurfaceRequests, 0, nullptr};
const wl_interface* gtkTypes[] = {&gtkSurface, &wl_surface_interface};
const wl_message gtkRequests[] = {{"get_gtk_surface", "no", gtkTypes}};
const wl_message gtkEvents[] = {{"capabilities", "u", noTypes}};
const wl_interface gtkShell{"gtk_shell1", 1, 1, gtkRequests, 1, gtkEvents};

const wl_interface* outputType[] = {&wl_output_interface};
// A digit in a signature is the version that brought the message. open_under_cursor came with 7,
// so surface and shell are both described as version 7.
const wl_message plasmaSurfaceRequests[] = {{"destroy", "", noTypes},
                                            {"set_output", "o", outputType},
                                            {"set_position", "ii", noTypes},
                                            {"set_role", "u", noTypes},
                                            {"set_panel_behavior", "u", noTypes},
                                            {"set_skip_taskbar", "2u", noTypes},
                                            {"panel_auto_hide_hide", "4", noTypes},
                                            {"panel_auto_hide_show", "4", noTypes},
                                            {"set_panel_takes_focus", "4u", noTypes},
                                            {"set_skip_switcher", "5u", noTypes},
                                            {"open_under_cursor", "7", noTypes}};
const wl_message plasmaSurfaceEvents[] = {{"auto_hidden_panel_hidden", "4", noTypes},
                                          {"auto_hidden_panel_shown", "4", noTypes}};
const wl_interface plasmaSurface{"org_kde_plasma_surface", 7, 11, plasmaSurfaceRequests, 2, plasmaSurfaceEvents};
const wl_interface* plasmaTypes[] = {&plasmaSurface, &wl_surface_interface};
const wl_message plasmaRequests[] = {{"get_surface", "no", plasmaTypes}};
const wl_interface plasmaShell{"org_kde_plasma_shell", 7, 1, plasmaRequests, 0, nullptr};

const wl_message inhibitorRequests[] = {{"destroy", "", noTypes}};
const wl_message inhibitorEvents[] = {{"active", "", noTypes}, {"inactive", "", noTypes}};
const wl_interface inhibitor{"zwp_keyboard_shortcuts_inhibitor_v1", 1, 1, inhibitorRequests, 2, inhibitorEvents};
const wl_interface* inhibitTypes[] = {&inhibitor, &wl_surface_interface, &wl_seat_interface};
const wl_message inhibitRequests[] = {{"destroy", "", noTypes}, {"inhibit_shortcuts", "noo", inhibitTypes}};
const wl_interface inhibitManager{"zwp_keyboard_shortcuts_inhibit_manager_v1", 1, 2, inhibitRequests, 0, nullptr};

// One that gives out the surfaces of its kind with its first request.
struct Shell {
    const wl_interface& type;
    const wl_interface& surfaceType;
    wl_proxy* proxy = nullptr;

    // Makes the protocol's own object for the window's surface, sends the requests through it and
    // lets go of it, so that nothing has to be kept per window.
    void tell(QWindow* window, std::initializer_list<uint32_t> requests) const {
        if (!proxy) return;
        auto* surface = QGuiApplication::platformNativeInterface()->nativeResourceForWindow("surface", window);
        if (!surface) return;
        const auto version = uint32_t(type.version);
        // The null holds the place of the new object's id, which libwayland fills in.
        wl_proxy* own = ::wl_proxy_marshal_flags(proxy, 0, &surfaceType, version, 0, nullptr, surface);
        // libwayland reads only the arguments that the signature names: set_skip_taskbar ("2u")
        // gets the 1, set_modal ("") leaves it unread.
        for (const uint32_t request : requests) // with a yes, where it is a switch
            ::wl_proxy_marshal_flags(own, request, nullptr, version, 0, 1);
        ::wl_proxy_destroy(own); // on this side: what was said holds on
    }
};
// The third is a Shell only so that take() binds it like the others. It must not go through
// tell(), as its request 0 is destroy.
Shell gnome{gtkShell, gtkSurface}, plasma{plasmaShell, plasmaSurface}, shortcuts{inhibitManager, inhibitor};

struct Output {
    QPoint place;
    QSize pixels;
};
// By the registry's number for the output. Listeners hold the address of an entry, which a
// std::map keeps valid while others are added.
std::map<uint32_t, Output> outputs;

// Outputs are bound at version 2, which knows these four events. Each needs a function, even an
// empty one, as libwayland aborts where it is missing.
const wl_output_listener outputListener{
    .geometry =
        [](void* output, wl_output*, int x, int y, int, int, int, const char*, const char*, int) {
            static_cast<Output*>(output)->place = {x, y};
        },
    .mode =
        [](void* output, wl_output*, uint32_t flags, int width, int height, int) {
            if (flags & WL_OUTPUT_MODE_CURRENT) static_cast<Output*>(output)->pixels = {width, height};
        },
    .done = [](void*, wl_output*) {},
    .scale = [](void*, wl_output*, int) {},
};

void take(void*, wl_registry* registry, uint32_t name, const char* type, uint32_t version) {
    if (qstrcmp(type, wl_output_interface.name) == 0 && version >= 2)
        ::wl_output_add_listener(static_cast<wl_output*>(::wl_registry_bind(registry, name, &wl_output_interface, 2)),
                                 &outputListener, &outputs[name]);
    // An offer older than the tables is passed over, and its proxy stays null: a Plasma shell of
    // version 6 has no open_under_cursor.
    for (Shell* shell : {&gnome, &plasma, &shortcuts})
        if (qstrcmp(type, shell->type.name) == 0 && version >= uint32_t(shell->type.version))
            shell->proxy =
                static_cast<wl_proxy*>(::wl_registry_bind(registry, name, &shell->type, uint32_t(shell->type.version)));
}

class ModalWindows : public QObject {
    bool eventFilter(QObject* target, QEvent* event) override {
        if (event->type() != QEvent::Show || !target->isWindowType()) return false;
        auto* window = static_cast<QWindow*>(target);
        // The window is the call's context too, so the call is dropped if the window is deleted
        // before its turn.
        if (window->isModal()) // it is shown after this event
            QMetaObject::invokeMethod(
                window, [window] { isModal(window); }, Qt::QueuedConnection);
        return false;
    }
};

} // namespace

void begin() {
    if (!isUnderWayland()) return;
    auto* display = static_cast<wl_display*>(
        QGuiApplication::platformNativeInterface()->nativeResourceForIntegration("wl_display"));
    // Static, as libwayland keeps the pointer. The entry of an output that goes away is not
    // erased, since the output's listener still points to it.
    static const wl_registry_listener listener{take, [](void*, wl_registry*, uint32_t name) {
                                                   if (const auto output = outputs.find(name); output != outputs.end())
                                                       output->second.place = {-1, -1};
                                               }};
    ::wl_registry_add_listener(::wl_display_get_registry(display), &listener, nullptr);
    // With one round trip only, the outputs would be bound but still without place and pixels when
    // sizeOf() is first asked.
    for (int i = 0; i < 2; ++i) ::wl_display_roundtrip(display); // what there is, and what that tells
    static ModalWindows modalWindows;
    qApp->installEventFilter(&modalWindows);
    if (gnome.proxy) Platform::keepTitleBarsDark();
}

// If Qt tells exactly the pixels of the output's mode, they are divided by the scale: 3840x2160 at
// 2 becomes 1920x1080. The mode doesn't turn with the screen, hence the transposed comparison. The
// place matters too: a screen rightly told as 1920x1080 must not be halved because a monitor next
// to it has that mode.
QSize sizeOf(const QScreen& screen) {
    const QSize told = screen.size();
    const auto isInPixels = [&](const auto& output) {
        const QSize pixels = output.second.pixels;
        return output.second.place == screen.geometry().topLeft() && (told == pixels || told == pixels.transposed());
    };
    return std::ranges::any_of(outputs, isInPixels) ? told / screen.devicePixelRatio() : told;
}

bool keepsWindowsInSight() { return gnome.proxy || plasma.proxy; } // these two do

bool lendsShortcuts() { return !isUnderWayland() || shortcuts.proxy; }

// The inhibitor is kept as a property of its window, and null means not held, so a repeated call
// changes nothing. Where surface or seat is missing it stays null, and the next call tries again.
void holdShortcuts(QWindow* window, bool held) {
    constexpr const char* name = "heldShortcuts";
    auto* hold = static_cast<wl_proxy*>(window->property(name).value<void*>());
    if (!shortcuts.proxy || held == bool(hold)) return;
    if (hold) {
        ::wl_proxy_marshal_flags(std::exchange(hold, nullptr), 0, nullptr, 1, WL_MARSHAL_FLAG_DESTROY);
    } else {
        auto* native = QGuiApplication::platformNativeInterface();
        auto* surface = native->nativeResourceForWindow("surface", window);
        auto* seat = native->nativeResourceForIntegration("wl_seat");
        if (surface && seat)
            hold = ::wl_proxy_marshal_flags(shortcuts.proxy, 1, &inhibitor, 1, 0, nullptr, surface, seat);
    }
    window->setProperty(name, QVariant::fromValue<void*>(hold));
}

void isModal(QWindow* window) { gnome.tell(window, {1}); }
// Indexes in plasmaSurfaceRequests: set_skip_taskbar, set_skip_switcher and open_under_cursor.
void openAtPointer(QWindow* window) { plasma.tell(window, {5, 9, 10}); } // nor is it one to switch to

} // namespace UI::CompositorHints
