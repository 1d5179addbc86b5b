#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/VirtualMachineError.h"
#include <sys/socket.h>

namespace Platform {

// A private connection between this process and a machine's.
struct SocketPair {
    Descriptor ours, theirs;

    SocketPair() {
        int ends[2];
        if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw VirtualMachineError(systemError(errno));
        ours = Descriptor(ends[0]);
        theirs = Descriptor(ends[1]);
    }
};

} // namespace Platform
