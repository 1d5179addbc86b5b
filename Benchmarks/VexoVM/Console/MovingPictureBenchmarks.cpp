#include "Platform/UI/Root.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Console/VMConsoleWindowView.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QTemporaryDir>
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// A guest's screen of which every pixel changes with each frame, as QEMU sends it: the newest protocol's greeting, then
// raw pictures.
class MovingPicture {
public:
    explicit MovingPicture(QSize size) : m_size(size) {
        if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, m_ends) != 0) qFatal("no socket");
        m_greeting = std::thread([this] { greet(); });
    }
    ~MovingPicture() { ::close(m_ends[1]); }
    int display() const { return m_ends[0]; }
    void start() { m_greeting.join(); }

    void sendFrame() {
        QByteArray head;
        QDataStream(&head, QIODevice::WriteOnly) << quint8(0) << quint8(0) << quint16(1) << quint16(0) << quint16(0)
                                                 << quint16(m_size.width()) << quint16(m_size.height()) << quint32(0);
        write(head);
        write(QByteArray(4 * m_size.width() * m_size.height(), char(++m_frame)));
        char unread[4096]; // what the client asks for
        while (::recv(m_ends[1], unread, sizeof unread, MSG_DONTWAIT) > 0) {
        }
    }

private:
    void write(const QByteArray& bytes) {
        for (qsizetype at = 0; at < bytes.size();) {
            const ssize_t sent = ::send(m_ends[1], bytes.constData() + at, size_t(bytes.size() - at), MSG_NOSIGNAL);
            if (sent <= 0) qFatal("the display went away");
            at += sent;
        }
    }
    void read(int count) {
        char bytes[64];
        if (::recv(m_ends[1], bytes, size_t(count), MSG_WAITALL) != count) qFatal("no greeting");
    }
    void greet() {
        write("RFB 003.008\n");
        read(12);
        write(QByteArray("\1\1", 2)); // one kind of security: none
        read(1);
        write(QByteArray(4, '\0'));
        read(1);
        QByteArray server;
        QDataStream(&server, QIODevice::WriteOnly)
            << quint16(m_size.width()) << quint16(m_size.height()) << quint8(32) << quint8(24) << quint8(0) << quint8(1)
            << quint16(255) << quint16(255) << quint16(255) << quint8(16) << quint8(8) << quint8(0) << quint8(0)
            << quint16(0) << quint32(0);
        write(server);
    }
    const QSize m_size;
    int m_ends[2];
    int m_frame = 0;
    std::thread m_greeting;
};

// The processor time of one frame, on all threads; a guest sends up to thirty a second.
static void consoleWithMovingPicture(benchmark::State& state) {
    const QTemporaryDir folder;
    VMStore store(folder.path());
    ScriptedDesktop desktop;
    VMStudioViewModel studio(store, desktop);
    VMConsole console(VMMachineSpec::forGuest(VMGuestOS::linux), studio);
    console.ui.autoResizeDisplay = false;
    UI::Root window([&console] { return VMConsoleWindowView(console); });
    window.resize(int(state.range(0)), int(state.range(1)) + 40); // the toolbar's height
    window.show();
    MovingPicture guest({1920, 1200});
    console.bridge.show(std::make_unique<Platform::GuestDisplay>(guest.display()));
    guest.start();
    for (auto _ : state) {
        bool painted = false;
        const auto paint = console.bridge.onDamage;
        console.bridge.onDamage = [&](const QRegion& damage) {
            paint(damage);
            painted = true;
        };
        guest.sendFrame();
        while (!painted) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        QCoreApplication::processEvents();
        console.bridge.onDamage = paint;
    }
}
BENCHMARK(consoleWithMovingPicture)
    ->Args({1920, 1200}) // pixel for pixel
    ->Args({1280, 800})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
