#pragma once
#include "Platform/Virtualization/SharedFolders/SharedFolderDevice.h"
#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Support/Bytes.h"
#include <sys/eventfd.h>
#include <sys/mman.h>

#define VIRTIO_RING_NO_LEGACY // that half of the header is no C++
#include <linux/vhost_types.h>

// Plays QEMU for the shared-folder device, with a guest that has one page of memory and one ring in it.
namespace FolderDevicePeer {

using Platform::Descriptor;

constexpr quint64 memorySize = 4096, ringSize = 4, buffers = 160;

// Where the guest has put the parts of its ring.
struct Places {
    quint8 descriptors = 0, available = 64, used = 96;
};

inline const QByteArray howLargeItIs = bytesOf(fuse_in_header{.opcode = FUSE_STATFS, .nodeid = FUSE_ROOT_ID});

inline QByteArray memoryWithARequest(bool isIndirect, Places places = {}, const QByteArray& request = howLargeItIs) {
    const QByteArray chain = bytesOf(vring_desc{buffers, quint32(request.size()), VRING_DESC_F_NEXT, 1},
                                     vring_desc{1024, 16, VRING_DESC_F_NEXT | VRING_DESC_F_WRITE, 2},
                                     vring_desc{2048, 512, VRING_DESC_F_WRITE, 0});
    const vring_desc indirect{buffers + quint64(request.size()), quint32(chain.size()), VRING_DESC_F_INDIRECT, 0};
    const QByteArray ring = QByteArray(places.descriptors, 0) + (isIndirect ? bytesOf(indirect) : chain);
    const QByteArray oneIsAvailable = bytesOf(quint16(0), quint16(1));
    return (ring.leftJustified(places.available, 0) + oneIsAvailable).leftJustified(buffers, 0) + request + chain;
}

inline void tell(const Descriptor& device, quint32 request, const QByteArray& payload, const Descriptor& passed = {}) {
    QByteArray bytes = bytesOf(request, quint32(1), quint32(payload.size())) + payload;
    QByteArray rights = bytesOf(cmsghdr{CMSG_LEN(sizeof(int)), SOL_SOCKET, SCM_RIGHTS}, passed.get());
    iovec part{bytes.data(), size_t(bytes.size())};
    const msghdr message{.msg_iov = &part,
                         .msg_iovlen = 1,
                         .msg_control = rights.data(),
                         .msg_controllen = passed ? size_t(rights.size()) : 0};
    ::sendmsg(device.get(), &message, MSG_NOSIGNAL);
}

// The device, connected to a guest that has just asked.
struct Device {
    enum : quint32 {
        setMemoryTable = 5,
        setRingSize = 8,
        setRingAddresses,
        setRingBase,
        getRingBase,
        setRingKick,
        setRingCall,
        setRingEnabled = 18
    };
    const Descriptor memory{::memfd_create("guest", MFD_CLOEXEC)}, kick{::eventfd(1, EFD_CLOEXEC)},
        call{::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
    const Places places;
    const quint64 size;
    Descriptor qemu;

    explicit Device(const QByteArray& guestMemory, Places places = {},
                    const std::shared_ptr<Platform::SharedFileSystem>& files = {})
        : places(places)
        , size(std::max(memorySize, quint64(guestMemory.size()))) {
        const QByteArray whole = guestMemory.leftJustified(qsizetype(size), 0);
        ::write(memory.get(), whole.constData(), size_t(whole.size()));
        int ends[2];
        ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
        qemu = Descriptor(ends[0]);
        Platform::serveSharedFolders(ends[1], files ? files : std::make_shared<Platform::SharedFileSystem>());

        goOn(0);
    }

    // Returns how many requests the device has taken.
    quint32 pause() const {
        tell(qemu, getRingBase, bytesOf(vhost_vring_state{1, 0}));
        struct {
            quint32 header[3];
            vhost_vring_state ring;
        } reply{};
        ::recv(qemu.get(), &reply, sizeof reply, MSG_WAITALL);
        return reply.ring.num;
    }
    void goOn(quint32 taken) const {
        const vhost_memory_region region{.memory_size = size};
        tell(qemu, setMemoryTable, bytesOf(quint64(1), region), memory);
        tell(qemu, setRingSize, bytesOf(vhost_vring_state{1, ringSize}));
        tell(qemu, setRingBase, bytesOf(vhost_vring_state{1, taken}));
        tell(qemu, setRingAddresses,
             bytesOf(vhost_vring_addr{1, 0, places.descriptors, places.used, places.available}));
        tell(qemu, setRingKick, bytesOf(quint64(1)), kick);
        tell(qemu, setRingCall, bytesOf(quint64(1)), call);
        tell(qemu, setRingEnabled, bytesOf(vhost_vring_state{1, 1}));
    }
};

inline bool isAnswered(const QByteArray& guestMemory, Places places = {},
                       const std::shared_ptr<Platform::SharedFileSystem>& files = {}) {
    const Device device(guestMemory, places, files);
    ::shutdown(device.qemu.get(), SHUT_WR);
    Sockets::receiveAll(device.qemu); // until the device has ended
    eventfd_t calls = 0;
    return ::eventfd_read(device.call.get(), &calls) == 0;
}

} // namespace FolderDevicePeer
