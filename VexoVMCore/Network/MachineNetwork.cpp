#include "VexoVMCore/Network/MachineNetwork.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace MachineNetwork {

using namespace Platform;

GuestArchitecture guestArchitecture(const VMMachineSpec& machine) {
    return machine.architecture == VMArchitecture::arm64Native ? GuestArchitecture::aarch64 : GuestArchitecture::x86_64;
}

std::optional<NetworkCard> card(const VMMachineSpec& machine) {
    if (machine.networkMode == VMNetworkMode::isolated) return {};
    NetworkCard card{.macAddress = machine.macAddress,
                     .isVirtIO = !machine.lacksVirtIO(),
                     .isBehindBridge = machine.hasCardBehindBridge,
                     .machine = machine.id};
    const bool bridges = machine.networkMode == VMNetworkMode::bridged && !machine.hasLegacyBIOS();
    if (const QStringList available = bridges ? HostBridges::available() : QStringList(); !available.isEmpty()) {
        const QString wanted = machine.bridgedInterfaceID.value_or(QString());
        card.bridge = available.contains(wanted) ? wanted : available.first();
    }
    return card;
}

std::optional<QString> hostAddress(const VMMachineSpec& machine) {
    const auto used = card(machine);
    return used ? GuestNetwork::hostAddress(guestArchitecture(machine), *used) : std::nullopt;
}

} // namespace MachineNetwork
