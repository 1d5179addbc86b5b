#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// The pieces of the inspector, each in the source file of its name.

// The selected tab. What is typed into it stays while other machines are chosen, and goes with the tab.
UI::View VMLiveInspectorTabsView(const InspectedMachine& shown);

// Commands in the guest over SSH, ready-made or typed, and what came of them.
UI::View VMGuestExecTabView(const InspectedMachine& shown);

// What the guest writes to its serial port, and a line to answer with.
UI::View VMSerialConsoleTabView(const InspectedMachine& shown);

// Who the machine is, what it does, and its power buttons.
UI::View headerCard(const InspectedMachine& shown);

// What a new machine still lacks, and how it gets that. Nothing for one that is whole.
UI::View pendingSetupNotice(const InspectedMachine& shown);

// Everything that reaches into the guest from the host, and what its disk takes of the host's.
UI::View connectionsRow(const InspectedMachine& shown);

// A machine's hardware, how it boots, and what is done with it as a whole.
UI::View VMComputeBootTabView(const InspectedMachine& shown);

// A machine's name, tags and notes: a line, which opens to their editor.
UI::View VMIdentityAndNotesCardView(const InspectedMachine& shown);

// How well the machine's hardware suits the host, and the button that makes it so.
UI::View performanceAdvisorCard(const InspectedMachine& shown);

// What the guest finds at its next start. Locked while it runs or its memory is saved.
UI::View computeDisplayCard(const InspectedMachine& shown);
UI::View hypervisorHardwareCard(const InspectedMachine& shown);
UI::View linuxBootloaderCard(const InspectedMachine& shown);

// What a running machine takes without a restart.
UI::View liveRuntimeHotControlsCard(const InspectedMachine& shown);

// These work in every state: an operation that needs the machine at rest says so itself.
UI::View proSecurityAndAutomationCard(const InspectedMachine& shown);
UI::View actionsFooterCard(const InspectedMachine& shown);

// A machine's disks and discs. Its buttons are never locked: each operation says what stands in its way.
UI::View VMStorageDisksTabView(const InspectedMachine& shown);

// How full the machine's own disk is, how it grows, and how it gives space back.
UI::View primaryDiskCard(const InspectedMachine& shown);

// The forms keep what was typed, for the next entry.
struct VMStorageFormState {
    Platform::Published<QString> newDiskName{"Data Disk"};
    Platform::Published<qint64> newDiskSizeGB{32};
    Platform::Published<QString> newNBDName{"Remote NBD"}, newNBDURL{"nbd://127.0.0.1:10809/export"};
    Platform::Published<bool> newNBDReadOnly;
};

UI::View secondaryDisksCard(const InspectedMachine& shown, VMStorageFormState& form);
UI::View isoMediaCard(const InspectedMachine& shown);
UI::View networkDisksCard(const InspectedMachine& shown, VMStorageFormState& form);
