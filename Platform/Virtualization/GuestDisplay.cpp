#include "Platform/Virtualization/GuestDisplay.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Tasks.h"
#include <QtEndian>
#include <linux/input-event-codes.h>
#include <mutex>
#include <poll.h>
#include <rfb/rfbclient.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <thread>
#include <zlib.h>

namespace Platform {

// The protocol's client waits inside its calls, so it has a thread of its own, which alone uses it.
struct GuestDisplay::Connection : std::enable_shared_from_this<GuestDisplay::Connection> {
    explicit Connection(int socket) : socket(socket) {}

    GuestDisplay* owner = nullptr; // the main thread's
    const int socket;              // the client closes it
    const Descriptor wake{::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};

    std::mutex lock; // guards the next five
    QImage picture;
    QRegion damage;
    bool announced = false;
    bool ended = false;
    std::vector<std::function<void(rfbClient*)>> orders;

    QImage incoming; // the thread's
    QRegion changed;

    void order(std::function<void(rfbClient*)> work) {
        const std::lock_guard guard(lock);
        orders.push_back(std::move(work));
        ::eventfd_write(wake.get(), 1);
    }
    // Calls the owner on the main thread, if it still exists.
    void tell(std::function<void(GuestDisplay&)> news) {
        onMainThread([self = shared_from_this(), news = std::move(news)] {
            if (self->owner) news(*self->owner);
        });
    }
    void run();
    bool greet(rfbClient* client);
    void serve(rfbClient* client);
    bool receive(rfbClient* client);
    bool receiveClipboard(rfbClient* client);
    void show();
};

static char connectionTag;
static auto& connectionOf(rfbClient* client) {
    return *static_cast<GuestDisplay::Connection*>(rfbClientGetClientData(client, &connectionTag));
}

// A message that the library can't write itself.
template<class... T> static void send(rfbClient* client, int kind, T... fields) {
    QByteArray message;
    QDataStream stream(&message, QIODevice::WriteOnly);
    stream << quint8(kind);
    (stream << ... << fields);
    WriteToRFBServer(client, message.constData(), unsigned(message.size()));
}

void GuestDisplay::Connection::run() {
    rfbEnableClientLogging = FALSE; // it writes on standard error
    rfbClient* client = rfbGetClient(8, 3, 4);
    rfbClientSetClientData(client, &connectionTag, this);
    client->sock = socket;
    client->canHandleNewFBSize = TRUE;
    client->appData.useRemoteCursor = TRUE;
    client->format.redShift = 16; // as QImage::Format_RGB32 has it
    client->format.blueShift = 0;
    client->MallocFrameBuffer = [](rfbClient* client) -> rfbBool {
        auto& self = connectionOf(client);
        self.incoming = QImage(client->width, client->height, QImage::Format_RGB32);
        if (self.incoming.isNull()) return FALSE;
        self.incoming.fill(Qt::black);
        client->frameBuffer = self.incoming.bits();
        self.changed = self.incoming.rect();
        return TRUE;
    };
    client->GotFrameBufferUpdate = [](rfbClient* client, int x, int y, int width, int height) {
        connectionOf(client).changed += QRect(x, y, width, height);
    };
    client->FinishedFrameBufferUpdate = [](rfbClient* client) { connectionOf(client).show(); };
    client->GotCursorShape = [](rfbClient* client, int x, int y, int width, int height, int) {
        QImage shape(width, height, QImage::Format_ARGB32);
        const auto* colours = reinterpret_cast<const quint32*>(client->rcSource);
        for (int i = 0; i < width * height; ++i)
            shape.setPixel(i % width, i / width, client->rcMask[i] ? 0xff000000 | colours[i] : 0);
        connectionOf(client).tell([shape, hotSpot = QPoint(x, y)](GuestDisplay& display) {
            if (display.onCursor) display.onCursor(shape, hotSpot);
        });
    };
    if (greet(client)) serve(client);
    client->frameBuffer = nullptr;
    rfbClientCleanup(client);
    tell([](GuestDisplay& display) {
        if (display.onClose) display.onClose();
    });
}

// The library's own greeting asks for the longer news of sizes, and then misreads QEMU's. The first of them matters: it
// corrects the width, which QEMU has announced rounded up to 16.
bool GuestDisplay::Connection::greet(rfbClient* client) {
    if (!InitialiseRFBConnection(client)) return false;
    client->width = client->updateRect.w = client->si.framebufferWidth;
    client->height = client->updateRect.h = client->si.framebufferHeight;
    client->updateRect.x = client->updateRect.y = 0;
    if (!client->MallocFrameBuffer(client)) return false;
    // QEMU's pixels are ours already, and go as they are: both ends share this host's memory.
    constexpr quint32 encodings[] = {rfbEncodingRaw, rfbEncodingNewFBSize, rfbEncodingRichCursor,
                                     rfbEncodingQemuExtendedKeyEvent, rfbEncodingExtendedClipboard};
    send(client, rfbSetEncodings, quint8(0), quint16(std::size(encodings)), encodings[0], encodings[1], encodings[2],
         encodings[3], encodings[4]);
    return SendFramebufferUpdateRequest(client, 0, 0, client->width, client->height, FALSE);
}

void GuestDisplay::Connection::serve(rfbClient* client) {
    while (true) {
        std::vector<std::function<void(rfbClient*)>> now;
        {
            const std::lock_guard guard(lock);
            if (ended) return;
            now.swap(orders);
        }
        for (const auto& order : now) order(client);
        pollfd ready[] = {{socket, POLLIN, 0}, {wake.get(), POLLIN, 0}};
        if (client->buffered <= 0 && ::poll(ready, 2, -1) < 0) continue;
        eventfd_t count;
        if (ready[1].revents) ::eventfd_read(wake.get(), &count);
        if ((client->buffered > 0 || ready[0].revents) && !receive(client)) return;
    }
}

// QEMU tells what a guest copies only in the clipboard's longer messages, which the library doesn't know.
bool GuestDisplay::Connection::receive(rfbClient* client) {
    char kind = 0;
    if (client->buffered > 0)
        kind = *client->bufoutptr;
    else if (::recv(socket, &kind, 1, MSG_PEEK) <= 0)
        return false;
    // The library asks for the next picture once it has this one. Asked earlier, QEMU prepares it meanwhile; else it
    // finds nobody waiting, and looks at the guest's screen ever more rarely.
    if (kind == rfbFramebufferUpdate && !SendIncrementalFramebufferUpdateRequest(client)) return false;
    return kind == rfbServerCutText ? receiveClipboard(client) : HandleRFBServerMessage(client);
}

constexpr quint32 longestClipboard = 1 << 20; // packed or not

// Its length, then its bytes. Empty where it is too long.
static QString unpackedText(QByteArrayView packed) {
    QByteArray bytes(longestClipboard, Qt::Uninitialized);
    uLongf size = longestClipboard;
    const int result = ::uncompress(reinterpret_cast<Bytef*>(bytes.data()), &size,
                                    reinterpret_cast<const Bytef*>(packed.data()), uLong(packed.size()));
    if (result != Z_OK || size < 4) return {};
    return QString::fromUtf8(bytes.constData() + 4, qsizetype(qstrnlen(bytes.constData() + 4, size - 4)));
}

// The guest's text is announced, asked for, and then provided.
bool GuestDisplay::Connection::receiveClipboard(rfbClient* client) {
    rfbServerCutTextMsg head;
    if (!ReadFromRFBServer(client, reinterpret_cast<char*>(&head), sz_rfbServerCutTextMsg)) return false;
    const quint32 length = -qFromBigEndian(head.length); // the longer messages have a negative one
    if (length < 4 || length > 2 * longestClipboard) return false;
    QByteArray body(length, Qt::Uninitialized);
    if (!ReadFromRFBServer(client, body.data(), length)) return false;

    constexpr quint32 text = rfbExtendedClipboard_Text;
    const auto flags = qFromBigEndian<quint32>(body.constData());
    if (flags == (rfbExtendedClipboard_Notify | text))
        send(client, rfbClientCutText, quint8(0), quint16(0), qint32(-4), quint32(rfbExtendedClipboard_Request | text));
    if (flags == (rfbExtendedClipboard_Provide | text))
        tell([copied = unpackedText(QByteArrayView(body).sliced(4))](GuestDisplay& display) {
            if (display.onClipboard && !copied.isEmpty()) display.onClipboard(copied);
        });
    return true;
}

// A guest leaves each pixel's fourth byte empty. Qt copies it into the window, where Wayland takes it for transparency.
static void copyOpaque(const QImage& from, QImage& to, const QRect& rect) {
    for (int y = rect.top(); y <= rect.bottom(); ++y) {
        const auto* source = reinterpret_cast<const QRgb*>(from.constScanLine(y)) + rect.left();
        std::transform(source, source + rect.width(), reinterpret_cast<QRgb*>(to.scanLine(y)) + rect.left(),
                       [](QRgb pixel) { return pixel | 0xff000000; });
    }
}

void GuestDisplay::Connection::show() {
    const std::lock_guard guard(lock);
    if (picture.size() != incoming.size()) {
        picture = QImage(incoming.size(), incoming.format()); // all of it has changed
        tell([size = picture.size()](GuestDisplay& display) {
            if (display.onResize) display.onResize(size);
        });
    }
    for (const QRect& rect : changed) copyOpaque(incoming, picture, rect);
    damage += std::exchange(changed, {});
    // A busy main thread finds one message with all that changed.
    if (std::exchange(announced, true)) return;
    tell([](GuestDisplay& display) {
        QRegion region;
        {
            const std::lock_guard guard(display.m->lock);
            region = std::exchange(display.m->damage, {});
            display.m->announced = false;
        }
        if (display.onDamage) display.onDamage(region);
    });
}

GuestDisplay::GuestDisplay(int socket) : m(std::make_shared<Connection>(socket)) {
    m->owner = this;
    std::thread([connection = m] { connection->run(); }).detach();
}

GuestDisplay::~GuestDisplay() {
    m->owner = nullptr;
    const std::lock_guard guard(m->lock);
    m->ended = true;
    ::eventfd_write(m->wake.get(), 1);
}

QSize GuestDisplay::size() const {
    const std::lock_guard guard(m->lock);
    return m->picture.size();
}

void GuestDisplay::draw(const std::function<void(const QImage&)>& painter) const {
    const std::lock_guard guard(m->lock);
    painter(m->picture);
}

// The pixels are shared: the connection's thread copies them if it has to write while they are.
QImage GuestDisplay::copy() const {
    const std::lock_guard guard(m->lock);
    return m->picture;
}

// QEMU numbers keys as the first PC keyboards did, later keys with the highest bit set. It knows F13 to F24 from its
// version 8 on.
static int qemuKey(int code) {
    if (code <= KEY_KPDOT || (code >= KEY_102ND && code <= KEY_F12)) return code;
    static const std::map<int, int> later{{KEY_RO, 0x73},         {KEY_KATAKANAHIRAGANA, 0x70},
                                          {KEY_HENKAN, 0x79},     {KEY_MUHENKAN, 0x7b},
                                          {KEY_KPENTER, 0x9c},    {KEY_RIGHTCTRL, 0x9d},
                                          {KEY_KPSLASH, 0xb5},    {KEY_SYSRQ, 0x54},
                                          {KEY_RIGHTALT, 0xb8},   {KEY_HOME, 0xc7},
                                          {KEY_UP, 0xc8},         {KEY_PAGEUP, 0xc9},
                                          {KEY_LEFT, 0xcb},       {KEY_RIGHT, 0xcd},
                                          {KEY_END, 0xcf},        {KEY_DOWN, 0xd0},
                                          {KEY_PAGEDOWN, 0xd1},   {KEY_INSERT, 0xd2},
                                          {KEY_DELETE, 0xd3},     {KEY_MUTE, 0xa0},
                                          {KEY_VOLUMEDOWN, 0xae}, {KEY_VOLUMEUP, 0xb0},
                                          {KEY_KPEQUAL, 0x59},    {KEY_PAUSE, 0xc6},
                                          {KEY_KPCOMMA, 0x7e},    {KEY_HANGEUL, 0x72},
                                          {KEY_HANJA, 0x71},      {KEY_YEN, 0x7d},
                                          {KEY_LEFTMETA, 0xdb},   {KEY_RIGHTMETA, 0xdc},
                                          {KEY_COMPOSE, 0xdd},    {KEY_F13, 0x5d},
                                          {KEY_F14, 0x5e},        {KEY_F15, 0x5f},
                                          {KEY_F16, 0x55},        {KEY_F17, 0x83},
                                          {KEY_F18, 0xf7},        {KEY_F19, 0x84},
                                          {KEY_F20, 0x5a},        {KEY_F21, 0x74},
                                          {KEY_F22, 0xf9},        {KEY_F23, 0x6d},
                                          {KEY_F24, 0x6f},        {KEY_PLAYPAUSE, 0xa2},
                                          {KEY_NEXTSONG, 0x99},   {KEY_PREVIOUSSONG, 0x90},
                                          {KEY_STOPCD, 0xa4},     {KEY_CALC, 0xa1},
                                          {KEY_MAIL, 0xec},       {KEY_HOMEPAGE, 0xb2},
                                          {KEY_BACK, 0xea},       {KEY_FORWARD, 0xe9},
                                          {KEY_REFRESH, 0xe7}};
    const auto found = later.find(code);
    return found == later.end() ? 0 : found->second;
}

void GuestDisplay::key(int code, bool pressed) {
    if (const int number = qemuKey(code))
        m->order([=](rfbClient* client) { SendExtendedKeyEvent(client, 0, uint32_t(number), pressed); });
}

static int buttonMask(Qt::MouseButtons buttons) {
    return (buttons & Qt::LeftButton ? 1 : 0) | (buttons & Qt::MiddleButton ? 2 : 0) |
           (buttons & Qt::RightButton ? 4 : 0);
}

void GuestDisplay::pointer(QPoint position, Qt::MouseButtons buttons) {
    m->order([=](rfbClient* client) {
        SendPointerEvent(client, std::clamp(position.x(), 0, client->width - 1),
                         std::clamp(position.y(), 0, client->height - 1), buttonMask(buttons));
    });
}

void GuestDisplay::scroll(QPoint position, Qt::MouseButtons buttons, int steps) {
    m->order([=](rfbClient* client) {
        const int held = buttonMask(buttons), wheel = steps > 0 ? 8 : 16;
        for (int i = 0; i < std::min(std::abs(steps), 100); ++i) {
            SendPointerEvent(client, position.x(), position.y(), held | wheel);
            SendPointerEvent(client, position.x(), position.y(), held);
        }
    });
}

void GuestDisplay::setClipboard(const QString& text) {
    m->order([bytes = text.toUtf8()](rfbClient* client) mutable {
        SendClientCutText(client, bytes.data(), int(bytes.size()));
    });
}

void GuestDisplay::requestSize(QSize pixels) {
    const auto width = quint16(std::clamp(pixels.width(), 1, 0xffff));
    const auto height = quint16(std::clamp(pixels.height(), 1, 0xffff));
    m->order([=](rfbClient* client) {
        send(client, rfbSetDesktopSize, quint8(0), width, height, quint8(1), quint8(0), // one screen:
             quint32(0), quint16(0), quint16(0), width, height, quint32(0));
    });
}

} // namespace Platform
