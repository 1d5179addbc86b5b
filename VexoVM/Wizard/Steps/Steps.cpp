/*
 * Stacks the sections of each step from top to bottom and reads nothing from the form itself.
 * Whether a part applies to the chosen guest or host is decided inside the sections, so a step
 * needs no conditions of its own.
 */
#include "VexoVM/Wizard/Steps/Steps.h"

using namespace UI;

View VMCreationSystemStepView(VMCreationWizard& wizard) {
    return Column(18, Leading,
                  {guestOSSelectorSection(wizard), architectureEngineSection(wizard), templateQuickPickSection(wizard),
                   identitySection(wizard.form)});
}

View VMCreationComputeStepView(VMCreationWizard& wizard) {
    return Column(18, Leading,
                  {workloadTierSection(wizard), resourcesSlidersSection(wizard), storageTuningSection(wizard.form),
                   displaySection(wizard.form)});
}

View VMCreationMediaNetworkStepView(VMCreationWizard& wizard) {
    return Column(18, Leading,
                  {installerMediaSection(wizard), networkModeSection(wizard), portForwardsAndSSHSection(wizard),
                   sharedFoldersSection(wizard), hypervisorFeaturesSection(wizard)});
}
