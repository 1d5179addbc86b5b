#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

// The UEFI firmware of guests, and the files in which it keeps a machine's own variables. All of it waits for the disk,
// and changes nothing in a running guest.
namespace Platform::Firmware {

QString code(GuestArchitecture architecture);

// Makes a store of factory settings where none exists.
void makeVariables(const QString& file, GuestArchitecture architecture);

// Secure Boot for ARM64 guests: whether the firmware starts only what is signed with keys that the store holds.
bool supportsSecureBoot();
void enrollSecureBoot(const QString& file);  // the keys of Microsoft and its UEFI authority; other settings stay
void disableSecureBoot(const QString& file); // the keys stay; without a store it is off already
bool isSecureBootEnabled(const QString& file);

} // namespace Platform::Firmware
