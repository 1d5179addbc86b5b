#include "VexoVMCore/Provisioning/FirstBoot.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"

bool FirstBoot::readsSeed(VMGuestOS guestOS, VMBootMode mode) {
    return guestOS == VMGuestOS::linux || (guestOS == VMGuestOS::windows && mode == VMBootMode::efi);
}

QString FirstBoot::user(const VMMachineSpec& machine) {
    const QString& usual = facts(machine.guestOS).defaultSSHUsername;
    const QString user = machine.sshUsername.isEmpty() ? usual : machine.sshUsername;
    // Windows has an Administrator of its own, whom Setup can't create.
    const bool isBuiltIn = machine.guestOS == VMGuestOS::windows && user.compare(usual, Qt::CaseInsensitive) == 0;
    return isBuiltIn ? VMWindowsUnattendConfig().username : user;
}

void FirstBoot::check(const VMMachineSpec& machine) {
    const QString anyPassword = QStringLiteral("-");
    if (machine.guestOS == VMGuestOS::windows)
        WindowsUnattendSeedBuilder::check(WindowsUnattendSeedBuilder::firstBootConfig(machine, {}, anyPassword, {}));
    else
        CloudInitSeedBuilder::check(CloudInitSeedBuilder::firstBootConfig(machine, anyPassword, {}));
}
