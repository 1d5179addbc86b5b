#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

struct VMMachineSpec;

// Where a machine's record puts it in the network, whether or not it runs. Any thread may ask.
namespace MachineNetwork {

// Which of the shared networks it is in, and which QEMU runs it.
Platform::GuestArchitecture guestArchitecture(const VMMachineSpec& machine);

// Nothing for an isolated machine. One that can't have a bridge is in the shared network.
std::optional<Platform::NetworkCard> card(const VMMachineSpec& machine);

// Whether its card leads elsewhere than the record says.
bool lacksBridge(const VMMachineSpec& machine, const std::optional<Platform::NetworkCard>& card);

// What a person can do where QEMU may not use this computer's bridges; empty where it may, as the command is then.
QString howToAllowBridges(const QString& command);

// The host's address as this guest sees it; nothing when the guest can't reach the host.
std::optional<QString> hostAddress(const VMMachineSpec& machine);

} // namespace MachineNetwork
