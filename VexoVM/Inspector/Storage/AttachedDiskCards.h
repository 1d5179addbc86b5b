/*
 * Declares the cards for what is attached beside the primary disk, and the form state that the two
 * cards with entry fields read and write by reference.
 */
#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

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
