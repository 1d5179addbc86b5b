#include "VexoVMCore/Network/MachineNetwork.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "VexoKit/Texts/VexoText.h"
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

bool lacksBridge(const VMMachineSpec& machine, const std::optional<NetworkCard>& card) {
    if (machine.networkMode != VMNetworkMode::bridged || !card) return false;
    const QString wanted = machine.bridgedInterfaceID.value_or(QString()); // or any, where it names none
    return card->bridge.isEmpty() || (!wanted.isEmpty() && card->bridge != wanted);
}

QString howToAllowBridges(const QString& command) {
    if (command.isEmpty()) return {};
    return vexoText("QEMU lacks the right to use this computer's bridges, so others in the network can't reach bridged "
                    "machines. Run `{0}` and start them again.",
                    "QEMU'nun bu bilgisayarın köprülerini kullanma izni yok; bu yüzden ağdakiler köprülü makinelere "
                    "ulaşamaz. `{0}` komutunu çalıştırıp onları yeniden başlatın.",
                    {command});
}

std::optional<QString> hostAddress(const VMMachineSpec& machine) {
    const auto used = card(machine);
    return used ? GuestNetwork::hostAddress(guestArchitecture(machine), *used) : std::nullopt;
}

} // namespace MachineNetwork
