#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QImage>
#include <QRegion>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

struct sd_bus;
struct sd_bus_message;

namespace Platform {

class GuestDisplay;

// The connection to a QEMU with "-display dbus,p2p=yes", which has room for one: all views of its guest's screen share
// it. It speaks D-Bus, without a bus. Keys and clicks go to QEMU, and over a second connection that we hand it, QEMU
// tells what has changed. A thread of its own reads the pictures, however busy the main thread is.
class ScreenConnection : public std::enable_shared_from_this<ScreenConnection> {
public:
    // Takes over a connected socket. It ends with its last view, unless it is to stay.
    static std::shared_ptr<ScreenConnection> open(int socket, bool stays);
    bool hasEnded() const;

    // On the main thread.
    void add(GuestDisplay& view);
    void remove(GuestDisplay& view);

    // Lends the current picture.
    void draw(const std::function<void(const QImage&)>& painter) const;
    void key(int number, bool pressed); // as QEMU numbers it
    void releaseKeys();                 // all that are held
    void button(int number, bool pressed);
    int underway() const { return m_underway; } // keys and buttons that QEMU has yet to take
    // The lights on the guest's keyboard: Num Lock is 2, Caps Lock 4. Negative until it tells: some never do.
    int locks() const { return m_locks; }
    // Calls a method of QEMU's console. D-Bus names the numbers' types.
    void call(const char* interface, const char* method, const char* types, std::vector<int> numbers);

private:
    struct Pixels { // as QEMU describes them: nothing of it is certain
        const void* bytes = nullptr;
        size_t size = 0;
        quint32 stride = 0, format = 0;
    };

    using Bus = std::unique_ptr<sd_bus, sd_bus* (*)(sd_bus*)>;
    static Bus connectPeer(int socket);

    explicit ScreenConnection(bool stays);
    void run(int qemuSocket);
    Bus listen(sd_bus* qemu); // from the whole picture on
    void listenAnew(sd_bus* qemu, Bus& screen);
    void askForLocks(sd_bus* qemu);
    void hear(sd_bus_message* news);
    void hearProperties(sd_bus_message* news);
    void paint(const QRect& part, const Pixels& pixels, QSize whole = {}); // a new picture if its size is another
    void paintShared(const QRect& part);
    void greet(const GuestDisplay* view);
    void order(std::function<void(sd_bus* qemu)> work);
    void announce(); // with the lock held
    void tell(std::function<void(GuestDisplay&)> news);
    void forEachView(const std::function<void(GuestDisplay&)>& news) const;
    void end();

    const bool m_stays;
    const Descriptor m_wake;
    std::atomic<int> m_underway = 0, m_locks = -1;
    std::vector<GuestDisplay*> m_views; // the main thread's

    mutable std::mutex m_lock; // of the picture, the cursor, the news and the orders
    QImage m_picture;
    QImage m_cursor;
    QPoint m_hotSpot;
    struct News {
        QRegion damage;
        bool isResized = false, hasCursor = false;
    } m_news;
    bool m_isAnnounced = false, m_isSeen = false, m_hasEnded = false;
    std::vector<std::function<void(sd_bus*)>> m_orders;
    Descriptor m_sockets[2];

    // Used by the thread that reads the pictures, and by no other.
    struct {
        Descriptor file;
        quint32 offset = 0, stride = 0, format = 0;
        QSize size;
        QRect changed; // and not yet read
    } m_shared;        // where QEMU keeps the picture, if it shares that
    std::vector<char> m_read;
    QSize m_size;             // that the picture should have; empty until it changes
    std::set<int> m_heldKeys; // as QEMU numbers them
};

} // namespace Platform
