// Which boot loaders a machine's firmware accepts.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"

// Returns the machine's name.
static QCoro::Task<QString> setSecureBoot(VMStudioViewModel& studio, QUuid id, bool enabled) {
    const QString name = studio.requireMachine(id).name;
    // Awaited before anything is changed: if it throws, the firmware, the spec and the set of ids
    // all stay as they were.
    co_await studio.guardMutationAllowed(
        id, {.title =
                 vexoText("Stop '{0}' to Change Secure Boot", "Secure Boot Değiştirmek İçin '{0}' Kapatılmalı", {name}),
             .detail = vexoText("'{0}' must be shut down before changing UEFI Secure Boot.",
                                "UEFI Secure Boot ayarını değiştirmeden önce '{0}' kapatılmalıdır.", {name})});
    // The machine is fetched again because the wait above may have outlasted an earlier copy of
    // its spec.
    co_await Platform::inBackground(enabled ? VZConfigurationBuilder::enrollDefaultSecureBoot
                                            : VZConfigurationBuilder::disableSecureBoot,
                                    studio.requireMachine(id));
    // Recorded only after the background work is done. If that throws, the spec and
    // secureBootEnabledVMIDs keep the old state.
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.enableSecureBoot = enabled; });
    // The set repeats what the spec says, so both change together.
    if (enabled)
        studio.secureBootEnabledVMIDs.insert(id);
    else
        studio.secureBootEnabledVMIDs.remove(id);
    studio.refreshDiskAndHibernationCache(); // a look that began earlier would bring the old state back
    co_return name;
}

Operation VMStudioViewModel::enrollDefaultSecureBoot(QUuid id) {
    // The name was read before the waits, so the message uses the one that the machine had when
    // this was asked.
    const QString name = co_await setSecureBoot(*this, id, true);
    co_return {vexoText("Enrolled Microsoft & UEFI CA Secure Boot signatures into '{0}' NVRAM.",
                        "'{0}' NVRAM içine Microsoft ve UEFI CA Secure Boot imzaları kaydedildi.", {name})};
}

Operation VMStudioViewModel::disableSecureBoot(QUuid id) {
    const QString name = co_await setSecureBoot(*this, id, false);
    co_return {vexoText("Disabled UEFI Secure Boot on '{0}'.", "'{0}' UEFI Secure Boot kapatıldı.", {name})};
}
