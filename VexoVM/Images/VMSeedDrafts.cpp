/*
 * Turns a machine's seed settings into text that a form can edit, and the edited text back into a
 * config. The constructors fill a draft from the machine and the login; finished() returns a
 * tidied copy and leaves the draft as it is.
 */
#include "VexoVM/Images/VMSeedDrafts.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"
#include <QRegularExpression>

using Login = VMStudioImages::FirstBootLogin;

// A config stored with the machine wins over the one built for a first boot. The two text fields
// read lists of the base class, which C++ initialises before them.
VMCloudInitDraft::VMCloudInitDraft(const VMMachineSpec& machine, const Login& login)
    : VMCloudInitConfig(
          machine.cloudInit.value_or(CloudInitSeedBuilder::firstBootConfig(machine, {}, login.sshPublicKey)))
    , packages(extraPackages.join(", "))
    , commands(customRunCommands.join(u'\n')) {}

VMCloudInitConfig VMCloudInitDraft::finished() const {
    // Any run of commas and white space separates packages, so "git, curl  vim" gives three.
    // Commands are split only at line breaks, as they may contain spaces themselves.
    static const QRegularExpression separator(R"([\s,]+)");
    VMCloudInitConfig result = *this;
    result.hostname = result.hostname.trimmed();
    result.username = result.username.trimmed();
    result.extraPackages = packages.split(separator, Qt::SkipEmptyParts);
    result.customRunCommands = commands.split(u'\n', Qt::SkipEmptyParts);
    return result;
}

VMWindowsUnattendDraft::VMWindowsUnattendDraft(const VMMachineSpec& machine, const Login& login)
    : VMWindowsUnattendConfig(
          WindowsUnattendSeedBuilder::firstBootConfig(machine, VMStudioImages::windowsPreset(), {}, {}))
    , key(login.sshPublicKey) {}

VMWindowsUnattendConfig VMWindowsUnattendDraft::finished() const {
    VMWindowsUnattendConfig result = *this;
    result.computerName = result.computerName.trimmed();
    result.username = result.username.trimmed();
    // A blank key leaves the config's own value untouched. Otherwise the key is taken exactly as
    // typed, since the trimming serves only the test.
    if (!key.trimmed().isEmpty()) result.sshAuthorizedPublicKey = key;
    return result;
}
