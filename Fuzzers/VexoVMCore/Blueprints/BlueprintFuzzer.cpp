/*
 * Decodes each input as a blueprint, fits its machines, and demands that their export can be
 * decoded again with as many machines.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "VexoVMCore/Blueprints/VMBlueprintCodec.h"
#include "VexoVMCore/Disks/VMManagerService.h"

QList<QByteArray> Fuzzer::seeds() {
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::windows);
    machine.portForwards = {{.hostPort = 2222, .guestPort = 22}};
    // The second seed is for the YAML parser: an anchor and its alias, folded and literal text,
    // the largest signed 64-bit number, and an escape that turns "1:\x32" into 1:2.
    return {
        VMBlueprintCodec::encodeYAML("Çay", 2, {machine}),
        "%YAML 1.2\n---\nstack: >-\n  a\n  b\nvms:\n  - &web {name: 'w''b', arch: x86_64, cpu: 9223372036854775807, "
        "memory_gb: -1, disk_gb: !!int 32, ports: [\"1:\\x32\"]}\n  - *web # again\n  - ? name\n    : |\n      db\n"};
}

void Fuzzer::feed(const QByteArray& input) {
    constexpr auto own = VMArchitecture::x86_64QEMU;
    const auto stack = VMBlueprintCodec::decodeYAML(input, own);
    QList<VMMachineSpec> machines;
    for (const auto& request : stack.vms) machines << VMManagerService::fittedMachine(request, {});
    const QByteArray exported = VMBlueprintCodec::encodeYAML(stack.stackName, stack.staggerSeconds, machines);
    try {
        demand(VMBlueprintCodec::decodeYAML(exported, own).vms.size() == machines.size(), "every machine is exported");
    } catch (const Platform::Error& error) {
        // Ends the program here, because an error that left feed would pass for an ordinary
        // refusal of the input.
        qFatal("What was imported can't be imported again once it is exported: %s", error.what());
    }
}
