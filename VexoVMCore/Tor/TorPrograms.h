#pragma once
#include "VexoVMCore/Machines/VMTorBridgeMode.h"
#include <optional>

// Tor and its transports are the user's to install. They are taken from the system's folders, never from the search
// path.
namespace TorPrograms {

std::optional<QString> locateTorBinary();
bool needsTransport(VMTorBridgeMode mode);
std::optional<QString> locatePluggableTransport(VMTorBridgeMode mode);

// What a person types to get the mode's transport, or Tor itself for a mode without one.
QString installHint(VMTorBridgeMode mode = VMTorBridgeMode::none);

} // namespace TorPrograms
