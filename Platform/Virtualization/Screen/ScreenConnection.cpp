#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Platform/Virtualization/SocketPair.h"
#include <fcntl.h>
#include <linux/input-event-codes.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <systemd/sd-bus.h>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

using Message = std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)>;
constexpr const char* consolePath = "/org/qemu/Display1/Console_0";

// It is answered only where its number is wanted.
void callConsole(sd_bus* qemu, const char* interface, const char* method,
                 const std::function<void(sd_bus_message*)>& fill, uint64_t* number = nullptr) {
    sd_bus_message* raw = nullptr;
    const QByteArray name = QByteArray("org.qemu.Display1.") + interface;
    if (sd_bus_message_new_method_call(qemu, &raw, nullptr, consolePath, name.constData(), method) < 0) return;
    const Message message(raw, sd_bus_message_unref);
    fill(raw);
    sd_bus_send(qemu, raw, number);
}

void ping(sd_bus* peer) {
    sd_bus_message* raw = nullptr;
    if (sd_bus_message_new_method_call(peer, &raw, nullptr, "/", "org.freedesktop.DBus.Peer", "Ping") < 0) return;
    const Message message(raw, sd_bus_message_unref);
    uint64_t call = 0;
    sd_bus_send(peer, raw, &call);
}

// A key of the keyboard, or a button of the mouse.
void callDevice(sd_bus* qemu, const char* device, int number, bool pressed) {
    uint64_t call = 0;
    callConsole(
        qemu, device, pressed ? "Press" : "Release",
        [number](sd_bus_message* message) { sd_bus_message_append(message, "u", number); }, &call);
}

// Empty where it can't be a part of any picture.
QRect checkedRect(qint64 x, qint64 y, qint64 width, qint64 height) {
    constexpr qint64 longest = 1 << 14;
    const auto fits = [](qint64 from, qint64 length) { return from >= 0 && length > 0 && from + length <= longest; };
    return fits(x, width) && fits(y, height) ? QRect(int(x), int(y), int(width), int(height)) : QRect();
}

// How far red, green and blue stand from the right in a pixel of 32 bits, by pixman's number for the format.
struct Colours {
    int red = 0, green = 0, blue = 0;
    static std::optional<Colours> of(quint32 format) {
        if (format >> 24 != 32 || (format & 0xfff) != 0x888) return {};
        switch (format >> 16 & 0xff) {
        case 2: return Colours{16, 8, 0};
        case 3: return Colours{0, 8, 16};
        case 8: return Colours{8, 16, 24};
        case 9: return Colours{24, 16, 8};
        default: return {};
        }
    }
};

} // namespace

ScreenConnection::ScreenConnection(bool stays) : m_stays(stays), m_wake(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

std::shared_ptr<ScreenConnection> ScreenConnection::open(int socket, bool stays) {
    std::shared_ptr<ScreenConnection> self(new ScreenConnection(stays));
    self->m_sockets[0] = Descriptor(::fcntl(socket, F_DUPFD_CLOEXEC, 0));
    inThreadOfItsOwn([self, socket] {
        survives([&] { self->run(socket); });
        self->end();
        self->tell([](GuestDisplay& display) {
            if (display.onClose) display.onClose();
        });
    });
    return self;
}

ScreenConnection::Bus ScreenConnection::connectPeer(int socket) {
    sd_bus* bus = nullptr;
    if (sd_bus_new(&bus) < 0) qFatal("no memory");
    sd_bus_set_fd(bus, socket, socket);
    sd_bus_negotiate_fds(bus, true);
    sd_bus_start(bus); // what fails here fails again at the first use
    return {bus, sd_bus_close_unref};
}

bool ScreenConnection::hasEnded() const {
    const std::lock_guard guard(m_lock);
    return m_hasEnded;
}

// QEMU learns of it at once, and so before anybody connects anew.
void ScreenConnection::end() {
    const std::lock_guard guard(m_lock);
    m_hasEnded = true;
    for (const Descriptor& socket : m_sockets) ::shutdown(socket.get(), SHUT_RDWR);
}

void ScreenConnection::add(GuestDisplay& view) {
    m_views.push_back(&view);
    order([this, view = &view](sd_bus*) { greet(view); });
}

// What the others have heard already.
void ScreenConnection::greet(const GuestDisplay* view) {
    {
        const std::lock_guard guard(m_lock);
        m_isSeen = true;
    }
    if (m_shared.file) paintShared({{}, m_shared.size});
    const std::lock_guard guard(m_lock);
    tell([=, size = m_picture.size(), shape = m_cursor, hotSpot = m_hotSpot](GuestDisplay& display) {
        if (&display != view || size.isEmpty()) return;
        if (display.onResize) display.onResize(size);
        if (display.onCursor && !shape.isNull()) display.onCursor(shape, hotSpot);
        if (display.onDamage) display.onDamage(QRect({}, size));
    });
}

void ScreenConnection::remove(GuestDisplay& view) {
    std::erase(m_views, &view);
    if (!m_views.empty()) return;
    if (!m_stays) return end();
    const std::lock_guard guard(m_lock);
    m_isSeen = false;
}

void ScreenConnection::draw(const std::function<void(const QImage&)>& painter) const {
    const std::lock_guard guard(m_lock);
    painter(m_picture);
}

void ScreenConnection::call(const char* interface, const char* method, const char* types, std::vector<int> numbers) {
    order([=, numbers = std::move(numbers)](sd_bus* qemu) {
        callConsole(qemu, interface, method, [&](sd_bus_message* message) {
            for (size_t i = 0; i < numbers.size(); ++i) {
                const auto narrow = quint16(numbers[i]);
                sd_bus_message_append_basic(message, types[i],
                                            types[i] == 'q' ? static_cast<const void*>(&narrow) : &numbers[i]);
            }
        });
    });
}

void ScreenConnection::key(int number, bool pressed) {
    if (pressed && (number == KEY_CAPSLOCK || number == KEY_NUMLOCK)) m_locks = -1;
    ++m_underway;
    order([=, this](sd_bus* qemu) {
        if (pressed)
            m_heldKeys.insert(number);
        else
            m_heldKeys.erase(number);
        callDevice(qemu, "Keyboard", number, pressed);
    });
}

void ScreenConnection::releaseKeys() {
    ++m_underway;
    order([this](sd_bus* qemu) {
        for (const int key : std::exchange(m_heldKeys, {})) {
            ++m_underway;
            callDevice(qemu, "Keyboard", key, false);
        }
        --m_underway;
    });
}

void ScreenConnection::button(int number, bool pressed) {
    ++m_underway;
    order([=](sd_bus* qemu) { callDevice(qemu, "Mouse", number, pressed); });
}

void ScreenConnection::order(std::function<void(sd_bus*)> work) {
    const std::lock_guard guard(m_lock);
    m_orders.push_back(std::move(work));
    ::eventfd_write(m_wake.get(), 1);
}

void ScreenConnection::tell(std::function<void(GuestDisplay&)> news) {
    onMainThread([self = shared_from_this(), news = std::move(news)] { self->forEachView(news); });
}

void ScreenConnection::forEachView(const std::function<void(GuestDisplay&)>& news) const {
    for (GuestDisplay* view : std::vector(m_views))
        if (std::ranges::count(m_views, view)) news(*view); // not one that the news closed
}

ScreenConnection::Bus ScreenConnection::listen(sd_bus* qemu) {
    SocketPair sockets;
    {
        const std::lock_guard guard(m_lock);
        m_sockets[1] = Descriptor(::fcntl(sockets.ours.get(), F_DUPFD_CLOEXEC, 0));
        if (m_hasEnded) ::shutdown(sockets.ours.get(), SHUT_RDWR);
    }
    callConsole(qemu, "Console", "RegisterListener", [&](sd_bus_message* message) {
        sd_bus_message_append(message, "h", sockets.theirs.get()); // which duplicates it
    });
    return connectPeer(sockets.ours.release());
}

// QEMU throws away what it has yet to tell a listener that is gone.
void ScreenConnection::listenAnew(sd_bus* qemu, Bus& screen) {
    ::shutdown(sd_bus_get_fd(screen.get()), SHUT_RDWR);
    // Once it answers, it has noticed. It would else take the next listener for the one that is gone.
    sd_bus_call_method(qemu, nullptr, "/", "org.freedesktop.DBus.Peer", "Ping", nullptr, nullptr, nullptr);
    screen = listen(qemu);
    for (const int key : m_heldKeys) { // it has released them
        ++m_underway;
        callDevice(qemu, "Keyboard", key, true);
    }
}

void ScreenConnection::run(int qemuSocket) {
    const Bus qemu = connectPeer(qemuSocket);
    Bus screen = listen(qemu.get());
    askForLocks(qemu.get());

    // QEMU never waits for us: what a guest draws faster than we read would fill this computer's memory. The answer to
    // a ping stands in line behind all that, and so tells how late the pictures are.
    using Clock = std::chrono::steady_clock;
    std::optional<Clock::time_point> pinged;
    Clock::time_point lastRead, lastFit;
    bool fits = true;

    for (bool isOpen = true; isOpen;) {
        if (fits) lastFit = Clock::now(); // a calm guest's, until now
        // Keys don't wait for the last of many pictures.
        std::vector<std::function<void(sd_bus*)>> orders;
        {
            const std::lock_guard guard(m_lock);
            orders.swap(m_orders);
        }
        for (const auto& order : orders) order(qemu.get());
        bool isBusy = false, isLate = false;
        pollfd ready[3] = {{m_wake.get(), POLLIN, 0}};
        for (int i = 0; sd_bus * bus : {qemu.get(), screen.get()}) {
            sd_bus_message* news = nullptr;
            const int result = sd_bus_process(bus, &news);
            const Message message(news, sd_bus_message_unref);
            uint64_t call = 0;
            const bool isAnswer = news && sd_bus_message_get_reply_cookie(news, &call) >= 0;
            if (isAnswer && bus == qemu.get()) {
                --m_underway; // nothing else is answered
            } else if (isAnswer) {
                pinged.reset();
            } else if (news && bus == qemu.get()) {
                hearProperties(news);
            } else if (news) {
                if (!pinged) {
                    ping(bus);
                    pinged = Clock::now();
                }
                hear(news);
                // A key that is just being typed would be typed twice.
                isLate = Clock::now() - *pinged > (m_heldKeys.empty() ? 2s : 4s);
            }
            isOpen = isOpen && result >= 0;
            isBusy = isBusy || result > 0;
            ready[++i] = {sd_bus_get_fd(bus), short(std::max(sd_bus_get_events(bus), 0)), 0};
        }
        // Not at each change: a guest can tell of far more than its picture can be read.
        if (!m_shared.changed.isEmpty() && (!isBusy || Clock::now() - lastRead > 16ms)) {
            paintShared(std::exchange(m_shared.changed, {}));
            lastRead = Clock::now();
        }
        // A picture of a new size follows as a whole, but QEMU 7 sends text in parts: only new listeners get all of it.
        // Not while the Enter that led there is down, which would be typed twice, or while there is something to read,
        // such as the pointer's shape, which new ones aren't told.
        fits = m_shared.file || m_size.isEmpty() || m_size == m_picture.size();
        const bool isOld = !fits && !isBusy && Clock::now() - lastFit > (m_heldKeys.empty() ? 200ms : 4s);
        if (isOpen && (isLate || isOld)) {
            m_size = {};
            listenAnew(qemu.get(), screen);
            pinged.reset();
            continue;
        }
        if (isBusy || !isOpen) continue;
        ::poll(ready, std::size(ready), fits ? -1 : 200);
        eventfd_t count;
        if (ready[0].revents) ::eventfd_read(m_wake.get(), &count);
    }
}

// It tells them by itself only when they change.
void ScreenConnection::askForLocks(sd_bus* qemu) {
    const auto take = [](sd_bus_message* answer, void* self, sd_bus_error*) {
        quint32 locks = 0;
        if (sd_bus_message_read(answer, "v", "u", &locks) > 0)
            static_cast<ScreenConnection*>(self)->m_locks = int(locks);
        return 1; // it isn't a key's
    };
    sd_bus_call_method_async(qemu, nullptr, nullptr, consolePath, "org.freedesktop.DBus.Properties", "Get", take, this,
                             "ss", "org.qemu.Display1.Keyboard", "Modifiers");
}

void ScreenConnection::hearProperties(sd_bus_message* news) {
    if (!sd_bus_message_is_signal(news, "org.freedesktop.DBus.Properties", "PropertiesChanged")) return;
    if (m_size.isEmpty()) m_size = m_picture.size(); // it tells only what has changed
    sd_bus_message_skip(news, "s");
    sd_bus_message_enter_container(news, 'a', "{sv}");
    const char* name = nullptr;
    for (quint32 value = 0; sd_bus_message_read(news, "{sv}", &name, "u", &value) > 0;) {
        if (name == "Width"_L1) m_size.setWidth(int(value));
        if (name == "Height"_L1) m_size.setHeight(int(value));
        if (name == "Modifiers"_L1) m_locks = int(value);
    }
}

void ScreenConnection::hear(sd_bus_message* news) {
    const QLatin1StringView name(sd_bus_message_get_member(news));
    // QEMU waits for some of the answers, and its guest does meanwhile.
    if (name == "GetAll"_L1) {
        sd_bus_reply_method_return(news, "a{sv}", 1, "Interfaces", "as", 1, "org.qemu.Display1.Listener.Unix.Map");
        return;
    }
    sd_bus_reply_method_return(news, nullptr);

    Pixels pixels;
    quint32 columns = 0, rows = 0;
    qint32 x = 0, y = 0, width = 0, height = 0;
    const auto read = [news](const char* types, auto*... values) {
        return sd_bus_message_read(news, types, values...) > 0;
    };
    const auto readBytes = [&] { return sd_bus_message_read_array(news, 'y', &pixels.bytes, &pixels.size) > 0; };
    if (name == "Scanout"_L1) {
        if (!read("uuuu", &columns, &rows, &pixels.stride, &pixels.format) || !readBytes()) return;
        m_shared = {};
        const QRect whole = checkedRect(0, 0, columns, rows);
        paint(whole, pixels, whole.size());
    } else if (name == "Update"_L1) {
        if (read("iiiiuu", &x, &y, &width, &height, &pixels.stride, &pixels.format) && readBytes())
            paint(checkedRect(x, y, width, height), pixels);
    } else if (name == "ScanoutMap"_L1) {
        int file = -1;
        if (!read("huuuuu", &file, &m_shared.offset, &columns, &rows, &m_shared.stride, &m_shared.format)) return;
        m_shared.file = Descriptor(::fcntl(file, F_DUPFD_CLOEXEC, 0));
        m_shared.size = checkedRect(0, 0, columns, rows).size();
        m_shared.changed = {{}, m_shared.size};
    } else if (name == "UpdateMap"_L1) {
        if (read("iiii", &x, &y, &width, &height))
            m_shared.changed |= checkedRect(x, y, width, height) & QRect({}, m_shared.size);
    } else if (name == "CursorDefine"_L1) {
        if (!read("iiii", &width, &height, &x, &y) || !readBytes()) return;
        const QRect whole = checkedRect(0, 0, width, height);
        if (whole.isEmpty() || pixels.size / 4 / size_t(width) < size_t(height)) return;
        const QImage shape(static_cast<const uchar*>(pixels.bytes), width, height, QImage::Format_ARGB32_Premultiplied);
        const std::lock_guard guard(m_lock);
        m_cursor = shape.copy();
        m_hotSpot = {std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1)};
        m_news.hasCursor = true;
        announce();
    }
}

// By reading: a file that got shorter would end a program that has mapped it.
void ScreenConnection::paintShared(const QRect& part) {
    const auto& [file, offset, stride, format, whole, changed] = m_shared;
    const quint64 size = quint64(part.height() - 1) * stride + 4 * quint64(part.width());
    if (part.isEmpty() || !QRect({}, whole).contains(part) || size > 1 << 30) return;
    {
        const std::lock_guard guard(m_lock);
        if (!m_isSeen) return; // whoever comes to see it gets all of it
    }
    m_read.resize(std::max<size_t>(m_read.size(), size));
    const ssize_t count = ::pread(file.get(), m_read.data(), size, offset + qint64(part.y()) * stride + 4 * part.x());
    paint(part, {m_read.data(), size_t(std::max<ssize_t>(count, 0)), stride, format}, whole);
}

// A guest leaves each pixel's fourth byte empty. Qt copies it into the window, where Wayland takes it for transparency.
static void copyOpaque(const quint32* from, quint32* to, int count, const Colours& colours) {
    if (colours.red == 16) // nearly always; the compiler has it take many at once
        std::transform(from, from + count, to, [](quint32 pixel) { return pixel | 0xff000000; });
    else
        std::transform(from, from + count, to, [&](quint32 pixel) {
            return qRgb(pixel >> colours.red & 0xff, pixel >> colours.green & 0xff, pixel >> colours.blue & 0xff);
        });
}

void ScreenConnection::paint(const QRect& part, const Pixels& pixels, QSize whole) {
    const auto colours = Colours::of(pixels.format);
    if (!colours || part.isEmpty() || pixels.stride % 4 ||
        quint64(part.height() - 1) * pixels.stride + 4 * quint64(part.width()) > pixels.size)
        return;
    const std::lock_guard guard(m_lock);
    if (whole.isValid() && m_picture.size() != whole) {
        m_picture = QImage(whole, QImage::Format_RGB32);
        m_picture.fill(Qt::black);
        m_news.isResized = true;
        announce();
    }
    if (!m_picture.rect().contains(part)) return; // another size's
    for (int y = 0; y < part.height(); ++y)
        copyOpaque(reinterpret_cast<const quint32*>(static_cast<const char*>(pixels.bytes) + qint64(y) * pixels.stride),
                   reinterpret_cast<quint32*>(m_picture.scanLine(part.y() + y)) + part.x(), part.width(), *colours);
    if (!m_isSeen) return;
    GuestDisplay::gather(m_news.damage, part);
    announce();
}

// A busy main thread finds one message with all that changed: a guest could else keep it busy for ever.
void ScreenConnection::announce() {
    if (std::exchange(m_isAnnounced, true)) return;
    onMainThread([self = shared_from_this()] {
        std::unique_lock guard(self->m_lock);
        self->m_isAnnounced = false;
        const News news = std::exchange(self->m_news, {});
        const QSize size = self->m_picture.size();
        const QImage shape = self->m_cursor;
        const QPoint hotSpot = self->m_hotSpot;
        guard.unlock();
        self->forEachView([&](GuestDisplay& display) {
            if (news.isResized && display.onResize) display.onResize(size);
            if (news.hasCursor && display.onCursor) display.onCursor(shape, hotSpot);
            if (!news.damage.isEmpty() && display.onDamage) display.onDamage(news.damage);
        });
    });
}

} // namespace Platform
