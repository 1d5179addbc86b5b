// Stands between QEMU's user network and this host. That network makes a guest's connections itself, as if a person at
// this computer had: here they get the machine's own source address, and ports that lead into a guest turn those of
// other guests away. Everything that leaves this host passes untouched.
#include "Platform/Network/GuestOrigin.h"
#include <arpa/inet.h>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

const in_addr_t origin = [] {
    const char* address = ::getenv("VEXOVM_GUEST_ORIGIN");
    return address ? ::inet_addr(address) : INADDR_NONE;
}();

int plainConnect(int socket, const void* to, socklen_t size) { return int(::syscall(SYS_connect, socket, to, size)); }

const void* libraryOf(const void* function) {
    Dl_info info{};
    return function && ::dladdr(function, &info) ? info.dli_fbase : nullptr;
}

const void* const networkLibrary = libraryOf(::dlsym(RTLD_DEFAULT, "slirp_new")); // null where QEMU has it built in

sockaddr_in6 mapped(in_addr_t address, in_port_t port) {
    sockaddr_in6 result{};
    result.sin6_family = AF_INET6;
    result.sin6_port = port;
    result.sin6_addr.s6_addr32[2] = htonl(0xFFFF);
    result.sin6_addr.s6_addr32[3] = address;
    return result;
}

sockaddr_in plain(in_addr_t address, in_port_t port) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = port;
    result.sin_addr.s_addr = address;
    return result;
}

// A datagram socket only looks up its way when it connects.
struct Probe {
    explicit Probe(int family) : socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {}
    ~Probe() { ::close(socket); }
    const int socket;
};

// Nobody can take another host's address, and from a loopback address there is no way to it. Programs for containers
// switch the latter off, and others the former. A guest that leaves no descriptor to look with gains nothing by it.
bool leadsHere(in_addr_t address) {
    const Probe taker(AF_INET), probe(AF_INET);
    const sockaddr_in from = plain(origin, 0), to = plain(address, 0);
    if (::bind(taker.socket, reinterpret_cast<const sockaddr*>(&to), sizeof to) != 0 && errno == EADDRNOTAVAIL)
        return false;
    return ::bind(probe.socket, reinterpret_cast<const sockaddr*>(&from), sizeof from) != 0 ||
           plainConnect(probe.socket, &to, sizeof to) == 0;
}

// An address of this host is reached from itself.
bool leadsHere(const sockaddr_in6& to) {
    const Probe probe(AF_INET6);
    sockaddr_in6 from{};
    socklen_t size = sizeof from;
    if (plainConnect(probe.socket, &to, sizeof to) != 0) return probe.socket < 0;
    ::getsockname(probe.socket, reinterpret_cast<sockaddr*>(&from), &size);
    return IN6_IS_ADDR_LOOPBACK(&from.sin6_addr) || IN6_ARE_ADDR_EQUAL(&from.sin6_addr, &to.sin6_addr);
}

template<class Address> int connectFrom(const Address& from, int socket, const Address& to) {
    const int on = 1; // the port is chosen with the target, or they would run out
    ::setsockopt(socket, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, &on, sizeof on);
    if (::bind(socket, reinterpret_cast<const sockaddr*>(&from), sizeof from) != 0) return -1;
    return plainConnect(socket, &to, sizeof to);
}

// This host answers at once. Where it doesn't, it leads the port elsewhere, as for a container, which can't answer a
// loopback address: such a port is open at that too.
int connectHere(int socket, const sockaddr_in& target) {
    const int result = connectFrom(plain(origin, 0), socket, target);
    pollfd answer{socket, POLLOUT, 0};
    if (result == 0 || errno != EINPROGRESS || ::poll(&answer, 1, 50) != 0) return result;
    const sockaddr_in loopback = plain(htonl(INADDR_LOOPBACK), target.sin_port);
    const sockaddr nothing{};
    plainConnect(socket, &nothing, sizeof nothing);
    return plainConnect(socket, &loopback, sizeof loopback);
}

int turnGuestsAway(int client) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    if (client < 0 || ::getpeername(client, reinterpret_cast<sockaddr*>(&peer), &size) != 0 ||
        !Platform::GuestOrigin::includes(reinterpret_cast<const sockaddr*>(&peer)))
        return client;
    ::close(client);
    errno = ECONNABORTED;
    return -1;
}

} // namespace

#define INSTEAD extern "C" __attribute__((visibility("default")))

INSTEAD int connect(int socket, const sockaddr* to, socklen_t size) {
    int type = 0;
    socklen_t typeSize = sizeof type;
    ::getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &typeSize);
    const bool isInternet = to->sa_family == AF_INET || to->sa_family == AF_INET6;
    // QEMU has connections of its own too, such as those to disks in the network.
    const bool isGuests = !networkLibrary || networkLibrary == libraryOf(__builtin_return_address(0));
    if (origin == INADDR_NONE || type != SOCK_STREAM || !isInternet || !isGuests) return plainConnect(socket, to, size);

    if (to->sa_family == AF_INET) {
        const sockaddr_in target = *reinterpret_cast<const sockaddr_in*>(to);
        return leadsHere(target.sin_addr.s_addr) ? connectHere(socket, target) : plainConnect(socket, to, size);
    }
    // IPv6 has a single loopback address, which would tell nothing: such a connection goes by IPv4.
    sockaddr_in6 target = *reinterpret_cast<const sockaddr_in6*>(to);
    if (IN6_IS_ADDR_V4MAPPED(&target.sin6_addr)) {
        if (!leadsHere(target.sin6_addr.s6_addr32[3])) return plainConnect(socket, to, size);
    } else if (leadsHere(target)) {
        target = mapped(htonl(INADDR_LOOPBACK), target.sin6_port);
    } else {
        return plainConnect(socket, to, size);
    }
    const int off = 0;
    ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    return connectFrom(mapped(origin, 0), socket, target);
}

INSTEAD int accept4(int socket, sockaddr* peer, socklen_t* size, int flags) {
    return turnGuestsAway(int(::syscall(SYS_accept4, socket, peer, size, flags)));
}

INSTEAD int accept(int socket, sockaddr* peer, socklen_t* size) { return accept4(socket, peer, size, 0); }
