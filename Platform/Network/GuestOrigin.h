#pragma once
#include <netinet/in.h>
#include <sys/socket.h>

namespace Platform::GuestOrigin {

// What a guest sends to this host's own addresses comes from here, each machine having an address of its own. Nobody
// else does, so a server can tell a guest from a person at this computer by the source alone.
constexpr in_addr_t network = 0x7F400000, mask = 0xFFFF0000; // 127.64.0.0/16

inline bool includes(const sockaddr* peer) {
    in_addr_t address = 0;
    if (peer->sa_family == AF_INET) {
        address = reinterpret_cast<const sockaddr_in*>(peer)->sin_addr.s_addr;
    } else if (peer->sa_family == AF_INET6) {
        const in6_addr& v6 = reinterpret_cast<const sockaddr_in6*>(peer)->sin6_addr;
        if (IN6_IS_ADDR_V4MAPPED(&v6)) address = v6.s6_addr32[3];
    }
    return (ntohl(address) & mask) == network;
}

} // namespace Platform::GuestOrigin
