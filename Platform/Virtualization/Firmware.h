#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

// The UEFI firmware that this computer's packages offer for guests, and the files in which it keeps a machine's own
// variables. These wait for the disk.
namespace Platform::Firmware {

bool isInstalled(GuestArchitecture architecture);
bool hasSignatures(); // the usual ones of Secure Boot, for one architecture at least

// What starts the machine that has these variables: other builds may lay them out in another way, and wouldn't start.
QString code(GuestArchitecture architecture, bool secureBoot, const QString& variables);

// Whether any firmware here starts a machine that has these variables, or has none yet.
bool reads(GuestArchitecture architecture, const QString& variables);

// A store of factory settings with the usual signatures, laid out like the machine's own if it has one.
QString signedVariables(GuestArchitecture architecture, const QString& variables);

// Makes a store of factory settings where none exists.
void makeVariables(const QString& file, GuestArchitecture architecture);

} // namespace Platform::Firmware
