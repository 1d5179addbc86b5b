#pragma once
#include "VexoVMCore/Host/HostUSBDeviceInfo.h"
#include <QList>

namespace USBDeviceInventoryProbe {

// The devices on the host's USB without its hubs, and the external drives that are mounted; by name. What can't be read
// is left out. Not for the main thread.
QList<HostUSBDeviceInfo> listConnectedUSBDevices(const QString& root = {});

// Whether this user may talk to USB devices directly.
bool hasNativeUSBPassEntitlement();

} // namespace USBDeviceInventoryProbe
