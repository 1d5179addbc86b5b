// From a key to the changed picture: as a console hears of it and, beside that, by QEMU's VNC.
#include "Platform/Virtualization/QEMUPackages.h"
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include <QDataStream>
#include <QLocalSocket>
#include <QProcess>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>
#include <csignal>
#include <linux/input-event-codes.h>
#include <sys/prctl.h>

namespace {

using namespace Platform;
using namespace Qt::StringLiterals;

// A PC whose boot sector reads a key, writes it, and begins again.
struct TypedPC {
    TypedPC() {
        QFile file(disk);
        const QByteArray code = QByteArray::fromHex("30e4cd16b40ecd10ebf6");
        // A BIOS boots from a disk whose first sector ends in these two bytes, so the code is
        // padded to 510 bytes before them. The disk then grows to 1 MiB.
        if (!file.open(QFile::WriteOnly) || file.write(code.leftJustified(510, '\0') + "\x55\xaa") != 512 ||
            !file.resize(1 << 20))
            qFatal("no disk");
    }
    // Declared before the disk's path, which is made from it. As a member of the base it also
    // outlives the machine or QEMU of the derived types, which have the disk open.
    const QTemporaryDir folder;
    const QString disk = folder.filePath(u"disk"_s);
};

struct Console : TypedPC {
    Console() {
        MachineConfiguration configuration;
        configuration.architecture = GuestArchitecture::x86_64;
        configuration.identifier = QUuid::createUuid();
        configuration.memory = 64 << 20;
        configuration.hasBIOS = true;
        configuration.display = QSize(1280, 760);
        configuration.disks = {{.source = disk}};
        machine = std::make_unique<VirtualMachine>(configuration);
        await(machine->start());
        display = await(machine->openDisplay());
        // The handler keeps this pointer, so a Console must stay where it was made.
        display->onDamage = [this](const QRegion&) { ++pictures; };
    }
    void key(bool pressed) { display->key(KEY_A, pressed); }
    void look() {
        // The timer does nothing but wake the event loop. Without it a missing picture would block
        // here, and the caller could not see that its patience is over.
        QTimer::singleShot(50, [] {});
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

    std::unique_ptr<VirtualMachine> machine;
    std::unique_ptr<GuestDisplay> display;
    int pictures = 0;
};

// The same PC under a plain QEMU, with just enough of a VNC client to send keys and count
// pictures.
struct VNC : TypedPC {
    VNC() {
        const QString path = folder.filePath(u"vnc"_s);
        // The kernel kills QEMU when the thread that started it ends. That covers an exit by
        // qFatal, which runs no destructor.
        qemu.setChildProcessModifier([] { ::prctl(PR_SET_PDEATHSIG, SIGKILL); });
        qemu.start(QEMUPackages::program(GuestArchitecture::x86_64),
                   {u"-m"_s, u"64"_s, u"-vga"_s, u"virtio"_s, u"-drive"_s, u"format=raw,file="_s + disk, u"-vnc"_s,
                    u"unix:"_s + path});
        // QEMU opens its socket some time after its start, so the connection is tried until it
        // succeeds.
        const auto isReached = [&] {
            socket.connectToServer(path);
            return socket.waitForConnected(100);
        };
        if (!eventually(isReached)) qFatal("no QEMU");
        // The greeting has a fixed order, and each answer must be read to its last byte, or what
        // is left over would be taken for the start of the next one.
        read(12);
        socket.write("RFB 003.008\n");
        read(quint8(read(1)[0]));
        socket.write("\1"); // no password
        read(4);
        socket.write("\1");
        QByteArray screen = read(24);
        // QDataStream is big-endian unless told otherwise, as RFB is, so the numbers need no
        // swapping.
        QDataStream(screen) >> width >> height;
        // The name of the screen follows, and its length is in the last four bytes. Just the
        // lowest is used, which is enough for names of up to 255 bytes.
        read(quint8(screen[23]));
        ask(false);
    }
    ~VNC() {
        qemu.kill();
        qemu.waitForFinished();
    }
    void key(bool pressed) {
        QDataStream(&socket) << quint8(4) << quint8(pressed) << quint16(0) << quint32('a');
        // Sent at once, as the measured time is running and the bytes would otherwise wait for the
        // next turn of the socket.
        socket.flush();
    }
    void look() {
        // Gives up after 50 ms without a word, so that the caller can look at its deadline. Once a
        // message has begun, it is read to its end.
        if (!socket.bytesAvailable() && !socket.waitForReadyRead(50)) return;
        quint8 kind, padding;
        quint16 count, x, y, w, h;
        quint32 encoding;
        QByteArray head = read(4);
        QDataStream(head) >> kind >> padding >> count;
        if (kind != 0) qFatal("an unknown message");
        for (; count > 0; --count) {
            QByteArray rect = read(12);
            QDataStream(rect) >> x >> y >> w >> h >> encoding;
            // The pixels are thrown away, but must be read to reach what follows. They are taken
            // as raw with 4 bytes each: 720 by 400 makes 1,152,000 bytes.
            read(4 * w * h);
        }
        ++pictures;
        // The server owes one update for a request. Without a new one no further picture would
        // come.
        ask(true);
    }
    void ask(bool forChanges) {
        QDataStream(&socket) << quint8(3) << quint8(forChanges) << quint16(0) << quint16(0) << width << height;
        socket.flush();
    }
    QByteArray read(qint64 size) {
        while (socket.bytesAvailable() < size)
            if (!socket.waitForReadyRead()) qFatal("QEMU says no more");
        return socket.read(size);
    }

    QProcess qemu;
    QLocalSocket socket;
    quint16 width = 0, height = 0;
    int pictures = 0;
};

template<class Screen> void keyToPicture(benchmark::State& state) {
    Screen screen;
    // Ends with the first picture after the key. If none comes, it gives up after about two
    // seconds, and that wait is then the measured time.
    const auto type = [&] {
        const int before = screen.pictures;
        screen.key(true);
        screen.key(false);
        for (const QDeadlineTimer patience(2000); screen.pictures == before && !patience.hasExpired();) screen.look();
    };
    for (int i = 0; i < 20; ++i) type(); // it boots meanwhile, and misses some
    int typed = 0;
    for (auto _ : state) {
        state.PauseTiming();
        const int rest = 200 + 7 * (++typed % 30); // in no step with anything
        // Looking on during the rest, which is 200 to 403 ms, takes in late pictures, so that they
        // aren't counted for the next key.
        for (const QDeadlineTimer pause(rest); !pause.hasExpired();) screen.look();
        state.ResumeTiming();
        type();
    }
}
// Real time, because the work is mostly done elsewhere while this thread waits.
BENCHMARK(keyToPicture<Console>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(50);
BENCHMARK(keyToPicture<VNC>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(50);

} // namespace
