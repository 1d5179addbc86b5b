#pragma once
#include "Platform/Virtualization/SharedFileSystem.h"
#include <memory>

namespace Platform {

// The host's end of a guest's shared-folder device: takes the guest's requests out of its memory, on a thread of its
// own, until QEMU closes the connection. Takes the socket over.
void serveSharedFolders(int socket, std::shared_ptr<SharedFileSystem> files);

} // namespace Platform
