// Which way leads to a guest's port.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

using Platform::GuestNetwork::Endpoint;

std::optional<Endpoint> VMStudioGuests::byAddress(const QUuid& id, quint16 guestPort) const {
    const QString address = studio.status(id).guestIPAddress.value_or(QString());
    return address.isEmpty() ? std::nullopt : std::optional(Endpoint{address, guestPort});
}

std::optional<Endpoint> VMStudioGuests::byForward(const VMMachineSpec& machine, quint16 guestPort) const {
    const auto rule = std::ranges::find_if(machine.portForwards, [&](const VMPortForwardRule& rule) {
        return rule.enabled && rule.guestPort == guestPort;
    });
    if (rule == machine.portForwards.end()) return {};
    // Machines of one template have the same rules: the port leads to whichever of them has it now.
    const auto& metrics = studio.portForwardMetrics.all();
    for (auto forwards = metrics.begin(); forwards != metrics.end(); ++forwards) {
        const auto other = forwards.key() == machine.id ? std::nullopt : studio.machine(forwards.key());
        if (other && std::ranges::any_of(other->portForwards, [&](const VMPortForwardRule& theirs) {
                return theirs.hostPort == rule->hostPort && forwards->value(theirs.id).isListening;
            }))
            return {};
    }
    return Endpoint{QStringLiteral("127.0.0.1"), rule->hostPort};
}

std::optional<Endpoint> VMStudioGuests::sshEndpoint(const VMMachineSpec& machine) const {
    const auto direct = byAddress(machine.id, VMGuestSSHExecEngine::sshPort);
    return direct ? direct : byForward(machine, VMGuestSSHExecEngine::sshPort);
}

Endpoint VMStudioGuests::requireSSHEndpoint(const VMMachineSpec& machine) const {
    if (const auto endpoint = sshEndpoint(machine)) return *endpoint;
    throw Platform::Error(
        vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                 "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi ekleyin."));
}
