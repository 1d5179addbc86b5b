#include "Platform/Virtualization/SharedFolders/SharedFolderDevice.h"
#include "Platform/Foundation/Callbacks.h"
#include <QDeadlineTimer>
#include <atomic>
#include <condition_variable>
#include <linux/virtio_config.h>
#include <map>
#include <numeric>
#include <poll.h>
#include <span>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/socket.h>

namespace Platform {

namespace {

// QEMU's protocol for devices outside its process.
enum Request : quint32 {
    getFeatures = 1,
    setFeatures = 2,
    setOwner = 3,
    setMemoryTable = 5,
    setRingSize = 8,
    setRingAddresses = 9,
    setRingBase = 10,
    getRingBase = 11,
    setRingKick = 12,
    setRingCall = 13,
    setRingError = 14,
    getProtocolFeatures = 15,
    setProtocolFeatures = 16,
    getQueueCount = 17,
    setRingEnabled = 18,
};
constexpr quint32 version = 1, isReply = 4, wantsReply = 8, noDescriptor = 0x100;
constexpr quint64 protocolFeatures = 1ull << 30, multipleQueues = 1, acknowledged = 8;
constexpr quint64 indirectDescriptors = 1ull << 28;

struct Header {
    quint32 request, flags, size;
};
struct MemoryRegion {
    quint64 guestAddress, size, userAddress, offset;
};
struct RingAddresses {
    quint32 index, flags;
    quint64 descriptors, used, available, log;
};
struct RingState {
    quint32 index, number;
};

// The rings in the guest's memory.
struct Buffer {
    quint64 address;
    quint32 length;
    quint16 flags, next;
};
constexpr quint16 hasNext = 1, isWritable = 2, isIndirect = 4, wantsNoCall = 1;
struct Available {
    quint16 flags;
    std::atomic<quint16> index;
    quint16 ring[];
};
struct Used {
    quint16 flags;
    std::atomic<quint16> index;
    struct {
        quint32 head, length;
    } ring[];
};

constexpr qsizetype longestRequest = (1 << 20) + 4096;
constexpr qsizetype longestName = 4096; // with all that comes before it
constexpr quint32 longestChain = 1024;  // of buffers: QEMU's own devices take no longer one

struct Broken {}; // the guest or QEMU breaks the rules: the device stops

struct Mapping {
    MemoryRegion region;
    void* start;
    size_t length;
    Mapping(const MemoryRegion& region, const Descriptor& file) : region(region), length(region.size + region.offset) {
        start = ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
        if (start == MAP_FAILED) throw Broken{};
    }
    ~Mapping() { ::munmap(start, length); }
    Mapping(const Mapping&) = delete;
    char* at(quint64 offset) const { return static_cast<char*>(start) + region.offset + offset; }
    void leaveToGuest() const { ::madvise(start, length, MADV_DONTNEED); } // it stays as it is
};

struct Ring {
    quint32 size = 0;
    const Buffer* descriptors = nullptr;
    Available* available = nullptr;
    Used* used = nullptr;
    quint16 next = 0;
    quint32 unanswered = 0;
    bool enabled = false;
    bool stands = true; // from a pause on, until what was asked before has been found again
    Descriptor kick, call;
};

// What a guest wants of one folder, in a thread of its own, which ends when nothing has come for a while.
class Lane : public std::enable_shared_from_this<Lane> {
public:
    void add(std::function<void()> work) {
        const std::lock_guard guard(m_lock);
        m_work.push_back(std::move(work));
        m_news.notify_one();
        if (!std::exchange(m_runs, true)) inThreadOfItsOwn([lane = shared_from_this()] { lane->run(); });
    }

private:
    void run() {
        std::unique_lock guard(m_lock);
        while (m_news.wait_for(guard, std::chrono::seconds(10), [this] { return !m_work.empty(); })) {
            const auto work = std::move(m_work.front());
            m_work.pop_front();
            guard.unlock();
            survives(work);
            guard.lock();
        }
        m_runs = false;
    }

    std::mutex m_lock;
    std::condition_variable m_news;
    std::deque<std::function<void()>> m_work;
    bool m_runs = false;
};

// A request of the guest, where it lies in its memory, with the room for the answer.
struct Asked {
    Ring& ring;
    quint16 head;
    std::vector<std::span<char>> request = {}, room = {};

    static qsizetype sizeOf(const std::vector<std::span<char>>& parts) {
        return std::accumulate(parts.begin(), parts.end(), qsizetype(0),
                               [](qsizetype sum, const auto& part) { return sum + qsizetype(part.size()); });
    }
    QByteArray beginning(qsizetype most) const {
        QByteArray bytes;
        for (const auto& part : request)
            bytes.append(part.data(), std::min(qsizetype(part.size()), most - bytes.size()));
        return bytes;
    }
};

class Server : public std::enable_shared_from_this<Server> {
public:
    Server(int socket, std::shared_ptr<SharedFileSystem> files) : m_socket(socket), m_files(std::move(files)) {}

    void run() {
        std::unique_lock guard(m_lock, std::defer_lock);
        bool isAwaited = false; // some answer
        try {
            while (true) {
                pollfd ready[3] = {{m_socket.get(), POLLIN, 0},
                                   {m_rings[0].kick.get(), POLLIN, 0},
                                   {m_rings[1].kick.get(), POLLIN, 0}};
                if (::poll(ready, 3, isAwaited ? 1000 : -1) < 0) continue;
                guard.lock();
                if (ready[0].revents && !control(guard)) break;
                for (Ring& ring : m_rings) {
                    const pollfd& kicked = ready[1 + (&ring - m_rings)];
                    eventfd_t count;
                    if (kicked.revents && kicked.fd == ring.kick.get()) ::eventfd_read(kicked.fd, &count);
                    serve(ring);
                }
                letGo(guard);
                isAwaited = !m_asked.empty();
                guard.unlock();
            }
        } catch (const Broken&) {
            qWarning("Shared folders end: the guest's device breaks its rules.");
        }
        settle(guard);
        m_memory.clear(); // a thread that waits for a silent drive may keep this server for long
        m_socket.close();
    }

private:
    // Where an address of QEMU's or of the guest's lies here, if all of it does.
    char* find(quint64 MemoryRegion::*kind, quint64 address, quint64 length) const {
        for (const auto& mapping : m_memory) {
            const quint64 start = mapping->region.*kind, size = mapping->region.size;
            if (address >= start && address - start < size && length <= size - (address - start))
                return mapping->at(address - start);
        }
        throw Broken{};
    }

    // The guest chooses the place, and an atomic access to an odd one can end this program on an ARM64 host.
    template<class T> T* partOfRing(quint64 address, quint64 length) const {
        char* const part = find(&MemoryRegion::userAddress, address, length);
        if (quintptr(part) % alignof(T) != 0) throw Broken{};
        return reinterpret_cast<T*>(part);
    }

    bool control(std::unique_lock<std::mutex>& guard) {
        Header header{};
        iovec part{&header, sizeof header};
        alignas(cmsghdr) char control[CMSG_SPACE(8 * sizeof(int))]{};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof control;
        if (::recvmsg(m_socket.get(), &message, MSG_CMSG_CLOEXEC | MSG_WAITALL) != sizeof header) return false;
        std::vector<Descriptor> passed;
        for (cmsghdr* item = CMSG_FIRSTHDR(&message); item; item = CMSG_NXTHDR(&message, item)) {
            if (item->cmsg_type != SCM_RIGHTS) continue;
            for (size_t i = 0; i < (item->cmsg_len - CMSG_LEN(0)) / sizeof(int); ++i) {
                int number;
                memcpy(&number, CMSG_DATA(item) + i * sizeof(int), sizeof number);
                passed.emplace_back(number);
            }
        }
        if (header.size > 4096) throw Broken{};
        QByteArray payload(qsizetype(header.size), '\0');
        if (header.size && ::recv(m_socket.get(), payload.data(), header.size, MSG_WAITALL) != ssize_t(header.size))
            return false;
        handle(header, payload, std::move(passed), guard);
        return true;
    }

    template<class T> static T take(const QByteArray& payload, qsizetype offset = 0) {
        if (payload.size() < offset + qsizetype(sizeof(T))) throw Broken{};
        T value;
        memcpy(&value, payload.constData() + offset, sizeof value);
        return value;
    }
    Ring& ring(quint64 index) {
        if (index >= std::size(m_rings)) throw Broken{};
        return m_rings[index];
    }

    void handle(const Header& header, const QByteArray& payload, std::vector<Descriptor> passed,
                std::unique_lock<std::mutex>& guard) {
        const auto reply = [&](const auto& value) {
            const Header head{header.request, version | isReply, sizeof value};
            QByteArray bytes(reinterpret_cast<const char*>(&head), sizeof head);
            bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
            if (::send(m_socket.get(), bytes.constData(), size_t(bytes.size()), MSG_NOSIGNAL) != bytes.size())
                throw Broken{};
        };
        const auto signal = [&]() -> Descriptor {
            return take<quint64>(payload) & noDescriptor || passed.empty() ? Descriptor() : std::move(passed[0]);
        };
        switch (header.request) {
        case getFeatures: return reply(quint64((1ull << VIRTIO_F_VERSION_1) | protocolFeatures | indirectDescriptors));
        case getProtocolFeatures: return reply(multipleQueues | acknowledged);
        case getQueueCount: return reply(quint64(std::size(m_rings)));
        case getRingBase: {
            Ring& stopped = ring(take<RingState>(payload).index);
            // After a pause the guest still gets what it waits for. Without the device it never would.
            if (m_files->isBeingTakenOut) settle(guard);
            stopped.enabled = false;
            stopped.stands = true;
            stopped.kick.close();
            return reply(RingState{take<RingState>(payload).index, stopped.next});
        }
        case setMemoryTable: {
            for (Ring& ring : m_rings) ring.enabled = false, ring.stands = true, ring.descriptors = nullptr;
            m_memory.clear();
            const auto count = take<quint32>(payload);
            if (count != passed.size()) throw Broken{};
            for (quint32 i = 0; i < count; ++i)
                m_memory.push_back(std::make_unique<Mapping>(
                    take<MemoryRegion>(payload, 8 + qsizetype(i * sizeof(MemoryRegion))), passed[i]));
            break;
        }
        case setRingSize: {
            const auto state = take<RingState>(payload);
            if (state.number == 0 || state.number > 32768 || state.number & (state.number - 1)) throw Broken{};
            ring(state.index).size = state.number;
            break;
        }
        case setRingBase: {
            const auto state = take<RingState>(payload);
            Ring& ring = this->ring(state.index);
            // After a pause it goes on where it was. Otherwise the guest has reset the device, as when it boots.
            if (std::exchange(ring.next, quint16(state.number)) == state.number) break;
            giveUp(ring);
            m_files->close();
            break;
        }
        case setRingAddresses: {
            const auto addresses = take<RingAddresses>(payload);
            Ring& ring = this->ring(addresses.index);
            ring.descriptors = partOfRing<const Buffer>(addresses.descriptors, ring.size * sizeof(Buffer));
            ring.available = partOfRing<Available>(addresses.available, 4 + ring.size * 2);
            ring.used = partOfRing<Used>(addresses.used, 4 + ring.size * 8);
            break;
        }
        case setRingKick: ring(take<quint64>(payload) & 0xff).kick = signal(); break;
        case setRingCall: {
            Ring& ring = this->ring(take<quint64>(payload) & 0xff);
            ring.call = signal();
            if (!ring.stands && ring.call) ::eventfd_write(ring.call.get(), 1); // the answers since then called nobody
            break;
        }
        case setRingEnabled: ring(take<RingState>(payload).index).enabled = take<RingState>(payload).number == 1; break;
        default: break; // the rest needs no action here
        }
        if (header.flags & wantsReply) reply(quint64(0));
    }

    void serve(Ring& ring) {
        if (!ring.enabled || !ring.descriptors || !ring.kick) return;
        if (ring.stands) goOn(ring);
        while (ring.next != ring.available->index.load(std::memory_order_acquire)) {
            // Each takes memory of this program. A guest that asks for more than its ring holds means to use that up.
            if (ring.unanswered++ == ring.size) throw Broken{};
            const Asked asked = find(ring, ring.available->ring[ring.next++ % ring.size]);
            const QByteArray beginning = asked.beginning(longestName);
            auto& lane = m_lanes[m_files->folderOf(beginning)];
            if (!lane) lane = std::make_shared<Lane>();
            lane->add([server = shared_from_this(), number = ++m_lastAsked, beginning] {
                server->answer(number, beginning);
            });
            m_asked.emplace(m_lastAsked, asked);
        }
    }

    void answer(quint64 number, QByteArray request) {
        qsizetype room = 0;
        {
            std::unique_lock guard(m_lock);
            if (const Asked* const asked = whileItRuns(number, guard)) {
                request = asked->beginning(longestRequest);
                room = std::min(Asked::sizeOf(asked->room), longestRequest);
            } else if (request.size() == longestName) {
                return; // a write that the guest takes for failed
            }
        }
        const QByteArray reply = m_files->answer(request, room);
        std::unique_lock guard(m_lock);
        if (whileItRuns(number, guard)) this->reply(number, reply);
    }

    // Nobody touches the memory of a guest that stands still: it may begin anew. Null when nobody waits any longer.
    const Asked* whileItRuns(quint64 number, std::unique_lock<std::mutex>& guard) {
        auto asked = m_asked.end();
        m_news.wait(guard, [&] {
            asked = m_asked.find(number);
            return asked == m_asked.end() || !asked->second.ring.stands;
        });
        return asked == m_asked.end() ? nullptr : &asked->second;
    }

    // Its memory lies elsewhere now.
    void goOn(Ring& ring) {
        for (auto& [number, asked] : m_asked) {
            if (&asked.ring != &ring) continue;
            Asked again = find(ring, asked.head);
            asked.request = std::move(again.request);
            asked.room = std::move(again.room);
        }
        ring.stands = false;
        m_news.notify_all();
    }

    void giveUp(Ring& ring) {
        std::erase_if(m_asked, [&](const auto& entry) { return &entry.second.ring == &ring; });
        ring.unanswered = 0;
        m_news.notify_all();
    }

    Asked find(Ring& ring, quint16 head) const {
        Asked asked{ring, head};
        auto table = reinterpret_cast<const char*>(ring.descriptors); // the guest may put the next one anywhere
        quint32 count = ring.size, steps = 0;
        for (quint32 index = head;;) {
            if (index >= count || ++steps > longestChain) throw Broken{};
            Buffer buffer; // a copy: the guest may change it meanwhile
            memcpy(&buffer, table + index * sizeof buffer, sizeof buffer);
            char* const memory = find(&MemoryRegion::guestAddress, buffer.address, buffer.length);
            if (buffer.flags & isIndirect) {
                if (table != reinterpret_cast<const char*>(ring.descriptors)) throw Broken{};
                table = memory;
                count = buffer.length / sizeof(Buffer);
                index = 0;
                continue;
            }
            (buffer.flags & isWritable ? asked.room : asked.request).emplace_back(memory, buffer.length);
            if (!(buffer.flags & hasNext)) break;
            index = buffer.next;
        }
        if (Asked::sizeOf(asked.request) > longestRequest) throw Broken{};
        return asked;
    }

    void reply(quint64 number, QByteArrayView reply) {
        const Asked asked = m_asked.extract(number).mapped();
        Ring& ring = asked.ring;
        --ring.unanswered;
        auto& used = ring.used->ring[ring.used->index.load(std::memory_order_relaxed) % ring.size];
        used.head = asked.head;
        used.length = quint32(reply.size());
        for (const auto& part : asked.room) {
            const qsizetype size = std::min(qsizetype(part.size()), reply.size());
            std::copy_n(reply.data(), size, part.data());
            reply = reply.sliced(size);
        }
        ring.used->index.fetch_add(1, std::memory_order_release);
        std::atomic_thread_fence(std::memory_order_seq_cst);
        if (ring.call && !(ring.available->flags & wantsNoCall)) ::eventfd_write(ring.call.get(), 1);
        // What we have touched counts as ours too: with all that guests read, this program would be the largest, and a
        // host without memory would end it, and every guest with it.
        if (number % 64 == 0)
            for (const auto& mapping : m_memory) mapping->leaveToGuest();
        m_news.notify_all();
    }

    // A guest gives the device back once it has all its answers. Taken from it before that, its driver would wait for
    // ever, and no folder could be shared with it again until it has booted.
    void letGo(std::unique_lock<std::mutex>& guard) {
        constexpr std::chrono::seconds patience(8); // of the twenty that the guest gets
        if (!m_files->isBeingTakenOut)
            m_patience = QDeadlineTimer(QDeadlineTimer::Forever);
        else if (m_patience.isForever())
            m_patience.setRemainingTime(patience);
        else if (m_patience.hasExpired())
            settle(guard);
    }

    // The device ends. QEMU waits for this, and would for ever where a drive is silent.
    void settle(std::unique_lock<std::mutex>& guard) {
        for (Ring& ring : m_rings)
            if (ring.stands) giveUp(ring);
        m_news.wait_for(guard, std::chrono::seconds(3), [this] { return m_asked.empty(); });
        while (!m_asked.empty()) {
            const auto& [number, asked] = *m_asked.begin();
            const auto refuse = [](const auto&...) -> QByteArray { throw FileProtocol::Refusal{EIO}; };
            reply(number, FileProtocol::answerTo(asked.beginning(longestName), Asked::sizeOf(asked.room), refuse));
        }
    }

    Descriptor m_socket;
    const std::shared_ptr<SharedFileSystem> m_files;
    std::mutex m_lock; // of all that follows; nobody waits for a drive with it
    std::condition_variable m_news;
    std::vector<std::unique_ptr<Mapping>> m_memory;
    Ring m_rings[2]; // what the guest forgets, and what it asks
    std::map<quint64, Asked> m_asked;
    quint64 m_lastAsked = 0;
    QDeadlineTimer m_patience{QDeadlineTimer::Forever};
    std::map<QString, std::shared_ptr<Lane>> m_lanes;
};

} // namespace

void serveSharedFolders(int socket, std::shared_ptr<SharedFileSystem> files) {
    inThreadOfItsOwn([server = std::make_shared<Server>(socket, files), files] {
        survives([&] { server->run(); });
        files->close();
    });
}

} // namespace Platform
