#include "Platform/Foundation/UserUnits.h"
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace Platform {

static bool ask(const char* method, sd_bus_message** answer, const char* types, auto... arguments) {
    sd_bus* bus = nullptr;
    if (sd_bus_open_user(&bus) < 0) return false;
    const int result =
        sd_bus_call_method(bus, "org.freedesktop.systemd1", "/org/freedesktop/systemd1",
                           "org.freedesktop.systemd1.Manager", method, nullptr, answer, types, arguments...);
    sd_bus_flush_close_unref(bus);
    return result >= 0;
}

void UserUnits::reload() { ask("Reload", nullptr, ""); }

QString UserUnits::ofThisProgram() {
    sd_bus_message* answer = nullptr;
    if (!ask("GetUnitByPID", &answer, "u", quint32(::getpid()))) return {};
    const char* path = nullptr;
    char* name = nullptr;
    if (sd_bus_message_read(answer, "o", &path) > 0) sd_bus_path_decode(path, "/org/freedesktop/systemd1/unit", &name);
    const QString unit = QString::fromUtf8(name);
    std::free(name);
    sd_bus_message_unref(answer);
    return unit;
}

void UserUnits::make(const QString& name, qint64 process) {
    ask("StartTransientUnit", nullptr, "ssa(sv)a(sa(sv))", qPrintable(name), "fail", 3, //
        "PIDs", "au", 1, quint32(process),                                              //
        "TimeoutStopUSec", "t", UINT64_MAX,                                             // it ends in its own time
        "CollectMode", "s", "inactive-or-failed", 0);
}

} // namespace Platform
