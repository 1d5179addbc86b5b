// Which way leads to a guest's port.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using Platform::GuestNetwork::Endpoint;

QCoro::Task<std::optional<Endpoint>> VMStudioGuests::byAddress(QUuid id, quint16 guestPort) {
    const QString address = studio.status(id).guestIPAddress.value_or(QString());
    if (address.isEmpty()) co_return std::nullopt;
    co_return co_await Platform::GuestNetwork::reach(id, address, guestPort);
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
    return Endpoint{"127.0.0.1", rule->hostPort, Platform::GuestNetwork::cardOf(machine.id)};
}

// Host keys aren't checked: a port that this machine doesn't hold could take commands and secrets for anybody.
QCoro::Task<std::optional<Endpoint>> VMStudioGuests::sshEndpoint(QUuid id) {
    if (const auto direct = co_await byAddress(id, VMGuestSSHExecEngine::sshPort)) co_return direct;
    if (!facts(studio.status(id).state).isActive) co_return std::nullopt;
    const auto forward = byForward(studio.requireMachine(id), VMGuestSSHExecEngine::sshPort);
    co_return forward&& holderOf(studio, forward->port) ? forward : std::nullopt;
}

QCoro::Task<Endpoint> VMStudioGuests::requireSSHEndpoint(QUuid id) {
    if (const auto endpoint = co_await sshEndpoint(id)) co_return *endpoint;
    throw Platform::Error(
        vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                 "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi ekleyin."));
}
