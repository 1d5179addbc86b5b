#pragma once
#include "VexoVM/Wizard/Steps/Choices.h"
#include "VexoVM/Wizard/VMCreationWizard.h"

// The steps of the wizard and their sections. Each section is a component, so that an edit rebuilds only those that
// show it.
UI::View VMCreationSystemStepView(VMCreationWizard& wizard);
UI::View guestOSSelectorSection(VMCreationWizard& wizard);
UI::View architectureEngineSection(VMCreationWizard& wizard);
UI::View templateQuickPickSection(VMCreationWizard& wizard);
UI::View identitySection(VMCreationFormState& form);

UI::View VMCreationComputeStepView(VMCreationWizard& wizard);
UI::View workloadTierSection(VMCreationWizard& wizard);
UI::View resourcesSlidersSection(VMCreationWizard& wizard);
UI::View storageTuningSection(VMCreationFormState& form);
UI::View displaySection(VMCreationFormState& form);

UI::View VMCreationMediaNetworkStepView(VMCreationWizard& wizard);
UI::View installerMediaSection(VMCreationWizard& wizard);
UI::View networkModeSection(VMCreationWizard& wizard);
UI::View portForwardsAndSSHSection(VMCreationWizard& wizard);
UI::View sharedFoldersSection(VMCreationWizard& wizard);
UI::View hypervisorFeaturesSection(VMCreationWizard& wizard);
