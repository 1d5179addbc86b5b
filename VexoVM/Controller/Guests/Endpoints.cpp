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

// Where a stopped machine will be. A running one has to hold the port: else it may lead to another user's machine,
// which would get the secrets meant for this one.
std::optional<Endpoint> VMStudioGuests::byForward(const VMMachineSpec& machine, quint16 guestPort) const {
    const auto rule = ruleFor(machine, guestPort);
    if (!rule) return {};
    const auto holder = holderOf(studio, rule->hostPort);
    if (holder != machine.id && (holder || facts(studio.status(machine.id).state).isActive)) return {};
    return Endpoint{"127.0.0.1", rule->hostPort, Platform::GuestNetwork::cardOf(machine.id)};
}

QCoro::Task<std::optional<Endpoint>> VMStudioGuests::sshEndpoint(QUuid id) {
    if (const auto direct = co_await byAddress(id, VMGuestSSHExecEngine::sshPort)) co_return direct;
    if (!facts(studio.status(id).state).isActive) co_return std::nullopt;
    co_return byForward(studio.requireMachine(id), VMGuestSSHExecEngine::sshPort);
}

QCoro::Task<Endpoint> VMStudioGuests::requireSSHEndpoint(QUuid id) {
    if (const auto endpoint = co_await sshEndpoint(id)) co_return *endpoint;
    throw Platform::Error(
        vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                 "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi ekleyin."));
}
