#include "Platform/Network/PeerIdentity.h"
#include "Platform/Foundation/Descriptor.h"
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace Platform {

namespace {

struct End {
    QHostAddress address;
    quint16 port = 0;
};

End endOf(int socket, int (*name)(int, sockaddr*, socklen_t*)) {
    sockaddr_storage end{};
    socklen_t size = sizeof end;
    name(socket, reinterpret_cast<sockaddr*>(&end), &size);
    const QHostAddress address(reinterpret_cast<const sockaddr*>(&end));
    bool isIPv4 = false; // also where it came to a socket for both
    const quint32 plain = address.toIPv4Address(&isIPv4);
    return {isIPv4 ? QHostAddress(plain) : address, ntohs(reinterpret_cast<const sockaddr_in&>(end).sin_port)};
}

// Who has opened the peer's end, if that is on this computer.
std::optional<uid_t> userAt(const End& peer, const End& ours) {
    struct {
        nlmsghdr header{};
        inet_diag_req_v2 wanted{};
    } question;
    question.header = {.nlmsg_len = sizeof question,
                       .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                       .nlmsg_flags = NLM_F_REQUEST,
                       .nlmsg_seq = 0,
                       .nlmsg_pid = 0};
    question.wanted.sdiag_family = AF_INET;
    question.wanted.sdiag_protocol = IPPROTO_TCP;
    question.wanted.idiag_states = ~0u;
    question.wanted.id = {.idiag_sport = htons(peer.port),
                          .idiag_dport = htons(ours.port),
                          .idiag_src = {htonl(peer.address.toIPv4Address())},
                          .idiag_dst = {htonl(ours.address.toIPv4Address())},
                          .idiag_if = 0,
                          .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};
    struct {
        nlmsghdr header{};
        inet_diag_msg found{};
        char more[4096];
    } answer;
    const Descriptor kernel(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (::send(kernel.get(), &question, sizeof question, 0) != sizeof question ||
        ::recv(kernel.get(), &answer, sizeof answer, 0) < ssize_t(sizeof answer.header + sizeof answer.found) ||
        answer.header.nlmsg_type != SOCK_DIAG_BY_FAMILY)
        return {};
    return answer.found.idiag_uid;
}

} // namespace

QHostAddress trustedPeer(int socket) {
    const End peer = endOf(socket, ::getpeername), ours = endOf(socket, ::getsockname);
    const auto user = userAt(peer, ours);
    return user == ::getuid() || (!user && !peer.address.isLoopback()) ? peer.address : QHostAddress();
}

} // namespace Platform
