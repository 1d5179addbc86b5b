#pragma once
#include "Platform/Virtualization/SocketPair.h"
#include <QByteArray>
#include <QStringList>
#include <poll.h>
#include <systemd/sd-bus.h>
#include <vector>

// Plays the QEMU that a ScreenConnection talks to.
class ScreenPeer {
public:
    ScreenPeer() : m_qemu(serve(m_sockets.theirs.release())) {}
    ~ScreenPeer() {
        sd_bus_flush_close_unref(m_screen);
        sd_bus_flush_close_unref(m_qemu);
    }
    bool isLate = false; // and so are its answers, which stand in line behind pictures
    int listeners = 0;   // so far
    quint32 locks = 0;   // the keyboard's lights, when it is asked
    int takeSocket() { return m_sockets.ours.release(); }

    // Tells what the screen shows: numbers, whose types D-Bus names, and pixels where they end with "ay". With a file
    // in place of the first one for "h". Returns once it is sent, and answered where an answer is asked for.
    void tell(const char* method, const QByteArray& types, const std::vector<quint32>& numbers,
              const QByteArray& bytes = {}, bool awaitsAnswer = false) {
        pollfd listener{m_screen ? sd_bus_get_fd(m_screen) : -1, POLLRDHUP, 0};
        if (::poll(&listener, 1, 0) > 0) m_screen = sd_bus_close_unref(m_screen);
        if (!m_screen) awaitListener();
        while (!isLate && sd_bus_process(m_screen, nullptr) > 0) {
        }
        sd_bus_message* message = nullptr;
        sd_bus_message_new_method_call(m_screen, &message, nullptr, "/org/qemu/Display1/Listener",
                                       "org.qemu.Display1.Listener", method);
        for (size_t i = 0; i < numbers.size(); ++i) sd_bus_message_append_basic(message, types[i], &numbers[i]);
        if (types.endsWith("ay")) sd_bus_message_append_array(message, 'y', bytes.constData(), size_t(bytes.size()));
        if (!awaitsAnswer) sd_bus_message_set_expect_reply(message, false);
        if (awaitsAnswer)
            sd_bus_call(m_screen, message, 0, nullptr, nullptr);
        else
            sd_bus_send(m_screen, message, nullptr);
        sd_bus_message_unref(message);
        sd_bus_flush(m_screen);
    }

    // What the keyboard and the mouse have done since, such as "Press 30", and answers it.
    QStringList hear() {
        QStringList heard;
        sd_bus_message* message = nullptr;
        while (sd_bus_process(m_qemu, &message) > 0) {
            quint32 x = 0, y = 0;
            const QString method = QString::fromUtf8(message ? sd_bus_message_get_member(message) : "");
            if (method == "Press" || method == "Release") {
                sd_bus_message_read(message, "u", &x);
                heard << QStringLiteral("%1 %2").arg(method).arg(x);
                sd_bus_reply_method_return(message, nullptr);
            } else if (method == "Get") {
                sd_bus_reply_method_return(message, "v", "u", locks);
            } else if (method == "SetAbsPosition") {
                sd_bus_message_read(message, "uu", &x, &y);
                heard << QStringLiteral("%1,%2").arg(x).arg(y);
            }
            sd_bus_message_unref(message);
        }
        return heard;
    }

    void light(quint32 locks) { // on the keyboard
        sd_bus_emit_signal(m_qemu, "/org/qemu/Display1/Console_0", "org.freedesktop.DBus.Properties",
                           "PropertiesChanged", "sa{sv}as", "org.qemu.Display1.Keyboard", 1, "Modifiers", "u", locks,
                           0);
        sd_bus_flush(m_qemu);
    }

    // The screen has another size, which isn't told to its listener.
    void resize(quint32 width, quint32 height) {
        sd_bus_message* message = nullptr;
        sd_bus_message_new_signal(m_qemu, &message, "/org/qemu/Display1/Console_0", "org.freedesktop.DBus.Properties",
                                  "PropertiesChanged");
        sd_bus_message_append(message, "sa{sv}as", "org.qemu.Display1.Console", 2, "Height", "u", height, "Width", "u",
                              width, 0);
        sd_bus_send(m_qemu, message, nullptr);
        sd_bus_message_unref(message);
        sd_bus_flush(m_qemu);
    }

private:
    static sd_bus* serve(int socket) {
        sd_bus* bus = nullptr;
        sd_bus_new(&bus);
        sd_bus_set_fd(bus, socket, socket);
        sd_bus_set_server(bus, true, {.qwords = {1, 1}});
        sd_bus_negotiate_fds(bus, true);
        sd_bus_start(bus);
        return bus;
    }
    void awaitListener() {
        while (!m_screen) {
            sd_bus_message* message = nullptr;
            const int result = sd_bus_process(m_qemu, &message);
            if (result < 0) qFatal("no connection to the display");
            int socket = -1;
            if (message && sd_bus_message_is_method_call(message, nullptr, "RegisterListener") &&
                sd_bus_message_read(message, "h", &socket) > 0)
                m_screen = serve(::dup(socket)), ++listeners;
            sd_bus_message_unref(message);
            if (result == 0) sd_bus_wait(m_qemu, UINT64_MAX);
        }
        sd_bus_call_method(m_screen, nullptr, "/org/qemu/Display1/Listener", "org.freedesktop.DBus.Properties",
                           "GetAll", nullptr, nullptr, "s", "org.qemu.Display1.Listener"); // as QEMU begins
    }

    Platform::SocketPair m_sockets;
    sd_bus* m_qemu;
    sd_bus* m_screen = nullptr;
};
