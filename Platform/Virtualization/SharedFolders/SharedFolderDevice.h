#pragma once
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include <memory>

namespace Platform {

// The host's end of a guest's shared-folder device: takes the guest's requests out of its memory until QEMU closes the
// connection. A folder whose drive falls silent holds up no other one. Takes the socket over.
void serveSharedFolders(int socket, std::shared_ptr<SharedFileSystem> files);

} // namespace Platform
