#include "VexoVM/Images/VMSeedDrafts.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"
#include <QRegularExpression>

using Login = VMStudioImages::FirstBootLogin;

VMCloudInitDraft::VMCloudInitDraft(const VMMachineSpec& machine, const Login& login)
    : config(machine.cloudInit.value_or(CloudInitSeedBuilder::firstBootConfig(machine, {}, login.sshPublicKey)))
    , packages(config->extraPackages.join(", "))
    , commands(config->customRunCommands.join(u'\n')) {}

VMCloudInitConfig VMCloudInitDraft::finished() const {
    static const QRegularExpression separator(R"([\s,]+)");
    VMCloudInitConfig result = *config;
    result.hostname = result.hostname.trimmed();
    result.username = result.username.trimmed();
    result.extraPackages = packages->split(separator, Qt::SkipEmptyParts);
    result.customRunCommands = commands->split(u'\n', Qt::SkipEmptyParts);
    return result;
}

VMWindowsUnattendDraft::VMWindowsUnattendDraft(const VMMachineSpec& machine, const Login& login)
    : config(WindowsUnattendSeedBuilder::firstBootConfig(machine, VMStudioImages::windowsPreset(), {}, {}))
    , key(login.sshPublicKey) {}

VMWindowsUnattendConfig VMWindowsUnattendDraft::finished() const {
    VMWindowsUnattendConfig result = *config;
    result.computerName = result.computerName.trimmed();
    result.username = result.username.trimmed();
    if (!key->trimmed().isEmpty()) result.sshAuthorizedPublicKey = *key;
    return result;
}
