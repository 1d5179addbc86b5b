#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/ScreenPeer.h"
#include <gtest/gtest.h>
#include <linux/input-event-codes.h>
#include <sys/mman.h>

using namespace Platform;

namespace {

constexpr quint32 usual = 0x20020888, reversed = 0x20088888; // pixman's x8r8g8b8 and b8g8r8a8

QByteArray pixels(qsizetype count, quint32 colour) {
    return QByteArray(reinterpret_cast<const char*>(QList<quint32>(count, colour).constData()), 4 * count);
}

// Whether this brings no other listener. Once is enough: on a busy host much is late, which rightly brings one.
bool keepsItsListener(const ScreenPeer& qemu, const std::function<void()>& happening) {
    return eventually([&] {
        const int before = qemu.listeners;
        happening();
        return qemu.listeners == before;
    });
}
bool getsAnother(const ScreenPeer& qemu, const std::function<void()>& happening) {
    const int before = qemu.listeners;
    return eventually([&] { return happening(), qemu.listeners > before; });
}

} // namespace

// A guest can make QEMU say much, and one that broke out of it anything.
TEST(ScreenConnection, showsOnlyWhatIsThere) {
    ScreenPeer qemu;
    GuestDisplay display(ScreenConnection::open(qemu.takeSocket(), true));
    const auto shows = [&](QSize size, QRgb corner) {
        return eventually([&] { return display.size() == size && display.copy().pixel(0, 0) == corner; });
    };
    qemu.tell("Scanout", "uuuuay", {8, 4, 40, usual}, pixels(40, 0x102030)); // with a margin
    EXPECT_TRUE(shows({8, 4}, 0xff102030));

    const quint32 most = 0x7fffffff;
    const struct {
        const char *method, *types;
        std::vector<quint32> numbers;
        qsizetype bytes = 32;
    } lies[] = {
        {"Scanout", "uuuuay", {8, 5, 32, usual}},
        {"Scanout", "uuuuay", {0, 0, 0, usual}},
        {"Scanout", "uuuuay", {0xffffffff, 2, 4, usual}},
        {"Scanout", "uuuuay", {1, 2, 0xfffffffc, usual}},
        {"Scanout", "uuuuay", {4, 4, 16, 0x10020565}},
        {"Scanout", "uu", {4, 4}},
        {"Update", "iiiiuuay", {0, 0, 8, 5, 32, usual}, 40},
        {"Update", "iiiiuuay", {4, 0, 8, 2, 32, usual}},
        {"Update", "iiiiuuay", {most, most, most, most, 4, usual}},
        {"Update", "iiiiuuay", {quint32(-8), 0, 9, 1, 36, usual}},
        {"UpdateMap", "iiii", {0, 0, 8, 4}},
        {"CursorDefine", "iiiiay", {6, 6, 0, 0}},
        {"CursorDefine", "iiiiay", {most, most, most, most}},
    };
    for (const auto& lie : lies) qemu.tell(lie.method, lie.types, lie.numbers, pixels(lie.bytes, 0xabcdef));
    QPoint hotSpot;
    display.onCursor = [&](const QImage&, QPoint place) { hotSpot = place; };
    qemu.tell("CursorDefine", "iiiiay", {2, 2, 90, 1}, pixels(4, 0xffffffff));
    qemu.tell("Update", "iiiiuuay", {7, 3, 1, 1, 4, reversed}, pixels(1, 0x332211ff));
    EXPECT_TRUE(eventually([&] { return display.copy().pixel(7, 3) == 0xff112233 && hotSpot == QPoint(1, 1); }));
    EXPECT_EQ(display.copy().pixel(0, 0), 0xff102030);
}

// A text screen comes in parts. After a reboot its lines stood in a corner of the guest's last picture.
TEST(ScreenConnection, asksForAWholeTextScreen) {
    ScreenPeer qemu;
    GuestDisplay display(ScreenConnection::open(qemu.takeSocket(), false));
    const auto write = [&] { qemu.tell("Update", "iiiiuuay", {0, 0, 2, 1, 8, usual}, pixels(2, 1)); };
    const auto writeFor = [&](int time) {
        for (; time > 0; time -= 50, QThread::msleep(50)) write();
    };
    qemu.tell("Scanout", "uuuuay", {8, 4, 32, usual}, pixels(32, 0));
    ASSERT_TRUE(eventually([&] { return display.size() == QSize(8, 4); }));
    qemu.resize(8, 4);
    EXPECT_TRUE(keepsItsListener(qemu, [&] { writeFor(500); }));
    quint32 width = 8;
    EXPECT_TRUE(keepsItsListener(qemu, [&] {
        QThread::msleep(500); // a calm guest: its picture follows, and its pointer's shape with it
        qemu.resize(++width, 4);
        QThread::msleep(50);
        qemu.tell("Scanout", "uuuuay", {width, 4, 4 * width, usual}, pixels(4 * width, 0));
        writeFor(500);
    }));
    const auto shrink = [&] {
        qemu.resize(4, 2);
        writeFor(1000);
    };
    display.key(KEY_ENTER, true); // it would be typed twice
    EXPECT_TRUE(keepsItsListener(qemu, shrink));
    display.key(KEY_ENTER, false);
    EXPECT_TRUE(getsAnother(qemu, shrink));
    EXPECT_TRUE(keepsItsListener(qemu, [&] { writeFor(1000); }));
}

// Else a guest could keep the studio busy, and fill its memory, by changing its pointer or its screen's size for ever.
TEST(ScreenConnection, tellsABusyStudioOnlyTheLast) {
    ScreenPeer qemu;
    GuestDisplay display(ScreenConnection::open(qemu.takeSocket(), true));
    int cursors = 0, sizes = 0;
    QSize last;
    display.onCursor = [&](const QImage& shape, QPoint) { ++cursors, last = shape.size(); };
    display.onResize = [&](QSize) { ++sizes; };
    for (quint32 side = 1; side <= 100; ++side) {
        qemu.tell("Scanout", "uuuuay", {side, 1, 4 * side, usual}, pixels(side, 0), true);
        qemu.tell("CursorDefine", "iiiiay", {side, 1, 0, 0}, pixels(side, 0), true);
    }
    EXPECT_TRUE(eventually([&] { return last == QSize(100, 1) && display.size() == last; }));
    EXPECT_LE(cursors, 2);
    EXPECT_LE(sizes, 2);
}

// Newer QEMUs keep the picture in a file that they share.
TEST(ScreenConnection, readsAPictureThatIsShared) {
    ScreenPeer qemu;
    const auto connection = ScreenConnection::open(qemu.takeSocket(), true);
    auto first = std::make_unique<GuestDisplay>(connection);
    const Descriptor file(::memfd_create("picture", MFD_CLOEXEC));
    const auto draw = [&](quint32 colour) {
        const QByteArray bytes = pixels(33, colour);
        EXPECT_EQ(::pwrite(file.get(), bytes.constData(), size_t(bytes.size()), 0), bytes.size());
    };
    const auto shows = [](const GuestDisplay& display, QRgb colour) {
        return eventually([&] { return display.size() == QSize(8, 4) && display.copy().pixel(7, 3) == colour; });
    };
    draw(1);
    qemu.tell("ScanoutMap", "huuuuu", {quint32(file.get()), 4, 8, 4, 32, usual}, {}, true); // as QEMU waits for it
    EXPECT_TRUE(shows(*first, 0xff000001));
    draw(2);
    qemu.tell("UpdateMap", "iiii", {7, 3, 1, 1});
    EXPECT_TRUE(shows(*first, 0xff000002));
    EXPECT_EQ(first->copy().pixel(6, 3), 0xff000001);

    // What changes while nobody looks is there for the next one who does.
    first.reset();
    draw(3);
    qemu.tell("UpdateMap", "iiii", {0, 0, 8, 4}, {}, true);
    EXPECT_FALSE(connection->hasEnded());
    const GuestDisplay second(connection);
    EXPECT_TRUE(shows(second, 0xff000003));

    EXPECT_EQ(::ftruncate(file.get(), 64), 0); // a broken guest's
    qemu.tell("UpdateMap", "iiii", {0, 0, 8, 4}, {}, true);
    EXPECT_TRUE(shows(second, 0xff000003));
}

// QEMU keeps all that it has yet to send: a guest could fill this computer's memory with it.
TEST(ScreenConnection, leavesOutPicturesThatAreLate) {
    ScreenPeer qemu;
    GuestDisplay display(ScreenConnection::open(qemu.takeSocket(), false));
    bool isClosed = false;
    display.onClose = [&] { isClosed = true; };
    const auto draw = [&](quint32 colour) { qemu.tell("Scanout", "uuuuay", {8, 4, 32, usual}, pixels(32, colour)); };
    EXPECT_TRUE(keepsItsListener(qemu, [&] {
        for (int i = 0; i < 30; ++i, QThread::msleep(100)) draw(1); // a calm guest's
    }));

    qemu.isLate = true;
    EXPECT_TRUE(getsAnother(qemu, [&] { draw(2); }));
    qemu.isLate = false;
    EXPECT_TRUE(eventually([&] { return draw(3), display.copy().pixel(7, 3) == 0xff000003; }));
    EXPECT_FALSE(isClosed);

    // A shared picture is read less often than a guest can say that all of it has changed.
    const Descriptor file(::memfd_create("picture", MFD_CLOEXEC));
    EXPECT_EQ(::ftruncate(file.get(), 4 * 512 * 512), 0);
    const auto change = [&](bool isLast = false) { qemu.tell("UpdateMap", "iiii", {0, 0, 512, 512}, {}, isLast); };
    EXPECT_TRUE(keepsItsListener(qemu, [&] {
        qemu.tell("ScanoutMap", "huuuuu", {quint32(file.get()), 0, 512, 512, 4 * 512, usual}, {}, true);
        for (int i = 0; i < 2000; ++i) change();
        change(true);
        change();
    }));
    qemu.isLate = true;
    EXPECT_TRUE(getsAnother(qemu, [&] { change(); }));
}
