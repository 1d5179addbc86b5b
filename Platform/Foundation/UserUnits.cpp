#include "Platform/Foundation/UserUnits.h"
#include "Platform/Foundation/Files.h"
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

bool UserUnits::isLimited(const QString& root) {
    QByteArray group = Files::contents(root + "/proc/self/cgroup").trimmed();
    group.remove(0, group.lastIndexOf("0::/") + 3);
    // Up to what also holds the units that we make.
    for (; group.contains(".service/") && !group.endsWith("/app.slice"); group.truncate(group.lastIndexOf('/')))
        for (const char* limit : {"cpu.max", "cpuset.cpus", "io.max", "memory.high", "memory.max"}) {
            const QByteArray value = Files::contents(root + "/sys/fs/cgroup" + group + '/' + limit).trimmed();
            if (!value.isEmpty() && !value.startsWith("max")) return true;
        }
    return false;
}

void UserUnits::make(const QString& name, qint64 process) {
    if (isLimited()) return;
    ask("StartTransientUnit", nullptr, "ssa(sv)a(sa(sv))", qPrintable(name), "fail", 3, //
        "PIDs", "au", 1, quint32(process),                                              //
        "TimeoutStopUSec", "t", UINT64_MAX,                                             // it ends in its own time
        "CollectMode", "s", "inactive-or-failed", 0);
}

} // namespace Platform
