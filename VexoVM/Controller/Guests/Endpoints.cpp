// Which way leads to a guest's port.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

using Platform::GuestNetwork::Endpoint;

std::optional<Endpoint> VMStudioGuests::byAddress(const QUuid& id, quint16 guestPort) const {
    const QString address = studio.status(id).guestIPAddress.value_or(QString());
    return address.isEmpty() ? std::nullopt : std::optional(Endpoint{address, guestPort});
}

static std::optional<VMPortForwardRule> ruleFor(const VMMachineSpec& machine, quint16 guestPort) {
    for (const VMPortForwardRule& rule : machine.portForwards)
        if (rule.enabled && rule.guestPort == guestPort) return rule;
    return {};
}

// Machines of one template have the same rules: the port leads to whichever of them has it now.
static std::optional<QUuid> holderOf(const VMStudioViewModel& studio, quint16 hostPort) {
    for (const VMMachineSpec& machine : studio.activeMachines())
        for (const VMPortForwardRule& rule : machine.portForwards)
            if (rule.hostPort == hostPort && studio.portForwardMetrics.value(machine.id).value(rule.id).isListening)
                return machine.id;
    return {};
}

std::optional<Endpoint> VMStudioGuests::byForward(const VMMachineSpec& machine, quint16 guestPort) const {
    const auto rule = ruleFor(machine, guestPort);
    if (!rule || holderOf(studio, rule->hostPort).value_or(machine.id) != machine.id) return {};
    return Endpoint{"127.0.0.1", rule->hostPort};
}

// Host keys aren't checked: a port that this machine doesn't hold could take commands and secrets for anybody.
std::optional<Endpoint> VMStudioGuests::sshEndpoint(const VMMachineSpec& machine) const {
    if (const auto direct = byAddress(machine.id, VMGuestSSHExecEngine::sshPort)) return direct;
    if (!facts(studio.status(machine.id).state).isActive) return {};
    const auto forward = byForward(machine, VMGuestSSHExecEngine::sshPort);
    return forward && holderOf(studio, forward->port) ? forward : std::nullopt;
}

Endpoint VMStudioGuests::requireSSHEndpoint(const VMMachineSpec& machine) const {
    if (const auto endpoint = sshEndpoint(machine)) return *endpoint;
    throw Platform::Error(
        vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                 "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi ekleyin."));
}
